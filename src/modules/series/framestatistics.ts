/** Statistics of each voxel over all volumes of a series. */
import type { VoxelTypeName } from "../../core/types.js";
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** Updates the totals with the values of one more volume. */
type Fold = (totals: Float64Array, values: Float64Array) => void;

const sum: Fold = (totals, values) => {
  for (let i = 0; i < totals.length; i++) totals[i] += values[i];
};
const sumOfSquares: Fold = (totals, values) => {
  for (let i = 0; i < totals.length; i++) totals[i] += values[i] * values[i];
};
const largest: Fold = (totals, values) => {
  for (let i = 0; i < totals.length; i++) totals[i] = Math.max(totals[i], values[i]);
};
const smallest: Fold = (totals, values) => {
  for (let i = 0; i < totals.length; i++) totals[i] = Math.min(totals[i], values[i]);
};

interface Statistic {
  folds: Fold[];
  /** First value of the totals. */
  start: number;
  /** True if the output holds squares or deviations, and no intensities of the series. */
  isDerived?: boolean;
  /** Makes the output frames from the totals of each fold over `count` volumes. */
  frames(totals: Float64Array[], count: number): Float64Array[];
}

const statistics = new Map<unknown, Statistic>([
  ["mean", { folds: [sum], start: 0, frames: ([sums], count) => [sums.map((s) => s / count)] }],
  [
    "meansigma",
    { folds: [sum, sumOfSquares], start: 0, frames: meanAndDeviation, isDerived: true },
  ],
  [
    "rms",
    {
      folds: [sumOfSquares],
      start: 0,
      frames: ([squares], count) => [squares.map((s) => Math.sqrt(s / count))],
      isDerived: true,
    },
  ],
  ["max", { folds: [largest], start: -Infinity, frames: (totals) => totals }],
  ["min", { folds: [smallest], start: Infinity, frames: (totals) => totals }],
]);

/**
 * Mean and standard deviation of a sample. Rounding may bring the variance of equal values below 0.
 */
function meanAndDeviation([sums, squares]: Float64Array[], count: number): Float64Array[] {
  const means = sums.map((total) => total / count);
  const correction = count > 1 ? count / (count - 1) : 1;
  const deviations = squares.map((total, i) =>
    Math.sqrt(Math.max(total / count - means[i] ** 2, 0) * correction),
  );
  return [means, deviations];
}

export const operations = [...statistics.keys()] as string[];

/** Largest value of each signed type. The deviation of such values can be larger. */
const largestValues: Partial<Record<VoxelTypeName, number>> = {
  schar: 2 ** 7 - 1,
  sshort: 2 ** 15 - 1,
  sint: 2 ** 31 - 1,
};

const blockLength = 16_384;

/** Reduces a series to one volume, or to two for "meansigma". */
export function reduceSeries(series: QivWebImage, operation: unknown): QivWebImage {
  const numframes = operation === "meansigma" ? 2 : 1;
  const result = deriveImage(series, { numframes, numcomponents: 1 });
  const statistic = statistics.get(operation);
  if (!statistic) return result;

  const volume = result.voxels.length / numframes;
  const count = series.voxels.length / volume;
  const limit = largestValues[series.getDataType()] ?? Infinity;
  // Go through all volumes in short pieces, whose totals stay in the processor's cache.
  for (let start = 0; start < volume; start += blockLength) {
    const length = Math.min(blockLength, volume - start);
    const values = new Float64Array(length);
    const totals = statistic.folds.map(() => new Float64Array(length).fill(statistic.start));
    for (let first = start; first < series.voxels.length; first += volume) {
      values.set(series.voxels.subarray(first, first + length));
      statistic.folds.forEach((fold, i) => fold(totals[i], values));
    }
    for (const [frame, values] of statistic.frames(totals, count).entries()) {
      result.voxels.set(
        values.map((value) => Math.min(value, limit)),
        start + frame * volume,
      );
    }
  }
  return statistic.isDerived ? forgetIntensities(result) : result;
}
