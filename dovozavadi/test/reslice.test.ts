/*
 * Compares the library's reslicing, resampling and displacement fields with values worked out in
 * TypeScript. One library instance, started before the tests, serves them all, so blocks left in
 * its memory add up until the last test counts them. Most input images come from formulas of the
 * position in millimetres, which lets a test compute the right value at a point between voxels.
 * Transformation objects are written into the library's memory for the length of a callback, while
 * plain matrices are handed over as arrays.
 */
import { beforeAll, expect, test } from "vitest";
import type { QivWebBaseTransformation } from "../../src/dataobjects/qivweb_basetransformation.js";
import { QivWebComboTransformation } from "../../src/dataobjects/qivweb_combotransformation.js";
import { QivWebGridTransformation } from "../../src/dataobjects/qivweb_gridtransformation.js";
import { QivWebLinearTransformation } from "../../src/dataobjects/qivweb_lineartransformation.js";
import { QivWebTransformationCollection } from "../../src/dataobjects/qivweb_transformationcollection.js";
import { release_memory } from "../../src/core/qiv_wasmutils.js";
import type { LoadedLibrary } from "../loader.js";
import { call, startLibrary, type Values } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

const identity = matrix([
  [1, 0, 0, 0],
  [0, 1, 0, 0],
  [0, 0, 1, 0],
]);

/**
 * Takes the upper three rows and adds the last one itself. The numbers lie row by row, so the
 * shift along x is element 3.
 */
function matrix(rows: number[][]): Values {
  return { data: Float32Array.from([...rows, [0, 0, 0, 1]].flat()), dimensions: [4, 4] };
}

/**
 * Lends the callback the address of the serialised transformation and frees the block even when an
 * expectation inside throws. The address must not be used after the callback returns.
 */
function withBlock<Result>(
  transformation: QivWebBaseTransformation,
  use: (block: number) => Result,
): Result {
  const block = transformation.serializeWasm(library);
  try {
    return use(block);
  } finally {
    release_memory(library, block);
  }
}

/** An image whose voxels are a function of their position in millimetres. */
function imageOf(
  value: (x: number, y: number, z: number) => number,
  dimensions: number[],
  spacing: number[],
  type: { from(values: number[]): Values["data"] } = Float32Array,
): Required<Values> {
  const [nx, ny, nz] = dimensions;
  const voxels = Array.from({ length: nx * ny * nz }, (_, n) => {
    // x runs fastest, then y, then z. With dimensions 7, 6, 5 voxel 100 has the index 2, 2, 2, as
    // 100 = 2 + 7 * (2 + 6 * 2).
    const index = [n % nx, Math.floor(n / nx) % ny, Math.floor(n / (nx * ny))];
    const [x, y, z] = index.map((i, axis) => i * spacing[axis]);
    return value(x, y, z);
  });
  return { data: type.from(voxels), dimensions, spacing };
}

test.each([
  Uint8Array,
  Int8Array,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
])("the identity gives every voxel back: %o", (type) => {
  // Stays between 0 and 120, so that the values fit even Int8Array.
  const noise = (x: number, y: number, z: number) => 60 + 60 * Math.sin(9 * x + 7 * y + 5 * z);
  const image = imageOf(noise, [7, 6, 5], [0.9, 1.1, 0.7], type);
  // Too large for single precision, which would turn it into 123456792. The voxel comes back
  // unchanged only if 32-bit integers do not pass through floats.
  if (type === Int32Array || type === Uint32Array) image.data[100] = 123456789;
  for (const interpolation of [0, 1, 3]) {
    const result = call(library, "resliceImageWASM", image, identity, { interpolation }, 0);
    expect(result.data).toEqual(image.data);
    // The spacing comes back in single precision, where 0.9 is not quite the 0.9 of a double, and
    // filled up with ones to five dimensions.
    expect(result.spacing).toEqual([...Float32Array.of(0.9, 1.1, 0.7), 1, 1]);
  }
});

/**
 * Linear interpolation reproduces products of x, y and z exactly, cubic interpolation also products
 * of their squares.
 */
const surfaces = [
  {
    interpolation: 1,
    value: (x: number, y: number, z: number) => (1 + x / 9) * (2 - y / 8) * (1 + z / 7),
  },
  {
    interpolation: 3,
    value: (x: number, y: number, z: number) =>
      (1 + x / 9 - x * x * 0.01) * (2 - y / 8 + y * y * 0.003) * (1 + z / 7 - z * z * 0.002),
  },
];

test.each(surfaces)("values between voxels, code $interpolation", ({ interpolation, value }) => {
  const input = { dimensions: [40, 36, 30], spacing: [1, 1.25, 1.5] };
  const output = { dimensions: [23, 41, 19], spacing: [2, 1, 2.5] };
  const linear = new QivWebLinearTransformation(3);
  // The output grid comes first and the input grid second, since the matrix leads from output
  // positions to input positions.
  linear.setShifts(output.dimensions, output.spacing, input.dimensions, input.spacing);
  linear.setParameterVector([3, -2, 1, 10, -20, 30, 1.1, 0.9, 1.2, 5, 5, 5]);
  const rows = linear.getMatrix().map((row) => row.map(Math.fround));

  for (const type of [Float32Array, Float64Array]) {
    const image = imageOf(value, input.dimensions, input.spacing, type);
    const parameters = { ...output, interpolation, backgroundValue: -1000 };
    const result = withBlock(linear, (block) =>
      call(library, "resliceImageWASM", image, block, parameters, 0),
    );
    let [inside, outside] = [0, 0];
    // Walks over the output grid, so `point` is an output position in millimetres. The matrix
    // takes it to millimetres in the input, and dividing by the input's spacing gives fractional
    // voxel indices.
    const expected = imageOf(
      (...point) => {
        const places = rows
          .slice(0, 3)
          .map((r) => r[3] + r[0] * point[0] + r[1] * point[1] + r[2] * point[2]);
        const voxels = places.map((place, axis) => place / input.spacing[axis]);
        const last = input.dimensions.map((size) => size - 1);
        // Voxels reach half their size beyond their centres, and a bit is let pass as rounding.
        if (voxels.some((v, axis) => v < -0.5005 || v > last[axis] + 0.5005)) {
          outside++;
          return -1000;
        }
        // Next to the border a cubic meets repeated voxels.
        if (interpolation === 3 && voxels.some((v, axis) => v < 1 || v > last[axis] - 1))
          return NaN;
        inside++;
        // In the outer half voxel the value is that of the border: index -0.3 counts as 0. Cubic
        // points that get here lie at least one voxel inside, so for them this changes nothing.
        const [x, y, z] = voxels.map(
          (v, axis) => Math.min(Math.max(v, 0), last[axis]) * input.spacing[axis],
        );
        return value(x, y, z);
      },
      output.dimensions,
      output.spacing,
      Float64Array,
    );
    // Of the 17917 output voxels enough must fall on either side of the border; otherwise a result
    // of pure background, or one that never meets the border, could pass.
    expect(Math.min(inside, outside)).toBeGreaterThan(1000);
    const errors = Array.from(expected.data, (v, n) => Math.abs(v - Number(result.data[n])));
    // Points marked NaN are left out, because a single NaN would make Math.max return NaN.
    const largest = Math.max(...errors.filter((error) => !Number.isNaN(error)));
    expect(largest).toBeLessThan(1e-4);
  }
});

test("a row between steep edges: overshoot is kept in floats and clamped in integers", () => {
  const row = [0, 0, 0, 100, 100, 100];
  const shifted = matrix([
    [1, 0, 0, 0.5],
    [0, 1, 0, 0],
    [0, 0, 1, 0],
  ]);
  // Output voxel i is read at i + 0.5, halfway between two input voxels, and the last one at 5.5,
  // which still belongs to the image.
  const resliced = (data: Values["data"], interpolation: number) => [
    ...call(
      library,
      "resliceImageWASM",
      { data, dimensions: [6, 1, 1] },
      shifted,
      { interpolation },
      0,
    ).data,
  ];
  // Halfway between voxels the cubic weights are -1, 9, 9 and -1 sixteenths. At 1.5 they meet 0,
  // 0, 0, 100 and give -6.25; at 3.5 they meet 0, 100, 100, 100 and give 106.25.
  expect(resliced(Float32Array.from(row), 3)).toEqual([0, -6.25, 50, 106.25, 100, 100]);
  expect(resliced(Uint8Array.from(row), 3)).toEqual([0, 0, 50, 106, 100, 100]);
  // A tie goes to the higher voxel: 2.5 reads voxel 3, which is 100.
  expect(resliced(Uint8Array.from(row), 0)).toEqual([0, 0, 100, 100, 100, 100]);
});

test("an image ends half a voxel beyond its outermost centres, whatever lies between them", () => {
  const dimensions = [4, 4, 4];
  const unbent = new QivWebGridTransformation([4, 4, 4], [9, 9, 9], [-9, -9, -9]);
  for (const type of [Float32Array, Float64Array])
    for (const interpolation of [0, 1, 3])
      for (const isBent of [false, true])
        for (const axis of [0, 1, 2]) {
          // Along the tested axis the voxels are 1, 5, 25 and 125. Any blending with the next
          // voxel would show at once in the expected 1 and 125.
          const image = imageOf((...place) => 5 ** place[axis], dimensions, [1, 1, 1], type);
          const ends = [-0.501, -0.499, -0.3, 0.3, 0.499, 0.501].map((shift) => {
            const transformation = new QivWebLinearTransformation();
            transformation.setParameterVector([0, 0, 0].with(axis, shift));
            const { data } = withBlock(
              isBent ? collection(transformation, unbent) : transformation,
              (block) =>
              call(library, "resliceImageWASM", image, block, { interpolation, backgroundValue: -1 }, 0), // prettier-ignore
            );
            // A negative shift pushes the first voxel over the lower border, a positive one pushes
            // the last voxel, 63, over the upper border. Beyond half a voxel the background of -1
            // must appear.
            return data[shift < 0 ? 0 : 63];
          });
          expect(ends).toEqual([-1, 1, 1, 125, 125, -1]);
        }
});

test("points that are endlessly far apart are outside but for the first", () => {
  // One step of 9 mm along x becomes 2.7e39, more than single precision can hold. The first point
  // has x = 0 and lands on 2, where the image holds 3.
  const far = matrix([
    [3e38, 0, 0, 2],
    [0, 1, 0, 0],
    [0, 0, 1, 0],
  ]);
  const image = { data: Float32Array.of(1, 2, 3, 4), dimensions: [4, 1, 1] };
  const parameters = { dimensions: [3, 1, 1], spacing: [9, 1, 1], backgroundValue: -1 };
  const result = call(library, "resliceImageWASM", image, far, parameters, 0);
  expect([...result.data]).toEqual([3, -1, -1]);
});

function grid(seed: number, isLinear: boolean): QivWebGridTransformation {
  const result = new QivWebGridTransformation([6, 5, 7], [9, 11, 8], [-4, 3, 2], false, isLinear);
  // Fills the grid through the array that getDisplacementField hands out, so this relies on that
  // array being the grid's own storage. The displacements stay within 6 mm either way, and the
  // seed makes grids differ.
  result.getDisplacementField().forEach((_, n, field) => (field[n] = 6 * Math.sin(seed * n)));
  return result;
}

/**
 * Adds the grids by way of the dictionary form: the combo with its matrix is written out, given
 * the grids, and read back into the same object. The number in `numgrids` has to match the list.
 */
function combo(...grids: QivWebGridTransformation[]): QivWebComboTransformation {
  const linear = new QivWebLinearTransformation(3);
  linear.setParameterVector([3, -2, 1, 10, -20, 30, 1.1, 0.9, 1.2, 5, 5, 5]);
  const result = new QivWebComboTransformation(linear);
  const record = result.serializeToDictionary();
  record.numgrids = grids.length;
  record.grids = grids.map((one) => one.serializeToDictionary());
  result.parseFromDictionary(record);
  return result;
}

function collection(...members: QivWebBaseTransformation[]): QivWebTransformationCollection {
  const result = new QivWebTransformationCollection();
  members.forEach((member) => result.addTransformation(member));
  return result;
}

test.each([
  { kind: "nothing", make: () => collection() },
  { kind: "a spline", make: () => grid(1.3, false) },
  { kind: "a trilinear grid", make: () => grid(1.7, true) },
  { kind: "a matrix after two grids", make: () => combo(grid(1.1, false), grid(1.9, true)) },
  {
    kind: "all in a chain",
    make: () => collection(combo(), grid(1.3, true), combo(grid(2.3, false), grid(2.9, false))),
  },
])("displacements by $kind agree with the transformation itself", ({ make }) => {
  const transformation = make();
  // The grids cover about half of it.
  const [dimensions, spacing] = [
    [31, 23, 27],
    [3, 4, 3.5],
  ];
  const field = withBlock(transformation, (block) =>
    call(library, "computeDisplacementFieldWASM", block, { dimensions, spacing }, 0),
  );
  expect(field.dimensions).toEqual([31, 23, 27, 3, 1]);
  const volume = 31 * 23 * 27;
  // Reused for every voxel; computeDisplacement writes its result into it.
  const displacement = [0, 0, 0];
  let largest = 0;
  for (let n = 0; n < volume; n++) {
    const index = [n % 31, Math.floor(n / 31) % 23, Math.floor(n / (31 * 23))];
    transformation.computeDisplacement(
      index.map((i, axis) => i * spacing[axis]),
      displacement,
    );
    displacement.forEach((d, axis) => {
      // The field holds the x displacements of the whole volume first, then y, then z. With 19251
      // voxels, those of voxel 0 are at 0, 19251 and 38502.
      largest = Math.max(largest, Math.abs(d - Number(field.data[n + axis * volume])));
    });
  }
  expect(largest).toBeLessThan(1e-4);
});

test("every volume of a series is resliced like a single image", () => {
  const dimensions = [9, 8, 7];
  const volumes = [2, 3, 5, 7, 11, 13].map(
    (seed) =>
      imageOf((x, y, z) => 99 * Math.sin(seed * (x + 2 * y + 3 * z)), dimensions, [1, 1, 1]).data,
  );
  // Volumes follow one another with the fourth dimension running faster than the fifth, so the six
  // fill 3 by 2.
  const data = Float32Array.from(volumes.flatMap((volume) => [...volume]));
  const parameters = { dimensions: [10, 10, 10], interpolation: 1, datatype: "short" };
  // One block serves the series and the six single calls, so reslicing must leave the
  // transformation as it was.
  withBlock(grid(0.3, false), (block) => {
    const series = { data, dimensions: [...dimensions, 3, 2] };
    const result = call(library, "resliceImageWASM", series, block, parameters, 0);
    const single = volumes.flatMap((volume) => [
      ...call(library, "resliceImageWASM", { data: volume, dimensions }, block, parameters, 0).data,
    ]);
    expect(result.dimensions).toEqual([10, 10, 10, 3, 2]);
    expect([...result.data]).toEqual(single);
    // Guards against two results that agree because both are nearly uniform.
    expect(new Set(single).size).toBeGreaterThan(50);
  });
});

test.each([
  { spacing: [2, 2, 2], dimensions: [5, 4, 1], last: 9 },
  { spacing: [0.3, 3, 0], dimensions: [31, 3, 2], last: 10 },
  { spacing: [null, -1, 0.5], dimensions: [11, 8, 3], last: 10 },
])("resamples to $spacing mm", ({ spacing, dimensions, last }) => {
  // The new size follows from the distance between the outermost centres, rounded down: along x 10
  // * 0.9 = 9 mm, which at 2 mm gives 4 steps and 5 voxels. A spacing of null, zero or below keeps
  // that of the image, as the last two rows show.
  const image = imageOf((x, y, z) => 1 + x + 20 * y + 300 * z, [11, 8, 2], [0.9, 1, 1]);
  const result = call(library, "resampleImageWASM", image, { spacing, interpolation: 1 }, 0);
  expect(result.dimensions.slice(0, 3)).toEqual(dimensions);
  // The last voxel of the first row, where y and z are 0 and the value is 1 + x. At 2 mm it lies
  // at 8 mm and holds 9.
  expect(result.data[dimensions[0] - 1]).toBeCloseTo(last, 3);
});

test("unfit transformations and sizes fail and leave nothing behind", () => {
  const image = imageOf((x) => x, [4, 4, 4], [1, 1, 1]);
  const flat = { data: Float32Array.of(1, 2, 3, 4, 5, 6, 7, 8, 9), dimensions: [3, 3] };
  const fail = (transformation: Values | number, parameters: Record<string, unknown>) =>
    expect(() => call(library, "resliceImageWASM", image, transformation, parameters, 0)).toThrow();
  fail(0, {});
  fail(flat, {});
  fail({ data: identity.data.map(() => NaN), dimensions: [4, 4] }, {});
  for (const size of [0, -4, 1e9]) fail(identity, { dimensions: [size, size, 4] });
  // A collection whose last member is cut off, and one that counts more members than it has.
  for (const damage of [
    { at: 12 + 20, value: 1e9 },
    { at: 16, value: 2 },
  ]) {
    withBlock(collection(grid(1, false)), (block) => {
      // Overwrites one little-endian number of the serialised collection in place. The view is
      // made anew each time because WebAssembly memory gets a new buffer when it grows, and views
      // on the old one stop working.
      new DataView(library.memory.buffer).setUint32(block + damage.at, damage.value, true);
      fail(block, {});
    });
  }
  // Also covers the blocks of the tests above, as they share the library. A test placed after this
  // one would escape the count.
  expect(library.call("countBlocks")).toBe(0);
});
