/*
 * Checks that voxels and slice selections keep their place when they are carried between grids.
 * Grids without a place are laid centre on centre; those with one are matched through the
 * scanner's millimetres, and fall back on the centres for a voxel that the other grid lacks. The
 * expected numbers follow by hand from dimensions and spacing.
 */
import { expect, test } from "vitest";
import {
  carrySlices,
  carryVoxel,
  isGuess,
  parallelAxis,
  readGrid,
  type VoxelGrid,
} from "./voxelgrid.js";

/**
 * Counts and sizes differ on every axis, so a swapped axis changes the result.
 */
const ras: VoxelGrid = {
  orientation: "RAS",
  dimensions: [20, 24, 30],
  spacing: [2, 1.5, 1],
  place: null,
};

test.each([
  { orientation: "LPS", dimensions: [20, 24, 30], spacing: [2, 1.5, 1], voxel: [16, 18, 7] },
  { orientation: "ASL", dimensions: [24, 30, 20], spacing: [1.5, 1, 2], voxel: [5, 7, 16] },
  { orientation: "RIP", dimensions: [20, 30, 24], spacing: [2, 1, 1.5], voxel: [3, 22, 18] },
  // Voxels of half the size in the same head.
  { orientation: "RAS", dimensions: [40, 48, 60], spacing: [1, 0.75, 0.5], voxel: [7, 11, 15] },
])("a voxel stays at its place in a head that is stored as $orientation", (grid) => {
  const other = { ...grid, place: null } as VoxelGrid & { voxel: number[] };
  // With voxels of half the size, index 3 lands on (3 − 9.5) · 2 + 19.5 = 6.5, which rounds up to
  // 7. On the way back, 3.25 becomes 3.
  expect(carryVoxel([3, 5, 7], ras, other)).toEqual(other.voxel);
  expect(carryVoxel(other.voxel, other, ras)).toEqual([3, 5, 7]);
  expect(isGuess(other.voxel, other, ras)).toBe(false);
  expect(isGuess(other.voxel, { ...other, dimensions: [9, 9, 9] }, ras)).toBe(true);
  expect(other.orientation[parallelAxis(0, ras, other)]).toMatch(/[RL]/);
});

test("small boxes of different sizes are not taken for the same one", () => {
  const stack = { ...ras, dimensions: [120, 160, 60], spacing: [0.0024, 0.0024, 0.005] } as VoxelGrid; // prettier-ignore
  const coarse = { ...stack, dimensions: [60, 80, 30], spacing: [0.0048, 0.0048, 0.01] } as VoxelGrid; // prettier-ignore
  const cropped = { ...stack, dimensions: [80, 100, 40] } as VoxelGrid;
  // The tolerance must shrink with the voxels: 120 · 0.000024 = 0.003 mm here. A fixed 0.01 mm per
  // voxel would allow 1.2 mm and hide the 0.096 mm that the cropped box lacks.
  const areGuesses = [coarse, cropped].map((grid) => isGuess([30, 30, 10], grid, stack));
  expect(areGuesses).toEqual([false, true]);
});

test("slices show the same half of a head in the same order, however it is stored", () => {
  const fine = { ...ras, orientation: "ASL", dimensions: [24, 30, 40], spacing: [1.5, 1, 1] };
  const slices = { first: 3, increment: 4 };
  expect(carrySlices(slices, 0, ras, ras)).toEqual(slices);
  // Slice 3 lies 13 mm left of the centre, which is index 19.5 + 13 = 32.5 on the axis that runs
  // to the left, rounded to 33. Four steps of 2 mm become eight of 1 mm, backwards.
  expect(carrySlices(slices, 2, ras, fine as VoxelGrid)).toEqual({ first: 33, increment: -8 });
});

test("a voxel stays at its place in the scanner, as long as both grids have it", () => {
  const placed = { ...ras, place: [[2, 0, 0, 5], [0, 1.5, 0, 0], [0, 0, 1, 0]] } as VoxelGrid; // prettier-ignore
  // A quarter turn around the patient's long axis, with other slices.
  const turned = { ...ras, place: [[0, -1.5, 0, 35], [2, 0, 0, 0], [0, 0, 1, -4]] } as VoxelGrid; // prettier-ignore
  expect(carryVoxel([10, 8, 7], placed, turned)).toEqual([6, 7, 11]);
  expect(carryVoxel([6, 7, 11], turned, placed)).toEqual([10, 8, 7]);
  expect(isGuess([10, 8, 7], placed, turned)).toBe(false);
  // Slice 28 would be slice 32 of 30 in the other grid, so the centres decide, and equal boxes
  // leave the indices as they are.
  expect(carryVoxel([10, 8, 28], placed, turned)).toEqual([10, 8, 28]);
  expect(isGuess([10, 8, 28], placed, turned)).toBe(true);
});

test("a grid is only known by a whole record", () => {
  expect(readGrid(JSON.parse(JSON.stringify(ras)))).toEqual(ras);
  for (const part of [
    { orientation: "RLS" },
    { orientation: 3 },
    { spacing: [1, 1] },
    { dimensions: [20, 24, null] },
  ]) {
    expect(readGrid({ ...ras, ...part })).toBeNull();
  }
  expect(readGrid(null)).toBeNull();
  // A malformed place costs only the place, not the record.
  expect(readGrid({ ...ras, place: [[1, 0, 0]] })).toEqual(ras);
});
