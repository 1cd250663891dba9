/*
 * Runs the series modules by name and checks their matrices and images against results reached
 * another way: script filters, region means and head movements that are known beforehand. Several
 * tests share one synthetic series of 80 frames with its regions, motion and weights, built once
 * when the tests load. The processing library must have started before a module runs.
 * `console.log` is replaced by a spy before each test, since some tests check what a module tells
 * the user. `movingBrain` supplies the series with known movements for motion correction.
 */
import { platform } from "#platform";
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { sampleImage } from "../../../test/sampleimage.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import * as transformationutil from "../../dataobjects/qiv_transformationutil.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import * as connectivity from "../../algorithms/connectivity/qiv_fmrimatrixconnectivity.js";
import { computeCC } from "../../core/qiv_util.js";
import { imageExtractFrame } from "../../algorithms/filters/frameextraction.js";
import { smoothImage } from "../../algorithms/filters/gaussiansmoothing.js";
import { resliceImage } from "../../algorithms/filters/imageresampling.js";
import type { NamedObjects, ParameterValues } from "../framework/basemodule.js";
import * as moduleindex from "../moduleindex.js";

/**
 * Gives back the module instead of its output, so that a test can also read named outputs such as
 * "resliced".
 */
async function run(name: string, inputs: NamedObjects, parameters: ParameterValues = {}) {
  const module = moduleindex.getModule(name)!;
  await module.execute(inputs, parameters);
  return module;
}

/**
 * Fits only modules whose main output is a matrix, since the cast isn't checked at run time.
 */
async function runToMatrix(...job: Parameters<typeof run>): Promise<number[][]> {
  return ((await run(...job)).getOutputObject() as QivWebMatrix).getNumericMatrix();
}

/**
 * Errors count relative to the largest magnitude in `wanted`: if that is 20, the default precision
 * allows a difference of just under 0.0002. A `wanted` of zeros can't be compared this way, since
 * the division by 0 never gives a number below the limit.
 */
function expectSame(found: number[][], wanted: number[][], precision = 1e-5): void {
  const scale = Math.max(...wanted.flat().map(Math.abs));
  expect([found.length, found[0].length]).toEqual([wanted.length, wanted[0].length]);
  found.flat().forEach((value, n) => {
    expect(Math.abs(value - wanted.flat()[n]) / scale).toBeLessThan(precision);
  });
}

// Vitest runs a function returned from `beforeAll` as a cleanup, so `void` drops whatever
// `startLibrary` resolves to.
beforeAll(async () => void (await startLibrary()));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

/**
 * Some expected error messages below spell this number out as 80, so they must change with it.
 */
const frames = 80;
/**
 * Repeatable, so a failure can be reproduced. `%` keeps the sign in JavaScript, so values lie
 * between -1 and 1, not between 0 and 1.
 */
const noise = (n: number) => (Math.sin(n * 12.9898) * 43758.5453) % 1;
const rows = (columns: number, value: (t: number, n: number) => number) =>
  Array.from({ length: frames }, (_, t) => Array.from({ length: columns }, (_, n) => value(t, n)));

/**
 * The wave of 0.4 radians per frame is about 0.032 Hz at 2 seconds per frame, inside the band from
 * 0.01 to 0.1 Hz that the connectivity test keeps. The drift `t * k` is slow and grows with the
 * slice: none in slice 0, up to 158 in slice 2.
 */
const series = sampleImage(
  (i, j, k, t) => 500 + 40 * i + 9 * Math.sin(0.4 * t + j) + t * k + 5 * noise(i + 7 * j + 31 * k + 101 * t), // prettier-ignore
  { dimensions: [5, 4, 3, frames], type: "float" },
);
const shape = { dimensions: [5, 4, 3] };

/**
 * The script version of a filter. It starts at 0, so it gets the first frame many times until it
 * has settled.
 */
function settledFilter(type: string, frequency: number) {
  // The 0.5 is the number of frames per second that matches the `tr` of 2 given to the modules, so
  // both must change together.
  const filter = connectivity.createButterworthFilter(type, frequency, 0.5);
  return (matrix: number[][]) =>
    filter([...Array<number[]>(1000).fill(matrix[0]), ...matrix]).slice(1000);
}
const parcellation = sampleImage((i) => i, shape);
/**
 * Labels two separate regions, 1 where j is 0 and 2 where j is 3, and leaves the rows between them
 * at 0.
 */
const nuisance = sampleImage((_i, j) => Number(j === 0) + 2 * Number(j === 3), shape);
/**
 * Two columns, the second swinging twice as fast as the first. The offset of 1000 gives each
 * column its own noise.
 */
const motion = rows(2, (t, n) => Math.sin(0.11 * t * (n + 1)) + 0.1 * noise(t + 1000 * n));
/**
 * Leaves out nine of the 80 frames: 4, 13, 22 and so on up to 76.
 */
const weight = Array.from({ length: frames }, (_, t) => (t % 9 === 4 ? 0 : 1));

it.each([
  {
    globalsignal: "true",
    inputs: { nuisance, motion: new QivWebMatrix("matrix", motion) } as NamedObjects,
  },
  { globalsignal: false, inputs: {} },
])(
  "prepares connectivity as the script functions do (global signal: $globalsignal)",
  async ({ globalsignal, inputs }) => {
    // The cut-off "0.1" and the flag "true" are text on purpose of coverage: the module has to
    // accept parameters as strings as well as numbers and booleans.
    const parameters = { low: "0.1", high: 0.01, tr: 2 };
    const found = await runToMatrix(
      "functionalConnectivityPreprocessing",
      { input: series, parcellation, weight: new QivWebMatrix("vector", weight), ...inputs },
      { ...parameters, globalsignal },
    );
    const [lowPass, highPass] = [settledFilter("low", 0.1), settledFilter("high", 0.01)];
    const clean = (matrix: number[][]) => highPass(lowPass(matrix));
    // One region that covers the whole volume, so its mean is the global signal.
    const everywhere = sampleImage(() => 1, shape);
    const signal = clean(connectivity.roimean(series, parcellation).means);
    const regressors = [everywhere, nuisance].map((regions) => clean(connectivity.roimean(series, regions).means)); // prettier-ignore
    regressors.push(clean(motion));
    // Puts the regressors side by side: row t holds the global signal, the nuisance means and the
    // motion of frame t, in this order.
    const combined = regressors[0].map((_, t) => regressors.flatMap((matrix) => matrix[t]));
    const wanted = globalsignal
      ? connectivity.weightedregressout(signal, combined, weight)
      : signal;
    // Between its steps the module keeps floats, whose values are far larger than the result.
    expectSame(found, wanted, 3e-4);
  },
);

// With a `tr` of 2, half the sampling rate is 1 / (2 * 2) = 0.25 Hz. A cut-off must stay below
// that, so 0.25 itself is refused.
it("lets the wanted frequencies pass, and refuses cut-offs that make a filter unstable", async () => {
  const input = new QivWebMatrix("matrix", motion);
  const filter = (parameters: ParameterValues) => runToMatrix("butterworthFilter", { input }, parameters); // prettier-ignore
  const [low, high] = [settledFilter("low", 0.2), settledFilter("high", 0.05)];
  const band = { low: 0.2, high: 0.05, tr: 2 };
  // A cut-off of 99 Hz would be refused if it were used. That this run succeeds shows that a
  // low-pass filter ignores `high`, and the next one that a high-pass filter ignores `low`.
  expectSame(await filter({ ...band, type: "low", high: 99 }), low(motion));
  expectSame(await filter({ ...band, type: "high", low: 99 }), high(motion));
  expectSame(await filter(band), high(low(motion)));
  // A high-pass cut-off of 0 removes nothing, so the motion comes back unchanged.
  expectSame(await filter({ type: "high", high: 0 }), motion);
  const told = expect.stringContaining("Please exchange the two");
  // Has to come before the run with exchanged cut-offs, since the spy keeps all calls made during
  // the test.
  expect(console.log).not.toHaveBeenCalledWith(told);
  await filter({ low: 0.05, high: 0.2, tr: 2 });
  expect(console.log).toHaveBeenCalledWith(told);
  await expect(filter({ ...band, low: 0.25 })).rejects.toThrow("between 0 and 0.25 Hz");
  await expect(filter({ ...band, low: 0 })).rejects.toThrow("low-pass cut-off of 0 Hz");
  await expect(filter({ ...band, tr: 0 })).rejects.toThrow("time between two frames");
});

it("takes no weights or regressors that don't fit the series", async () => {
  const input = new QivWebMatrix("matrix", motion);
  const short = new QivWebMatrix("matrix", [[1], [2]]);
  const none = new QivWebMatrix();
  // The 80 rows pass the size check, so the run gets as far as the case of zero columns, where the
  // series must come back exactly equal.
  none.allocate(frames, 0);
  expect(await runToMatrix("regressOut", { input, regressor: none })).toEqual(input.getNumericMatrix()); // prettier-ignore
  for (const [name, inputs, reason] of [
    [
      "regressOut",
      { input, regressor: short },
      "row of regressors for each of the 80 frames, not 2",
    ],
    ["regressOut", { input }, "needs an input regressor"],
    ["regressGlobal", { input, weight: short }, "one weight for each of the 80 frames, not 2"],
    ["computeCorrelation", { input, weight: short }, "one weight for each of the 80 frames, not 2"],
  ] as const)
    // prettier-ignore
    await expect(run(name, inputs)).rejects.toThrow(reason);
});

// The regressor has three columns, so 0, 9 and -1 are out of range and give a map for each column.
// The text "2.7" is cut down to 2.
it.each([
  [0, 3],
  ["2.7", 2],
  [9, 3],
  [-1, 3],
])("numtasks %s gives %i maps", async (numtasks, maps) => {
  // prettier-ignore
  const regressor = new QivWebMatrix("matrix", rows(3, (t, n) => [Math.sin(t), t, 1][n]));
  const module = await run("computeGLM", { input: series, regressor }, { numtasks });
  expect((module.getOutputObject() as QivWebImage).getDimensions()).toEqual([5, 4, 3, maps, 1]);
});

// A stored value v stands for 0.5 * v + 200. An effect of 10 stored units is therefore a real
// change of 5, and keeping the offset would wrongly turn it into 205. Hence the betas keep the
// slope but get an offset of 0.
it("scales betas in the header like the series, so that those of several people can be compared", async () => {
  const input = deriveImage(series);
  Object.assign(input.getHeader().struct, { scl_slope: 0.5, scl_inter: 200 });
  const regressor = new QivWebMatrix(
    "matrix",
    rows(2, (t, n) => [Math.sin(t), 1][n]),
  );
  const betas = (await run("computeGLM", { input, regressor })).getOutputObject() as QivWebImage;
  expect(betas.getHeader().struct).toMatchObject({ scl_slope: 0.5, scl_inter: 0 });
});

it("says that betas hold the baseline when no regressor is constant", async () => {
  const warnings: boolean[] = [];
  for (const constant of [1, 0]) {
    // Forgets the lines of the round before, so that each entry of `warnings` tells about one run.
    vi.mocked(console.log).mockClear();
    const regressor = new QivWebMatrix("matrix", rows(2, (t, n) => [Math.sin(t), constant][n])); // prettier-ignore
    await run("computeGLM", { input: series, regressor });
    const lines = vi.mocked(console.log).mock.calls.map(String);
    warnings.push(lines.some((line) => line.includes("the baseline of the series is part")));
  }
  // A column of ones takes up the baseline, so the first run is silent. A column of zeros is
  // constant too but can't explain a baseline, so the second run must warn.
  expect(warnings).toEqual([false, true]);
});

/**
 * Rigid movements of a head in millimetres and degrees, one for each frame. Null stands for a blank
 * frame.
 */
const moves = [[0], [1, -2, 0.5, 2, 0, -1], null, [-1.5, 0.5, 1, -1, 1.5, 2], null, [0.5, 1, -1]];
/**
 * Positions of the nulls in `moves`, so the two must change together. The test leaves frame 2
 * empty and fills frame 4 with noise.
 */
const blankFrames = [2, 4];

/**
 * Builds a series in which a smoothed brain takes a known position in each frame, and returns it
 * with the transformations that lead from a place in a frame to its place in the brain. Tests
 * compare the motion they find with these.
 */
async function movingBrain(
  moves: (number[] | null)[],
  dimensions: number[],
  spacing: number[],
): Promise<[QivWebImage, QivWebLinearTransformation[]]> {
  const brain = new QivWebImage();
  await brain.load(`${platform.imagepath()}/MNI_T1_2mm_stripped_ras.nii.gz`);
  const smooth = smoothImage(brain, [3, 3, 3], true, 3);
  const result = deriveImage(brain, {
    dimensions,
    spacing,
    numframes: moves.length,
    type: "short",
  });
  // One buffer of a single frame serves for all frames, and is copied into the series after each
  // reslicing.
  const still = deriveImage(result, { numframes: 1, type: "short" });
  const transformations = moves.map((move) => {
    const transformation = transformationutil.createLinearTransformation();
    transformation.setShifts(dimensions, spacing, brain.getDimensions(), brain.getSpacing());
    transformation.setParameterVector(move ?? []);
    return transformation;
  });
  transformations.forEach((transformation, frame) => {
    // Skips null only. An empty list is truthy in JavaScript, so `[]` still gives a frame with a
    // head, one without movement.
    if (!moves[frame]) return;
    resliceImage(smooth, still, transformation, 3);
    // Frames lie one after the other: with 50 x 60 x 45 = 135000 voxels each, frame 3 starts at
    // voxel 405000.
    result.voxels.set(still.voxels, frame * still.voxels.length);
  });
  return [result, transformations];
}

it("finds how a head moves, also across frames without a head, and holds it still", async () => {
  const [target, transformations] = await movingBrain(moves, [50, 60, 45], [4, 4, 4]);
  const [blank, noisy] = blankFrames;
  const volume = target.voxels.length / moves.length;
  // `subarray` gives a view, not a copy, so the loop below writes its noise straight into frame 4
  // of the target.
  const noise = target.voxels.subarray(noisy * volume, (noisy + 1) * volume);
  for (let i = 0, seed = 1; i < volume; i++) {
    // The product stays below 2^53, so the sequence is exact and the same on each machine. The
    // first voxel gets 48271 % 100 = 71.
    seed = (seed * 48271) % 2147483647;
    noise[i] = seed % 100;
  }
  const module = await run("motionCorrection", { reference: target, target }, { levels: 2 });
  const motion = module.getOutputObject() as QivWebDataObjectCollection;
  expect(motion.getItems().map(({ metadata }) => metadata)).toEqual(moves.map((_, frame) => ({ frame }))); // prettier-ignore
  const found = motion.getItems().map(({ data }) => data as QivWebLinearTransformation);
  // A frame without a usable head takes over the motion of the frame before it: frame 2 that of
  // frame 1, and frame 4 that of frame 3.
  for (const lost of blankFrames) {
    expect(found[lost].getMatrix()).toEqual(found[lost - 1].getMatrix());
  }
  for (const text of [`Frame ${blank} is blank`, `Frame ${noisy} shows no head`]) {
    expect(console.log).toHaveBeenCalledWith(expect.stringContaining(text));
  }
  const onBlank = run("motionCorrection", { reference: target, target }, { refno: blank });
  await expect(onBlank).rejects.toThrow("reference frame 2 is blank");
  // Only frames with a head have a known position to compare with. Two places far apart reveal a
  // wrong rotation as well as a wrong shift.
  for (const frame of [0, 1, 3, 5])
    for (const place of [
      [60, 60, 60],
      [140, 160, 100],
    ]) {
      // A place in the first frame and its place in this one are the same place in the brain.
      const [inBrain, wanted] = [[0, 0, 0], [0, 0, 0]]; // prettier-ignore
      found[frame].transformPoint(place, inBrain);
      transformations[frame].transformPoint(inBrain, inBrain);
      transformations[0].transformPoint(place, wanted);
      // The limit is in millimetres, a fortieth of the 4 mm voxels.
      expect(Math.hypot(...inBrain.map((at, axis) => at - wanted[axis]))).toBeLessThan(0.1);
    }

  const resliced = module.getOutputObject("resliced") as QivWebImage;
  expect(resliced.getImageType()).toBe("sshort");
  const frame = (image: QivWebImage, n: number) => imageExtractFrame(image, n).voxels; // prettier-ignore
  const likeness = (image: QivWebImage) => computeCC(frame(image, 0), frame(image, 3)); // prettier-ignore
  expect(likeness(target)).toBeLessThan(0.99);
  expect(likeness(resliced)).toBeGreaterThan(0.999);

  // Reslice with the motion from a file, onto another grid whose axes run the other way.
  const motionparam = new QivWebDataObjectCollection();
  // Goes through JSON and back, as motion parameters do when they are saved and loaded.
  motionparam.parseFromJSON(motion.serializeToJSON());
  const turn = async (input: QivWebImage) =>
    (await run("reorientImage", { input }, { orient: "LPS" })).getOutputObject() as QivWebImage;
  const reference = await turn(target);
  // When it is corrected to a frame that is stored the other way, the series is stored like that
  // frame.
  const onTurned = await run("motionCorrection", { reference, target }, { levels: 2 });
  const turned = onTurned.getOutputObject("resliced") as QivWebImage;
  expect(turned.hasSameSizeAndOrientation(reference)).toBe(true);
  expect(turned.getHeader().struct.srow_x).toEqual(reference.getHeader().struct.srow_x);
  // Compares a moved frame with the turned first frame, so it fails if either the motion or the
  // change of orientation is wrong.
  const sameFrame = computeCC(frame(turned, 3), frame(reference, 0));
  expect(sameFrame).toBeGreaterThan(0.999);

  // Relates the turned grid to that of the series by their headers. The motion was found on the
  // old grid, so the reslicing needs this step as well.
  const xform = transformationutil.computeHeaderTransformation(reference, target, true);
  const inputs = { input: target, reference, xform, motionparam };
  const again = await run("motionReslice", inputs, { res: 1 });
  const output = again.getOutputObject() as QivWebImage;
  expect(output.getOrientationName()).toBe("LPS");
  const wanted = await turn(resliced);
  expect(output.hasSameSizeAndOrientation(wanted)).toBe(true);
  // Turning the corrected series must give the same as reslicing straight onto the turned grid.
  // Voxels are whole numbers, so rounding may make them differ by 1.
  const differences = Array.from(output.voxels, (value, n) => Math.abs(value - wanted.voxels[n]));
  expect(differences.filter((difference) => difference > 1)).toEqual([]);
});

it("keeps the ends of a slab that cuts a brain as bright as they were", async () => {
  // Small movements, the first of them none at all, so that frame 0 shows the slab as it was. The
  // slab is only 12 * 5 = 60 mm high, so the head goes on beyond its ends, where a moved frame has
  // no data to take.
  const small = [[], [0.3, -0.2, 0.5, 0.3, -0.3, 0.4], [-0.2, 0.4, -0.5, -0.4, 0.3, 0.2]];
  const dimensions = [50, 60, 12];
  const [target] = await movingBrain(small, dimensions, [4, 4, 5]);
  const module = await run("motionCorrection", { reference: target, target }, { levels: 2 });
  const { voxels } = module.getOutputObject("resliced") as QivWebImage;
  const slice = 50 * 60;
  // Adds up slice k of a frame. Slice 11 of frame 1, for example, starts at voxel (12 + 11) * 3000
  // = 69000.
  const sumOf = (frame: number, k: number) => {
    let sum = 0;
    const start = (12 * frame + k) * slice;
    for (let n = start; n < start + slice; n++) sum += voxels[n];
    return sum;
  };
  // Looks at the two end slices of each moved frame. A sum of 1.03 times that in frame 0 is a
  // change of 0.03, which is over the limit of 2 percent.
  const changes = [1, 2].flatMap((frame) =>
    [0, 11].map((k) => Math.abs(sumOf(frame, k) / sumOf(0, k) - 1)),
  );
  expect(Math.max(...changes)).toBeLessThan(0.02);
});

it("keeps at least one slice, and takes only transformations", async () => {
  const input = sampleImage((i) => i, { dimensions: [5, 4, 1, 2] });
  const motionparam = new QivWebDataObjectCollection();
  const identity = transformationutil.createLinearTransformation();
  motionparam.addItem(identity);
  // Reads `motionparam` anew at each call, so the same call meets a list that is too short, then
  // one with a matrix in it, then a valid one.
  const reslice = () => run("motionReslice", { input, motionparam }, { res: 4 });
  await expect(reslice()).rejects.toThrow("different number of frames than motion parameters");
  motionparam.addItem(new QivWebMatrix("matrix", [[1]]));
  await expect(reslice()).rejects.toThrow("no transformation for frame 1");
  motionparam.setItem(1, identity);
  const output = (await reslice()).getOutputObject() as QivWebImage;
  // At a factor of 4 the 5 x 4 voxels shrink to 1 x 1. The single slice would shrink to a quarter,
  // but one is kept, and both frames remain.
  expect(output.getDimensions()).toEqual([1, 1, 1, 2, 1]);
});
