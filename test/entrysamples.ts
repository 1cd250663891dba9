/**
 * Samples for each entry of the processing library: inputs that show its work, and inputs that it
 * has to refuse. They run both in Node and in pages.
 */
import {
  createComboTransformation,
  createGridTransformation,
  createLinearTransformation,
} from "../src/dataobjects/qiv_transformationutil.js";
import { QivWebBaseTransformation } from "../src/dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../src/dataobjects/qivweb_matrix.js";
import { dovozavadi_wrapper as wrapper } from "../src/wasm/dovozavadi_wrapper.js";
import type { entries } from "../src/wasm/entries.js";
import { LibraryError } from "../src/wasm/qiv_wrapperutils.js";

/**
 * Gives the value of one voxel from its indices and frame, all counted from 0.
 */
type Voxel = (i: number, j: number, k: number, frame: number) => number;

/**
 * Fills the voxels with i running fastest, then j, k and the frame, so a voxel lies at i + x * (j
 * + y * (k + z * t)). In a 6 × 5 × 4 image, voxel (3, 2, 1) is number 3 + 12 + 30 = 45. Expected
 * results below are written in this same order.
 */
function image(size: number[], voxel: Voxel, type = "short", spacing = [1, 1, 1]): QivWebImage {
  // A size of three numbers makes a single frame.
  const [x, y, z, frames = 1] = size;
  const result = new QivWebImage();
  result.createImage({ type, dimensions: [x, y, z], numframes: frames, spacing });
  let next = 0;
  for (let t = 0; t < frames; t++)
    for (let k = 0; k < z; k++)
      for (let j = 0; j < y; j++)
        for (let i = 0; i < x; i++) result.voxels[next++] = voxel(i, j, k, t);
  return result;
}

/**
 * Each argument is one row, so `matrix([1, 2], [3, 4])` has two rows and two columns.
 */
function matrix(...rows: number[][]): QivWebMatrix {
  return new QivWebMatrix("matrix", rows);
}

/**
 * The first three parameters are shifts along x, y and z: the samples expect linear(1, -2, 3) to
 * displace each point by 1, -2 and 3.
 */
function linear(...parameters: number[]) {
  const result = createLinearTransformation();
  result.setParameterVector(parameters);
  return result;
}

/** A rounded body with a brighter core, so that nothing in it repeats. */
function body(x: number, y: number, z: number): QivWebImage {
  // `main` is 1 on the surface of an ellipsoid with radii 8, 9 and 7 around (x, y, z). There the
  // first term is 600 / 2 = 300; it nears 600 inside and 0 outside. The core adds up to 400 around
  // (x + 2, y - 3, z + 1), off the middle, which breaks the symmetry of the ellipsoid.
  return image([24, 26, 22], (i, j, k) => {
    const main = Math.hypot((i - x) / 8, (j - y) / 9, (k - z) / 7);
    const core = Math.hypot(i - x - 2, j - y + 3, k - z - 1) / 3;
    return 600 / (1 + Math.exp(12 * (main - 1))) + 400 * Math.exp(-core * core);
  });
}

/**
 * Each value spells out its own indices: voxel (3, 2, 1) holds 123, and the last one, (5, 4, 3),
 * holds 345. Many expected results below depend on this, for instance `voxel % 10` as the index
 * along x.
 */
const ramp = image([6, 5, 4], (i, j, k) => i + 10 * j + 100 * k);
/**
 * The second body is the first one shifted by 2 along x and by -1 along y. The registrations
 * therefore have to take (11.5, 12.5, 10.5) to about (13.5, 11.5, 10.5).
 */
const [still, moved] = [body(11.5, 12.5, 10.5), body(13.5, 11.5, 10.5)];
/**
 * A cube of 3 × 3 × 3 ones within a rim of zeros. Its middle voxel (2, 2, 2) is number 2 + 10 + 50
 * = 62, the only one that the sample for erosion expects to remain.
 */
const block = image([5, 5, 5], (i, j, k) => +[i, j, k].every((n) => n >= 1 && n <= 3), "uchar");
const grid = createGridTransformation([4, 4, 4], [10, 10, 10]);
// 4 × 4 × 4 control points with three components each make 192 numbers. They repeat 0, 2, 4, 1, 3,
// so neighbours differ.
grid.getDisplacementField().set(Array.from({ length: 192 }, (_, e) => (e * 7) % 5));
const combo = createComboTransformation(linear(1, 2, 3, 0, 0, 90));
// The grid goes in by way of the dictionary. `numgrids` and `grids` have to follow the spread to
// replace the values there, and the number must agree with the length of the list.
combo.parseFromDictionary({ ...combo.serializeToDictionary(), numgrids: 1, grids: [grid.serializeToDictionary()] }); // prettier-ignore
const checkMatrix = createLinearTransformation();
// Row r and column c hold 10 * (1 + r) + 5 * c * c, so the first row is 10, 15, 30, 55.
checkMatrix.setMatrix([0, 1, 2, 3].map((r) => [0, 1, 2, 3].map((c) => (1 + r) * 10 + c * c * 5)));
const centred = createLinearTransformation();
// The same two images, in the same order, are inputs of the sample for test_create_4x4matrix, and
// the parameters below are the first six that it passes. Change both places together, or the two
// results no longer agree.
centred.setShifts(
  ramp.getDimensions(),
  ramp.getSpacing(),
  still.getDimensions(),
  still.getSpacing(),
);
centred.setParameterVector([1, 2, 3, 10, 20, 30]);
/**
 * atob gives a string with one character for each byte, which charCodeAt turns back into numbers.
 * The samples expect a matrix x in it, with the rows 1, 2, 3 and 4, 5, 6, and no matrix y.
 */
const matlabFile = Uint8Array.from(atob("TUFUTEFCIDUuMCBNQVQtZmlsZSBQbGF0Zm9ybTogcG9zaXgsIENyZWF0ZWQgb246IEZyaSBKYW4gIDEgMDM6NDM6NDEgMjAyNwAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAABSU0OAAAAYAAAAAYAAAAIAAAABgAAAAAAAAAFAAAACAAAAAIAAAADAAAAAQABAHgAAAAJAAAAMAAAAAAAAAAAAPA/AAAAAAAAEEAAAAAAAAAAQAAAAAAAABRAAAAAAAAACEAAAAAAAAAYQA4AAAA4AAAABgAAAAgAAAAKAAAAAAAAAAUAAAAIAAAAAQAAAAEAAAABAAAABQAAAHNtYWxsAAAAAwACAAcAAAA="), (c) => c.charCodeAt(0)); // prettier-ignore

/** A series of four frames, which holds 50 plus the course of a task times the voxel's number. */
const task = [0, 1, 3, 2];
/**
 * Voxel (1, 1, 0) has number 3 and so runs through 50, 53, 59, 56.
 */
const series = image([2, 2, 2, 4], (i, j, k, t) => 50 + (i + 2 * j + 4 * k) * task[t], "float");
/**
 * One row for each frame: the task and a constant. This fits `series` exactly, with the voxel's
 * number as the weight of the task, hence 0 to 7 in the sample for computeGLMWASM. The matrix also
 * stands in for an image where an entry has to refuse the wrong kind of object.
 */
const design = matrix(...task.map((value) => [value, 1]));
/**
 * One row for each of the seven frames of `diffusion`. Every row has length 1, as 0.6² + 0.8² = 1,
 * and the formula there needs that.
 */
const directions = matrix([1, 0, 0], [0, 1, 0], [0, 0, 1], [0.6, 0.8, 0], [0.6, 0, 0.8], [0, 0.6, 0.8], [0.8, -0.6, 0]); // prettier-ignore
/** Diffusion data of water that moves four times as far along x as across it. */
const diffusion = image(
  [2, 2, 2, 7],
  (_i, _j, _k, t) => {
    // As the direction has length 1, the squares of its parts along x and across it add up to 1.
    // Frame 0 looks along x and holds 1000 * exp(-1.6), about 202; frame 1 looks across and holds
    // 1000 * exp(-0.4), about 670. With a bvalue of 1000 the diffusivities are 0.0016 and 0.0004.
    const alongX = directions.getElement(t, 0) ** 2;
    return 1000 * Math.exp(-1.6 * alongX - 0.4 * (1 - alongX));
  },
  "float",
);
/**
 * The factor before the exponential in `diffusion`, as an image. Being constant, it also serves
 * entries that must leave a constant image as it is.
 */
const baseline = image([2, 2, 2], () => 1000, "float");

/** Three bands along x. */
const band = (i: number) => +(i >= 3) + +(i >= 8);

/**
 * findFault compares the result for `inputs` with `gives`. findAccepted tries `refuses`, and also
 * `inputs` with the first one exchanged.
 */
interface Sample {
  inputs: unknown[];
  /** The numbers of the result, or its text, or a test of them. */
  gives: number[] | string | ((numbers: number[]) => boolean);
  /** Inputs that must fail, beside a block of the wrong kind. */
  refuses?: unknown[][];
}

/**
 * The tolerance is absolute, so it says little about numbers that are themselves small. NaN is
 * close to nothing, because comparisons with it are false.
 */
const isClose = (value: number, expected: number) => Math.abs(value - expected) < 0.02;
const all = (expected: number) => (numbers: number[]) =>
  numbers.every((value) => isClose(value, expected));

/** Where a transformation takes the middle of `still`. */
function mapped(transformation: QivWebBaseTransformation): number[] {
  // The middle of 24 × 26 × 22 voxels with spacing 1: (24 - 1) / 2 = 11.5, and likewise 12.5 and
  // 10.5. The array is both input and output, so it has to be a new one for each call.
  const result = [11.5, 12.5, 10.5];
  transformation.transformPoint(result, result);
  return result;
}

/**
 * Registrations only come near the true shift, so each coordinate may be off by almost 0.3 of a
 * voxel. The numbers are those that `mapped` gives.
 */
const takesMiddleTo = (x: number, y: number, z: number) => (numbers: number[]) =>
  [x, y, z].every((place, axis) => Math.abs(numbers[axis] - place) < 0.3);

/** A high-pass filter, by which constant series become 0. */
const highPass = { type: "high", cutoff: 0.1, samplerate: 1 };
const registration = { levels: 2, iterations: 10, resolution: 1, metric: 3, normalize: true };

export type EntryName = keyof typeof entries;

/**
 * The type demands a sample for every entry: an entry without one, or a sample without an entry,
 * doesn't compile.
 */
const samples: Record<EntryName, Sample> = {
  parseMatlabV6WASM: {
    inputs: [matlabFile, { name: "x" }],
    gives: [1, 2, 3, 4, 5, 6],
    refuses: [
      [matlabFile, { name: "y" }],
      [matlabFile.slice(0, 200), { name: "x" }],
    ],
  },
  parseMatrixTextFileWASM: {
    inputs: [
      "#tamvoMatrix File\n# name: x\n# type: matrix\n# rows: 2\n# columns: 2\n1 2\n3 -4.5\n",
    ],
    gives: [1, 2, 3, -4.5],
    refuses: [["#tamvoMatrix File\n# name: x\n# type: matrix\n# rows: 9\n# columns: 2\n1 2\n"]],
  },
  createMatrixTextFileWASM: {
    inputs: [matrix([1, 2]), "café", 0],
    gives: "#tamvoMatrix File\n# name: café\n# type: matrix\n# rows: 1\n# columns: 2\n1 2\n",
  },
  parseComboTransformTextFileWASM: {
    inputs: [combo.legacySerialize()],
    gives: mapped(combo),
    refuses: [[combo.legacySerialize().slice(0, 500)]],
  },
  createComboTransformationTextFileWASM: { inputs: [combo], gives: combo.legacySerialize() },
  niftiMat44ToQuaternionWASM: {
    inputs: [matrix([2, 0, 0, 5], [0, 3, 0, 6], [0, 0, -4, 7], [0, 0, 0, 1])],
    gives: [0, 0, 0, 5, 6, 7, 2, 3, 4, -1],
    refuses: [[matrix([1, 2], [3, 4])]],
  },
  extractImageFrameWASM: {
    inputs: [series, { frame: 2 }],
    gives: [50, 53, 56, 59, 62, 65, 68, 71],
  },
  extractImageSliceWASM: {
    inputs: [ramp, { plane: 0, slice: 3 }],
    gives: [0, 100, 200, 300].flatMap((z) => [3, 13, 23, 33, 43].map((y) => z + y)),
  },
  normalizeImageWASM: {
    inputs: [ramp, { outmaxvalue: 100 }],
    // The first voxel of `ramp` is its lowest, 0, and the last its highest, 345, which has to
    // become 100.
    gives: (numbers) => numbers[0] === 0 && numbers.at(-1) === 100,
  },
  thresholdImageWASM: {
    inputs: [ramp, { low: 10, high: 340, replaceout: true, invalue: 1, outvalue: 2 }],
    gives: [...ramp.voxels].map((voxel) => (voxel >= 10 && voxel <= 340 ? 1 : 2)),
    refuses: [[ramp, { datatype: "complex" }]],
  },
  shiftScaleImageWASM: {
    inputs: [ramp, { shift: -200, scale: 2, datatype: "uchar" }],
    gives: [...ramp.voxels].map((voxel) => Math.min(Math.max((voxel - 200) * 2, 0), 255)),
    refuses: [[ramp, { datatype: "complex" }]],
  },
  clusterThresholdImageWASM: {
    inputs: [ramp, { threshold: 320, clustersize: 3 }],
    gives: [...ramp.voxels].map((voxel) => (voxel >= 320 ? voxel : 0)),
    refuses: [[ramp, { datatype: "complex" }]],
  },
  gaussianSmoothImageWASM: {
    inputs: [baseline, { sigmas: [1, 2, 1] }],
    gives: all(1000),
    refuses: [[baseline, { sigmas: [-1, 1, 1] }]],
  },
  gradientImageWASM: {
    inputs: [ramp, { sigmas: [0.6, 0.6, 0.6] }],
    // At voxel (3, 2, 1), away from the edges.
    gives: (numbers) =>
      [1, 10, 100].every((slope, axis) => isClose(numbers[45 + 120 * axis] / slope, 1)),
    refuses: [[ramp, { sigmas: [-1, 1, 1] }]],
  },
  resliceImageWASM: {
    inputs: [ramp, linear(1), { interpolation: 0, backgroundValue: -7 }],
    gives: [...ramp.voxels].map((voxel) => (voxel % 10 === 5 ? -7 : voxel + 1)),
    refuses: [[ramp, linear(), { dimensions: [0, 5, 5] }]],
  },
  cropImageWASM: {
    inputs: [
      ramp,
      { i0: 1, i1: 5, di: 2, j0: 4, j1: 4, dj: 1, k0: 0, k1: 3, dk: 3, t0: 0, t1: 0, dt: 1 },
    ],
    gives: [41, 43, 45, 341, 343, 345],
    refuses: [[ramp, { i0: 0, i1: 5, di: 0 }]],
  },
  flipImageWASM: {
    inputs: [ramp, { flipi: true, flipj: true, flipk: true }],
    gives: [...ramp.voxels].reverse(),
  },
  blankImageWASM: {
    inputs: [ramp, { i0: 1, i1: 9, j0: 0, j1: 4, k0: 3, k1: 3 }],
    gives: [...ramp.voxels].map((voxel) => (voxel >= 300 && voxel % 10 >= 1 ? voxel : 0)),
  },
  resampleImageWASM: {
    inputs: [ramp, { spacing: [5, 4, 3], interpolation: 1 }],
    gives: [0, 5, 40, 45, 300, 305, 340, 345],
  },
  prepareImageForRegistrationWASM: {
    inputs: [still, { resolution: 2, sigma: 1, numbins: 64, normalize: true, intscale: 1 }],
    // A resolution of 2 halves each dimension of `still`: 24, 26 and 22 become 12, 13 and 11.
    gives: (numbers) => numbers.length === 12 * 13 * 11,
  },
  computeDisplacementFieldWASM: {
    inputs: [linear(1, -2, 3), { dimensions: [2, 2, 1], spacing: [4, 4, 4] }],
    gives: [1, 1, 1, 1, -2, -2, -2, -2, 3, 3, 3, 3],
    refuses: [[linear(), { dimensions: [-1, 2, 2], spacing: [1, 1, 1] }]],
  },
  sliceBiasFieldCorrectImageWASM: { inputs: [baseline, { axis: 3 }], gives: all(1000) },
  morphologyOperationWASM: {
    inputs: [block, { operation: "erode", radius: 1 }],
    gives: [...block.voxels].map((_, i) => +(i === 62)),
    refuses: [
      [block, { operation: "melt" }],
      [block, { operation: "erode", radius: -1 }],
    ],
  },
  seedConnectivityWASM: {
    inputs: [block, { seedi: 1, seedj: 1, seedk: 1 }],
    gives: [...block.voxels],
    refuses: [[block, { seedi: 1, seedj: 1, seedk: 5 }]],
  },
  computeGLMWASM: {
    inputs: [series, 0, design, { usemask: false, numtasks: 1 }],
    gives: [0, 1, 2, 3, 4, 5, 6, 7],
    refuses: [[series, 0, matrix([1], [2]), { usemask: false }]],
  },
  computeROIWASM: {
    inputs: [series, image([2, 2, 2], (i) => 1 + 2 * i)],
    gives: task.flatMap((value) => [50 + 3 * value, 0, 50 + 4 * value]),
    refuses: [[series, block]],
  },
  butterworthFilterWASM: {
    inputs: [matrix(...Array.from({ length: 40 }, () => [5, -3])), highPass],
    gives: all(0),
    refuses: [[design, { type: "sideways" }]],
  },
  butterworthFilterImageWASM: {
    inputs: [image([2, 2, 1, 40], () => 5, "float"), highPass],
    gives: all(0),
    refuses: [[series, { type: "sideways" }]],
  },
  computeCorrelationMatrixWASM: {
    inputs: [matrix([1, -2], [2, -4], [3, -6]), 0, { zscore: false }],
    gives: [1, -1, -1, 1],
    refuses: [[design, [1, 1, 1], {}]],
  },
  weightedRegressOutWASM: {
    inputs: [matrix([7, 1], [11, 5], [13, 7]), matrix([1, 1], [3, 1], [4, 1]), [1, 2, 1]],
    gives: all(0),
    refuses: [[design, 0, 0]],
  },
  weightedRegressGlobalSignalWASM: {
    inputs: [matrix([1, 2], [2, 4], [4, 8]), 0],
    gives: all(0),
    refuses: [[design, [1]]],
  },
  addGridToImageWASM: {
    inputs: [ramp, { gap: 4, value: 2 }],
    // The highest voxel of `ramp` is 345, and the grid has to reach `value` times that: 2 * 345 =
    // 690.
    gives: (numbers) => Math.max(...numbers) === 690,
    refuses: [[ramp, { gap: 0 }]],
  },
  projectImageWASM: {
    inputs: [ramp, 0, { domip: true, axis: 2, sigma: 0 }],
    gives: [...ramp.voxels].slice(90),
    refuses: [[ramp, block, { axis: 2 }]],
  },
  backProjectImageWASM: {
    inputs: [still, image([24, 26, 1], () => 9), { axis: 2, threshold: 100, window: 2 }],
    // The projection holds 9 everywhere, so the result may hold only 9 and 0, with at least one 9.
    gives: (numbers) => numbers.includes(9) && numbers.every((value) => value === 0 || value === 9),
  },
  test_wasm: { inputs: [], gives: [1701] },
  redirect_stdout: { inputs: ["../no/plain/name"], gives: [0] },
  test_matrix4x4: { inputs: [checkMatrix], gives: [0] },
  test_create_4x4matrix: {
    inputs: [ramp, still, [1, 2, 3, 10, 20, 30, 1, 1, 1, 0, 0, 0], { mode: 0 }],
    gives: mapped(centred),
  },
  test_eigenUtils: { inputs: [checkMatrix, [1, 2, 3, 5, 7, 11]], gives: [0] },
  test_matlabParse: { inputs: [matlabFile, matrix([1, 2, 3], [4, 5, 6]), "x"], gives: [0] },
  test_bendingEnergy: { inputs: [combo], gives: [0] },
  test_PTZConversions: { inputs: [], gives: [0] },
  test_eigenUtilOperations: { inputs: [], gives: [0] },
  test_mirrorComboTransformTextFileWASM: {
    inputs: [combo.legacySerialize()],
    gives: combo.legacySerialize(),
  },
  test_compute_histo_metric: {
    inputs: [ramp, ramp, 0, 0, 0, { numbinsx: 64, numbinst: 64, intscale: 1 }, 0],
    // Only the numbers at positions 0, 1 and 7 are tested. An image compared with itself has no
    // differences and a correlation of 1, and the count is that of its voxels, 6 * 5 * 4 = 120.
    gives: ([squares, correlation, , , , , , count]) =>
      squares === 0 && isClose(correlation, 1) && count === 120,
    refuses: [[ramp, block, 0, 0, 0, {}, 0]],
  },
  uses_gpl: { inputs: [], gives: [1] },
  test_optimizer: { inputs: [2], gives: [0], refuses: [[0], [101]] },
  runLinearRegistrationWASM: {
    inputs: [still, moved, 0, { ...registration, mode: 0, return_vector: "true" }],
    gives: takesMiddleTo(13.5, 11.5, 10.5),
  },
  runNonLinearRegistrationWASM: {
    inputs: [still, moved, 0, { ...registration, cps: 15, lambda: 0.001 }],
    gives: takesMiddleTo(13.5, 11.5, 10.5),
    refuses: [[still, moved, 0, { ...registration, cps: -1 }]],
  },
  approximateDisplacementFieldWASM: {
    inputs: [image([24, 26, 22, 3], (_i, _j, _k, c) => [2, -1, 0][c], "float"), grid, {}],
    gives: takesMiddleTo(13.5, 11.5, 10.5),
    refuses: [[ramp, grid, {}]],
  },
  approximateDisplacementFieldWASM2: {
    inputs: [image([24, 26, 22, 3], (_i, _j, _k, c) => [2, -1, 0][c], "float"), { spacing: 10, inverse: true }], // prettier-ignore
    gives: takesMiddleTo(9.5, 13.5, 10.5),
    refuses: [[ramp, { spacing: 10 }]],
  },
  segmentImageWASM: {
    inputs: [image([12, 12, 12], (i, j, k) => 100 * band(i) + ((j * 7 + k * 3) % 11)), {}],
    gives: Array.from({ length: 1728 }, (_, i) => band(i % 12)),
    refuses: [[ramp, { numclasses: 0 }]],
  },
  regularizeObjectmapWASM: {
    inputs: [image([9, 9, 9], (i, j, k) => (i === 4 && j === 4 && k === 4 ? 7 : 2)), {}],
    gives: all(2),
  },
  computeDTITensorFitWASM: {
    inputs: [diffusion, baseline, 0, directions, { bvalue: 1000 }],
    // The largest number is the diffusivity along x, 1.6 / 1000. isClose would be far too coarse
    // here, as it lets 0 pass for 0.0016.
    gives: (numbers) => Math.abs(Math.max(...numbers) - 0.0016) < 1e-6,
    refuses: [[diffusion, baseline, 0, design, { bvalue: 1000 }]],
  },
  computeTensorEigenSystemWASM: {
    // A getter, so that the library computes the tensors when a test reads the inputs and not
    // while this module loads.
    get inputs() {
      return [tensors(), 0];
    },
    // The diffusivities are 0.0016 at most, so a largest number of 1 has to come from a direction
    // of length 1 along x.
    gives: (numbers) => isClose(Math.max(...numbers), 1),
  },
  computeDTITensorInvariantsWASM: {
    // The expected √½ is the fractional anisotropy of diffusivities in the ratio 4 : 1 : 1. The
    // squared differences 9 + 0 + 9 over the squares 16 + 1 + 1 make 1, and the root of half of
    // that is 0.707.
    get inputs() {
      return [wrapper.computeTensorEigenSystemWASM(tensors(), 0), 0, { mode: 0 }];
    },
    gives: all(Math.SQRT1_2),
  },
  computeDTIColorMapImageWASM: {
    // The result has 8 voxels for each colour, so numbers 0, 8 and 16 are the red, green and blue
    // of the first voxel.
    get inputs() {
      return [wrapper.computeTensorEigenSystemWASM(tensors(), 0), 0, 0, { scaling: 1 }];
    },
    // Fibres along x are red.
    gives: (numbers) => numbers[0] > 100 && numbers[8] === 0 && numbers[16] === 0,
  },
};

/**
 * Calls the library anew each time, so use it only where the library is ready, as in the getters
 * above.
 */
function tensors(): QivWebImage {
  return wrapper.computeDTITensorFitWASM(diffusion, baseline, 0, directions);
}

/**
 * Object.keys reads only the names and doesn't run the getters.
 */
export const entryNames = Object.keys(samples) as EntryName[];

/**
 * The cast is needed because each entry has its own parameters, while the samples hold inputs of
 * unknown types.
 */
function call(name: EntryName, inputs: unknown[]): unknown {
  return (wrapper[name] as (...inputs: unknown[]) => unknown)(...inputs);
}

/** A transformation counts as the place to which it takes the middle of `still`. */
function numbersOf(result: unknown): number[] {
  // Whatever is none of these three kinds goes through Number, so the 0 of a self-test becomes
  // [0].
  if (result instanceof QivWebImage) return [...result.voxels];
  if (result instanceof QivWebMatrix) return [...result.data];
  if (result instanceof QivWebBaseTransformation) return mapped(result);
  return [Number(result)];
}

/**
 * Text must match exactly and is compared first, since numbersOf would turn it into NaN. For a
 * list of numbers the lengths must agree too, or surplus numbers would go unnoticed.
 */
function isAsExpected(result: unknown, { gives }: Sample): boolean {
  if (typeof gives === "string") return result === gives;
  const numbers = numbersOf(result);
  if (typeof gives === "function") return gives(numbers);
  return numbers.length === gives.length && gives.every((value, i) => isClose(numbers[i], value));
}

/** Calls the entry with its good inputs; tells what is wrong with the result, if anything. */
export function findFault(name: EntryName): string {
  // For some entries, reading the inputs already calls the library, through the getters.
  const result = call(name, samples[name].inputs);
  if (isAsExpected(result, samples[name])) return "";
  return `${name} gives ${typeof result === "string" ? result : numbersOf(result).join(" ")}`;
}

/** Inputs that the entry has to refuse, among them a block of the wrong kind. */
function unfitInputs(name: EntryName): unknown[][] {
  const { inputs, refuses = [] } = samples[name];
  const [first, ...others] = inputs;
  // Where the first input is text, a number or absent, there is no object to exchange, and only
  // the listed inputs remain.
  if (typeof first !== "object") return refuses;
  // An image gives way to a matrix; a matrix, a transformation or an array of bytes gives way to
  // an image. The other inputs stay good, so that only the first can be the reason for a refusal.
  return [...refuses, [first instanceof QivWebImage ? design : still, ...others]];
}

/**
 * Calls the entry with all its unfit inputs; tells which it accepts, if any. Objects fail with an
 * error, self-tests give another number than the one for success.
 */
export function findAccepted(name: EntryName): string {
  const accepted = unfitInputs(name).findIndex((inputs) => {
    try {
      const result = call(name, inputs);
      // Any object or text counts as accepted. A number does so only if it is the one for success:
      // test_optimizer with 0 has to return something other than 0.
      return typeof result !== "number" || isAsExpected(result, samples[name]);
    } catch (error) {
      // Only a LibraryError is a refusal. Other errors, such as a TypeError on the way to the
      // library, count as accepted and so show up in the test.
      return !(error instanceof LibraryError);
    }
  });
  // The number is the place in the list from unfitInputs, where the block of the wrong kind comes
  // last.
  return accepted < 0 ? "" : `${name} accepts unfit inputs (${accepted})`;
}
