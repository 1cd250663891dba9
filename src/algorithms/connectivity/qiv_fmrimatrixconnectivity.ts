/**
 * Filters and compares series over time from functional imaging. In a matrix each row is a frame
 * and each column a series. Frames of weight 0 are left out.
 */
import { Matrix, pseudoInverse } from "ml-matrix";
import * as util from "../../core/qiv_util.js";

export { createButterworthFilter, type SeriesFilter } from "./butterworthfilter.js";
export { checkimages, roimean, type RegionMeans } from "./regionmeans.js";

/** A weight for each frame. */
type Weights = number[];

/** The value of a Legendre polynomial. Orders from 0 to 6 are known. */
export function legendre(t: number, order = 0): number {
  switch (util.range(order || 0, 0, 6)) {
    case 0:
      return 1;
    case 1:
      return t;
    case 2:
      return 1.5 * t ** 2 - 0.5;
    case 3:
      return 2.5 * t ** 3 - 1.5 * t;
    case 4:
      return (35 * t ** 4 - 30 * t ** 2 + 3) / 8;
    case 5:
      return (63 * t ** 5 - 70 * t ** 3 + 15 * t) / 8;
    default:
      return (231 * t ** 6 - 315 * t ** 4 + 105 * t ** 2 - 5) / 16;
  }
}

/**
 * Regressors for the slow drift of a scanner: the Legendre polynomials from order 0 to `order`.
 * @public
 */
export function createdriftregressor(numframes = 2, order = 3): number[][] {
  const frames = Math.max(numframes || 2, 1);
  const highest = util.range(order || 3, 0, 6);
  const middle = (frames - 1) / 2;
  return Array.from({ length: frames }, (_, frame) =>
    Array.from({ length: highest + 1 }, (_, column) => legendre((frame - middle) / middle, column)),
  );
}

/** Rows and columns, or the length of a plain list. */
function sizeOf(input: ArrayLike<unknown>): number[] {
  const first = input[0];
  return Array.isArray(first) ? [input.length, first.length] : [input.length];
}

const asText = (input: ArrayLike<unknown> | null | undefined) =>
  input ? sizeOf(input).join(",") : String(input);

/** Columns that differ from a combination of the others by less than this count as dependent. */
const dependent = 1e-6;

/**
 * The pseudoinverse of the regressors. Its product with any series gives the coefficients of their
 * least-squares fit. Regressors that depend on each other share their part.
 */
function createLSQ(regressors: Matrix): Matrix {
  const lengths = regressors
    .transpose()
    .to2DArray()
    .map((column) => Math.hypot(...column) || 1);
  const directions = regressors.clone().divRowVector(lengths);
  return pseudoInverse(directions, dependent).divColumnVector(lengths);
}

function precomputed_regressout(input: Matrix, regressors: Matrix, lsq: Matrix): Matrix {
  return Matrix.sub(input, regressors.mmul(lsq.mmul(input)));
}

/** Removes from the series their least-squares fit by the regressors. */
export function regressout(input: number[][], regressors: number[][]): number[][];
export function regressout(input: number[], regressors: number[][]): number[];
export function regressout(input: number[][] | number[], regressors: number[][]) {
  if (!input || !regressors)
    throw new Error(
      `Cannot regressout as input matrices are bad inp=${asText(input)} reg=${asText(regressors)} e=A matrix is missing.`,
    );
  if (input.length !== regressors.length)
    throw new Error(
      `Bad array sizes for regressout. Data=${asText(input)}, reg=${asText(regressors)}`,
    );
  const isMatrix = Array.isArray(input[0]);
  const series = isMatrix
    ? new Matrix(input as number[][])
    : Matrix.columnVector(input as number[]);
  const model = new Matrix(regressors);
  const residuals = precomputed_regressout(series, model, createLSQ(model));
  return isMatrix ? residuals.to2DArray() : residuals.to1DArray();
}

/**
 * Like `regressout`, but with a weight for each frame. The error of a frame counts with the square
 * of its weight.
 * @public
 */
export function weightedregressout(
  input: number[][],
  regressors: number[][],
  weights: Weights | null = null,
): number[][] {
  if (!weights) return regressout(input, regressors);
  const sizes = [`inp=${asText(input)}`, `reg=${asText(regressors)}`, `w=${asText(weights)}`];
  if (!input || !regressors)
    throw new Error(
      `Cannot  compute regressout as matrices are bad ${sizes.join(" ")} e=A matrix is missing.`,
    );
  if (input.length !== regressors.length || input.length !== weights.length)
    throw new Error(
      `Bad array sizes for weighted regressout. Data=${asText(input)}, ${sizes.slice(1).join(" ")}`,
    );
  const model = new Matrix(regressors).mulColumnVector(weights);
  const series = new Matrix(input).mulColumnVector(weights);
  const residuals = precomputed_regressout(series, model, createLSQ(model));
  const undo = weights.map((weight) => (Math.abs(weight) > 0.001 ? weight : 1));
  return residuals.divColumnVector(undo).to2DArray();
}

/** Fisher's transform. Correlations closer to 1 than 0.9999999 get the value for 0.99999. */
export function rhoToZConversion(rho: number): number {
  const z = rho < 0 ? -6.103 : 6.103;
  if (Math.abs(rho) > 1.00001) {
    console.log(`Input correlation (r=${rho}) is greater than 1`);
    console.log(`Returning z=${z}`);
  }
  return Math.abs(rho) < 0.9999999 ? 0.5 * Math.log((1 + rho) / (1 - rho)) : z;
}

/** The weights of the frames. If none are given, all are 1. */
function weightsFor(input: number[][], weights: Weights | null, task: string): Weights {
  if (!weights) return input.map(() => 1);
  if (weights.length === input.length) return weights;
  throw new Error(
    `Bad weight size for ${task}. Mush be a 2D Matrix of dimenion ${input.length}*1 it is ${asText(weights)}`,
  );
}

/** The mean of all series in each frame, scaled to length 1. Frames with a low weight are 0. */
function computeGlobalSignal(input: number[][], weights: Weights): number[] {
  const signal = input.map((row, frame) =>
    weights[frame] > 0.01 ? row.reduce((sum, value) => sum + value, 0) / row.length : 0,
  );
  const length = Math.hypot(...signal);
  return signal.map((value) => value / length);
}

/**
 * Removes the global signal, which is the mean of all series. Frames with a low weight become 0.
 * @public
 */
export function regressGlobalSignal(input: number[][], weights: Weights | null = null): number[][] {
  const counts = weightsFor(input, weights, "global Signal Regression");
  const signal = computeGlobalSignal(input, counts);
  const shares = input[0].map((_, column) =>
    input.reduce(
      (sum, row, frame) => (counts[frame] > 0.01 ? sum + row[column] * signal[frame] : sum),
      0,
    ),
  );
  return input.map((row, frame) =>
    row.map((value, column) => (counts[frame] > 0.01 ? value - shares[column] * signal[frame] : 0)),
  );
}

/**
 * Correlates each series with each other, with `toz` as z values. A constant series correlates with
 * nothing, not even with itself. `weights` are divided by their sum in place.
 */
export function computeCorrelationMatrix(
  input: number[][],
  toz = false,
  weights: Weights | null = null,
): number[][] {
  if (!Array.isArray(input?.[0]) || input.length < 3)
    throw new Error(
      "Bad matrix sizes for computeCorrelationMatrix. Mush be a 2D Matrix with at least three rows",
    );
  const counts = weightsFor(input, weights, "computeCorrelationMatrix");
  const total = counts.reduce((sum, weight) => sum + weight, 0);
  if (!(total >= 0.00001)) throw new Error("bad weights, must have a positive sum!");
  counts.forEach((weight, frame) => (counts[frame] = weight / total));

  /** The series, each with mean 0 and standard deviation 1. */
  const standardised = input[0].map((_, column) => {
    const values = Float64Array.from(input, (row) => row[column]);
    const mean = values.reduce((sum, value, frame) => sum + counts[frame] * value, 0);
    const variance = values.reduce(
      (sum, value, frame) => sum + counts[frame] * (value - mean) ** 2,
      0,
    );
    // Rounding errors of a constant series don't count as changes.
    const isConstant = !(variance > 1e-24 * mean ** 2);
    return values.map((value) => (isConstant ? 0 : (value - mean) / Math.sqrt(variance)));
  });
  const result = util.zero(standardised.length, standardised.length);
  standardised.forEach((first, a) => {
    for (let b = a; b < standardised.length; b++) {
      const second = standardised[b];
      let r = 0;
      for (let frame = 0; frame < first.length; frame++)
        r += counts[frame] * first[frame] * second[frame];
      result[a][b] = result[b][a] = toz ? rhoToZConversion(r) : r;
    }
  });
  return result;
}
