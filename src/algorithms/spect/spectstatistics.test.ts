/*
 * Builds small synthetic scans from formulas and runs them through masking, scaling, the t-map and
 * the cluster search. The first test follows that whole path and compares it with reference
 * numbers, while the other two use inputs simple enough to work out by hand. The shared images are
 * built once, when the module loads.
 */
import { expect, test, vi } from "vitest";
import { sampleImage } from "../../../test/sampleimage.js";
import {
  maskImage,
  multiplyImages,
  processDiffSPECTImageTmap,
  spectNormalize,
  spectTmap,
} from "./spectstatistics.js";

vi.spyOn(console, "log").mockImplementation(() => {});

const shape = { dimensions: [24, 20, 16], type: "double" as const };
/**
 * The half-axes 11, 9 and 7 fall just short of the borders, so the outermost layers stay outside:
 * at i = 0, (11.5 / 11)² is already above 1.
 */
const isBrain = (i: number, j: number, k: number) =>
  ((i - 11.5) / 11) ** 2 + ((j - 9.5) / 9) ** 2 + ((k - 7.5) / 7) ** 2 < 1;
const mask = sampleImage((i, j, k) => Number(isBrain(i, j, k)), shape);
const ictal = sampleImage(
  (i, j, k) =>
    60 +
    25 * Math.sin(i / 3) * Math.cos(j / 4) * Math.sin(k / 3 + 1) +
    0.5 * ((i * 7 + j * 3 + k * 5) % 11),
  shape,
);
const interictal = sampleImage((i, j) => 62 + 10 * Math.cos(i / 4 + j / 5), shape);
/**
 * Zero outside the ellipsoid forces the t-map to 0 there, whatever the scans hold.
 */
const sigma = sampleImage((i, j, k) => (isBrain(i, j, k) ? 5 + (k % 3) : 0), shape);

test("two scans become a t-map and its clusters, as NumPy and SciPy find them", () => {
  const [during, between] = [ictal, interictal].map((scan) =>
    spectNormalize(multiplyImages(scan, mask)),
  );
  const tmap = spectTmap(during, between, sigma);
  // x runs fastest, so this is voxel (12, 10, 8), at index 4092.
  const centre = 12 + 24 * (10 + 20 * 8);
  expect(during.voxels[centre]).toBeCloseTo(41.78386, 4);
  expect(tmap.voxels[centre]).toBeCloseTo(-1.480996, 5);

  const { image, stats } = processDiffSPECTImageTmap(tmap, 0.05, 15, true);
  // Rows are sorted by size but numbered in the order found, so index 2 comes first.
  expect(stats.map(({ coords, size, index }) => [...coords, size, index])).toEqual([
    [5, 12, 12, 241, 2],
    [13, 1, 9, 85, 1],
  ]);
  expect(stats[1].clusterPvalue).toBeCloseTo(0.7017865828, 8);
  expect(stats[1].correctPvalue).toBeCloseTo(0.6462525016, 8);
  expect(stats[1].string).toMatch(/^1\t13\t1\t9\t85\t4\.4015\t0\.70178658\d{4}\t0\.64625250\d{4}$/);
  // The cluster of 15 voxels stays in the image, but not in the table.
  expect(image.voxels.filter((value) => value !== 0)).toHaveLength(241 + 85 + 15);
  expect(processDiffSPECTImageTmap(tmap, 0.01, 15, true).stats[0]).toMatchObject({ size: 127 });
});

test("a darker region has a negative peak, and equal clusters keep their order", () => {
  // Each block spans i = 2 to 6 within its period of 8. The empty last layers matter, as the count
  // of expected clusters stops one voxel before each upper border.
  const blocks = sampleImage((i, j, k) => -5 * Number(i % 8 > 1 && i % 8 < 7 && j < 5 && k < 5), {
    dimensions: [24, 7, 7],
    type: "float",
  });
  const { stats } = processDiffSPECTImageTmap(blocks, 0.01, 124, false);
  expect(stats.map(({ index, size, maxt }) => [index, size, maxt])).toEqual(
    [1, 2, 3].map((index) => [index, 125, -5]),
  );
  // Each block of 5 × 5 × 5 adds 0.0640977 expected clusters.
  const { clusterPvalue, correctPvalue } = stats[0];
  // Inverts 1 − exp(−expected · p) to recover the expected number. Per block, the Euler
  // characteristic is 125 − 300 + 240 − 64 = 1.
  expect(-Math.log(1 - correctPvalue) / clusterPvalue).toBeCloseTo(3 * 0.0640977, 6);
  expect(processDiffSPECTImageTmap(blocks, 0.01, 1, true).stats).toEqual([]);
});

test("a mask clears what lies outside it, and must have the image's size", () => {
  const series = sampleImage((i, _j, _k, frame) => 1 + i + frame, { dimensions: [3, 1, 1, 2] });
  const marks = sampleImage((i) => i - 1, { dimensions: [3, 1, 1] });
  expect([...maskImage(series, marks).voxels]).toEqual([0, 0, 3, 0, 0, 0]);
  expect([...multiplyImages(series, marks).voxels]).toEqual([-1, 0, 3, 0, 0, 0]);
  expect(() =>
    maskImage(
      series,
      sampleImage(() => 1),
    ),
  ).toThrow(
    "Cannot mask image, as mask and image have different dimensions 3,1,1,2,1 vs 6,5,4,1,1",
  );
  // No voxel exceeds the limit, so the scale is NaN, and the comparison with 40 fails and yields
  // 0.
  expect([...spectNormalize(sampleImage(() => 0, { dimensions: [2, 1, 1] })).voxels]).toEqual([0, 0]); // prettier-ignore
});
