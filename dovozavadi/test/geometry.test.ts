/*
 * Checks the operations that cut, flip, blank or mark an image. The test series stores each
 * voxel's own index as its value, so a result shows where its voxels came from. Each case
 * describes the wanted value as a function of the output index, and one shared body calls the
 * entry and compares dimensions, spacing and voxels. A second table holds parameters that have to
 * be refused.
 */
import { beforeAll, expect, test } from "vitest";
import type { LoadedLibrary } from "../loader.js";
import { call, startLibrary } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

type Index = [i: number, j: number, k: number, frame: number, component: number];
const sizes = [6, 5, 4, 3, 2];

/** Each voxel tells its index, counted from 1: 12345 is i = 5, j = 4, k = 3, frame 2, component 1. */
function valueAt(...index: Index): number {
  const isInside = index.every((i, axis) => i >= 0 && i < sizes[axis]);
  return isInside ? index.reduce((sum, i, axis) => sum + (i + 1) * 10 ** axis, 0) : 0;
}

function voxels(dimensions: number[], value: (...index: Index) => number): number[] {
  const count = dimensions.reduce((product, size) => product * size);
  return Array.from({ length: count }, (_, n) => {
    const index = dimensions.map((size) => {
      // The first axis runs fastest: in the series, n = 7 gives i = 1 and j = 1.
      const i = n % size;
      n = Math.floor(n / size);
      return i;
    });
    return value(...(index as Index));
  });
}

const series = {
  data: Int16Array.from(voxels(sizes, valueAt)),
  dimensions: sizes,
  spacing: [2, 3, 4],
};

test.each<{
  entry: string;
  parameters: Record<string, unknown>;
  dimensions: number[];
  spacing?: number[];
  value(...index: Index): number;
}>([
  {
    entry: "extractImageFrameWASM",
    parameters: { frame: 1, component: 1 },
    dimensions: [6, 5, 4, 1, 1],
    value: (i, j, k) => valueAt(i, j, k, 1, 1),
  },
  {
    // Frames beyond the last one continue in the next component.
    entry: "extractImageFrameWASM",
    parameters: { frame: "4" },
    dimensions: [6, 5, 4, 1, 1],
    // With 3 frames per component, 4 = 1 * 3 + 1 means frame 1 of component 1.
    value: (i, j, k) => valueAt(i, j, k, 1, 1),
  },
  {
    entry: "extractImageSliceWASM",
    parameters: {},
    dimensions: [6, 5, 1, 1, 1],
    // Without parameters the middle slice is taken, 4 / 2 = 2.
    value: (i, j) => valueAt(i, j, 2, 0, 0),
  },
  {
    entry: "extractImageSliceWASM",
    parameters: { plane: 0, slice: 128, frame: 2 },
    dimensions: [5, 4, 1, 1, 1],
    spacing: [3, 4, 2],
    // Slice 128 is held to the last index, 5. The spacing of the cut axis moves to the end.
    value: (j, k) => valueAt(5, j, k, 2, 0),
  },
  {
    entry: "extractImageSliceWASM",
    parameters: { plane: 1, slice: 3, component: 1 },
    dimensions: [6, 4, 1, 1, 1],
    spacing: [2, 4, 3],
    value: (i, k) => valueAt(i, 3, k, 0, 1),
  },
  {
    entry: "cropImageWASM",
    parameters: { i0: -5, i1: 9, di: 2, j0: 1, j1: 3, k0: 2, k1: 7, dk: 3, t0: 1, t1: 10 },
    dimensions: [8, 3, 2, 2, 2],
    spacing: [4, 3, 12],
    // Eight steps lead from -5 to 9, with zeros outside the image and a spacing of 2 * 2 = 4.
    // Frames aren't padded: 1 to 10 ends at the last one, which leaves two.
    value: (i, j, k, t, c) => valueAt(-5 + 2 * i, 1 + j, 2 + 3 * k, 1 + t, c),
  },
  {
    entry: "flipImageWASM",
    parameters: { flipi: true, flipj: "false", flipk: "true" },
    dimensions: sizes,
    value: (i, j, k, t, c) => valueAt(5 - i, j, 3 - k, t, c),
  },
  {
    entry: "blankImageWASM",
    // Steps are for cropping only.
    parameters: { i0: 1, i1: 4, j0: -3, j1: 2, dj: 2, k0: 1, k1: 99 },
    dimensions: sizes,
    value: (i, j, k, t, c) => (i >= 1 && i <= 4 && j <= 2 && k >= 1 ? valueAt(i, j, k, t, c) : 0),
  },
  {
    entry: "addGridToImageWASM",
    parameters: { gap: 4, value: 0.5 },
    dimensions: sizes,
    // The lines lie at half the gap, 2, and the next at 6 would be outside; 11728 is half the
    // largest value, 23456.
    value: (i, j, k, t, c) => (i === 2 || j === 2 || k === 2 ? 11728 : valueAt(i, j, k, t, c)),
  },
])("$entry $parameters", ({ entry, parameters, dimensions, spacing = [2, 3, 4], value }) => {
  const result = call(library, entry, series, parameters, 0);
  expect(result.dimensions).toEqual(dimensions);
  expect(result.spacing.slice(0, 3)).toEqual(spacing);
  expect([...result.data]).toEqual(voxels(dimensions, value));
});

// From -2147483647 to 0 there are 2^31 voxels, one more than a signed 32-bit number holds.
test.each([
  ["extractImageSliceWASM", { plane: 3 }],
  ["cropImageWASM", { di: 0 }],
  ["cropImageWASM", { i0: 3, i1: 2 }],
  ["cropImageWASM", { i0: -2147483647, i1: 0, di: 1 }],
  ["blankImageWASM", { k0: 3, k1: 1 }],
  ["addGridToImageWASM", { gap: 0 }],
])("%s refuses %o", (entry, parameters) => {
  expect(() => call(library, entry, series, parameters, 0)).toThrow();
});
