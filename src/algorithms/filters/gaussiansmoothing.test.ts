/*
 * Checks Gaussian smoothing on small generated images: a two-frame series against reference
 * values, and a single slice against products of the kernel's own weights.
 */
import { expect, test, vi } from "vitest";
import { sampleImage } from "../../../test/sampleimage.js";
import { generateKernel, smoothImage } from "./gaussiansmoothing.js";

vi.spyOn(console, "log").mockImplementation(() => {});

test("every frame is smoothed by itself, up to its edges", () => {
  const series = sampleImage((i, j, k, n) => (i * 37 + j * 101 + k * 53 + n * 29) % 211, {
    dimensions: [20, 15, 5, 2],
    spacing: [1, 1, 2],
  });
  const used: { sigmas?: number[] } = {};
  // With a factor of 2 the kernels reach 4, 3 and 6 voxels. Along z that is more than the 5
  // slices, so repeated edge voxels enter every sum.
  const smooth = smoothImage(series, [2, 1.5, 6], true, 2, used);
  expect(used.sigmas).toEqual([2, 1.5, 3]);
  expect(smooth.getImageType()).toBe("float");
  // Expected values: SciPy's gaussian_filter1d along each axis, in the mode "nearest".
  for (const [i, j, k, frame, expected] of [
    [0, 0, 0, 0, 77.2941],
    [9, 7, 2, 0, 106.3893],
    [19, 14, 4, 0, 83.8654],
    [2, 13, 3, 1, 103.0923],
  ]) {
    const voxel = i + 20 * (j + 15 * (k + 5 * frame));
    expect(smooth.voxels[voxel]).toBeCloseTo(expected, 3);
  }
});

test("a slice is smoothed within its plane, and not at all by a sigma of 0", () => {
  // The dot lies one voxel from the nearest edge, as far as the default kernel reaches (floor(1 ·
  // 1.5) = 1), so edge repetition adds nothing and the sum stays 1.
  const dot = sampleImage((i, j) => Number(i === 3 && j === 1), { dimensions: [6, 4, 1] });
  const [side, centre] = generateKernel(1, 1);
  expect(centre / side).toBeCloseTo(Math.exp(0.5), 6);
  const { voxels } = smoothImage(dot);
  expect([...voxels].reduce((sum, value) => sum + value)).toBeCloseTo(1, 6);
  // Voxel (2, 2) is a diagonal neighbour of the dot at (3, 1), so it gets the side weight once per
  // axis.
  expect(voxels[2 + 6 * 2]).toBeCloseTo(side * side, 6);
  expect([...smoothImage(dot, [0, 0, 0]).voxels]).toEqual([...dot.voxels]);
});
