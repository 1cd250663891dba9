/**
 * Filters and compares series over time. In a matrix each row is a frame and each column a series.
 * In an image each voxel is a series.
 */
import { addMultiple, allocateMatrix, dot, multiply, pseudoInverse } from "../base/algebra";
import { FLOAT32, elementBytes, readDoubles, writeDoubles } from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { MatrixBlock, createMatrix, matrixFrom } from "../base/matrix";
import { allocate, allocateZeroed } from "../base/memory";
import { Parameters } from "../base/parameters";

/** How many series are filtered at once, so that they stay in the cache. */
const GROUP: i32 = 1024;

/** Frames of a lower weight are left out. */
const LEAST_WEIGHT: f64 = 0.01;

/** The weights of the frames as doubles. They are all 1 when there is no block. */
function readWeights(block: usize, frames: i32): usize {
  if (block !== 0) {
    const matrix = new MatrixBlock(block);
    if (<i32>matrix.length !== frames) throw new Error("There must be one weight for each frame.");
    const weights = matrix.doubles();
    for (let t = 0; t < frames; t++) {
      if (!isFinite(load<f64>(weights + 8 * t))) throw new Error("A weight is not a number.");
    }
    return weights;
  }
  const weights = allocate(8 * frames);
  for (let t = 0; t < frames; t++) store<f64>(weights + 8 * t, 1);
  return weights;
}

/**
 * A recursive filter of second order. Each value follows from the last three inputs and the last
 * two results. Before the first frame each series is taken to be constant at its first value. If it
 * were taken to be 0, all series far from 0 would begin with the same swing, and so resemble each
 * other.
 */
class Butterworth {
  /** The factor by which the filter changes a constant series. */
  private readonly gain: f64;
  private readonly now: f64;
  private readonly before: f64;
  private readonly last: f64;
  private readonly earlier: f64;

  /** `cutoff` in hertz, `repetition` in seconds. */
  constructor(isHigh: bool, cutoff: f64, repetition: f64) {
    const ratio = cutoff * repetition;
    // A high-pass filter with a cutoff of 0 lets everything pass.
    const isAbove = isHigh ? ratio >= 0 : ratio > 0;
    if (!(isAbove && ratio < 0.5)) {
      throw new Error("The cutoff must lie between 0 and half the sampling frequency.");
    }
    const tangent = Math.tan(Math.PI * ratio);
    const c = isHigh ? tangent : 1 / tangent;
    const sign = isHigh ? 1 : -1;
    this.now = 1 / (1 + Math.SQRT2 * c + c * c);
    this.before = -2 * sign * this.now;
    this.last = 2 * sign * (c * c - 1) * this.now;
    this.earlier = (1 - Math.SQRT2 * c + c * c) * this.now;
    this.gain = isHigh && ratio > 0 ? 0 : 1;
  }

  /** Filters `count` series: frame after frame, each with one element of every series. */
  apply(type: u32, from: usize, to: usize, count: i32, frames: i32): void {
    const bytes = elementBytes(type);
    const lines = allocate(5 * 8 * GROUP);
    for (let start = 0; start < count; start += GROUP) {
      const length = min(GROUP, count - start);
      let x = lines;
      let x1 = x + 8 * GROUP;
      let x2 = x1 + 8 * GROUP;
      let y1 = x2 + 8 * GROUP;
      let y2 = y1 + 8 * GROUP;
      for (let t = 0; t < frames; t++) {
        const place = <usize>t * count + start;
        readDoubles(type, from + place * bytes, x, length);
        if (t === 0) this.standStill(x, x1, x2, y1, y2, length);
        this.step(x, x1, x2, y1, y2, length);
        writeDoubles(FLOAT32, y2, to + place * 4, length);
        const oldest = x2;
        x2 = x1;
        x1 = x;
        x = oldest;
        const newest = y2;
        y2 = y1;
        y1 = newest;
      }
    }
  }

  /** Fills the lines for the time before the first frame, `x`. */
  private standStill(x: usize, x1: usize, x2: usize, y1: usize, y2: usize, count: i32): void {
    for (let i: usize = 0, end: usize = count << 3; i < end; i += 8) {
      const first = load<f64>(x + i);
      store<f64>(x1 + i, first);
      store<f64>(x2 + i, first);
      store<f64>(y1 + i, this.gain * first);
      store<f64>(y2 + i, this.gain * first);
    }
  }

  /** Filters one frame. The new results overwrite the oldest ones. */
  private step(x: usize, x1: usize, x2: usize, y1: usize, y2: usize, count: i32): void {
    const now = f64x2.splat(this.now);
    const before = f64x2.splat(this.before);
    const last = f64x2.splat(this.last);
    const earlier = f64x2.splat(this.earlier);
    for (let i: usize = 0, end: usize = count << 3; i < end; i += 16) {
      const outer = f64x2.mul(now, f64x2.add(v128.load(x + i), v128.load(x2 + i)));
      const inputs = f64x2.add(outer, f64x2.mul(before, v128.load(x1 + i)));
      const older = f64x2.mul(earlier, v128.load(y2 + i));
      const results = f64x2.add(f64x2.mul(last, v128.load(y1 + i)), older);
      v128.store(y2 + i, f64x2.sub(inputs, results));
    }
  }
}

function readFilter(parameters: usize): Butterworth {
  const options = new Parameters(parameters);
  const type = options.string("type", "low");
  if (type !== "low" && type !== "high") throw new Error("A filter is of type low or high.");
  const repetition = options.number("samplerate", options.number("sampleRate", 1.5));
  return new Butterworth(type === "high", options.number("cutoff", 0.15), repetition);
}

/**
 * Filters a series matrix from the first frame to the last.
 * `type` "low" or "high": which frequencies pass; `cutoff` 0.15: in hertz; `samplerate` 1.5: the
 * repetition time in seconds.
 */
export function butterworthFilterWASM(series: usize, parameters: usize, _debug: i32): usize {
  const filter = readFilter(parameters);
  const input = new MatrixBlock(series);
  const output = createMatrix(input.rows, input.columns);
  filter.apply(input.type, input.data, output.data, input.columns, input.rows);
  return output.address;
}

/**
 * Filters every voxel of an image over time, with the parameters of `butterworthFilterWASM`. Gives
 * floats.
 */
export function butterworthFilterImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const filter = readFilter(parameters);
  const input = new ImageBlock(image);
  const output = createLike(input, FLOAT32);
  for (let n = 0; n < input.volumes; n += input.frames) {
    const from = input.volumeData(n);
    filter.apply(input.type, from, output.volumeData(n), input.volume, input.frames);
  }
  return output.address;
}

/**
 * Removes from each series what a matrix of regressors explains. The fit weights each frame by the
 * square of its weight. Frames of weight 0 become 0.
 */
export function weightedRegressOutWASM(
  series: usize,
  regressors: usize,
  weights: usize,
  _debug: i32,
): usize {
  const input = new MatrixBlock(series);
  const model = new MatrixBlock(regressors);
  const frames = input.rows;
  const count = input.columns;
  if (model.rows !== frames) throw new Error("There must be one row of regressors for each frame.");
  const weight = readWeights(weights, frames);
  const values = input.doubles();
  const factors = model.doubles();
  scaleRows(values, weight, frames, count);
  scaleRows(factors, weight, frames, model.columns);

  const inverse = allocateMatrix(model.columns, frames);
  const coefficients = allocateMatrix(model.columns, count);
  const fit = allocateMatrix(frames, count);
  pseudoInverse(factors, inverse, frames, model.columns);
  multiply(inverse, values, coefficients, model.columns, frames, count);
  multiply(factors, coefficients, fit, frames, model.columns, count);
  addMultiple(fit, -1, values, frames * count);
  for (let t = 0; t < frames; t++) {
    const w = load<f64>(weight + 8 * t);
    store<f64>(weight + 8 * t, Math.abs(w) > 0.001 ? 1 / w : 1);
  }
  scaleRows(values, weight, frames, count);
  return matrixFrom(values, frames, count).address;
}

/**
 * Multiplies each row by its factor. A factor of 0 clears the row, even where values are missing.
 */
function scaleRows(matrix: usize, factors: usize, rows: i32, columns: i32): void {
  for (let n = 0; n < rows * columns; n++) {
    const at = matrix + 8 * n;
    const factor = load<f64>(factors + 8 * (n / columns));
    store<f64>(at, factor === 0 ? 0 : load<f64>(at) * factor);
  }
}

/**
 * Removes the global signal, which is the mean of all series in each frame. Frames with a weight of
 * 0.01 or less become 0.
 */
export function weightedRegressGlobalSignalWASM(series: usize, weights: usize, _debug: i32): usize {
  const input = new MatrixBlock(series);
  const frames = input.rows;
  const count = input.columns;
  const weight = readWeights(weights, frames);
  const values = input.doubles();
  const signal = allocateZeroed(8 * frames);
  for (let t = 0; t < frames; t++) {
    const row = values + 8 * t * count;
    if (load<f64>(weight + 8 * t) <= LEAST_WEIGHT) memory.fill(row, 0, 8 * count);
    let sum: f64 = 0;
    for (let n = 0; n < count; n++) sum += load<f64>(row + 8 * n);
    store<f64>(signal + 8 * t, sum / count);
  }

  const square = dot(signal, signal, frames);
  if (!isFinite(square)) throw new Error("The global signal needs all values of every frame.");
  const shares = allocateZeroed(8 * count);
  for (let t = 0; t < frames && square > 0; t++) {
    addMultiple(values + 8 * t * count, load<f64>(signal + 8 * t) / square, shares, count);
  }
  for (let t = 0; t < frames; t++) {
    addMultiple(shares, -load<f64>(signal + 8 * t), values + 8 * t * count, count);
  }
  return matrixFrom(values, frames, count).address;
}

/** Fisher's transform. Correlations closer to 1 than 0.9999999 get the value for 0.99999. */
function zFromCorrelation(r: f64): f64 {
  if (Math.abs(r) >= 0.9999999) return r < 0 ? -6.103 : 6.103;
  return 0.5 * Math.log((1 + r) / (1 - r));
}

/**
 * Correlates each series of a matrix with each other, with weighted frames. A constant series
 * correlates with nothing.
 * `zscore` false: whether to turn correlations into z values.
 */
export function computeCorrelationMatrixWASM(
  series: usize,
  weights: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const toZ = new Parameters(parameters).boolean("zscore", false);
  const input = new MatrixBlock(series);
  const frames = input.rows;
  const count = input.columns;
  if (frames < 3) throw new Error("Series of less than three frames can't be correlated.");
  const weight = readWeights(weights, frames);
  let total: f64 = 0;
  for (let t = 0; t < frames; t++) total += load<f64>(weight + 8 * t);
  if (!(total >= 0.00001)) throw new Error("The weights need a positive sum.");

  const values = input.doubles();
  for (let t = 0; t < frames; t++) {
    // Values may be missing in frames of weight 0.
    if (load<f64>(weight + 8 * t) === 0) memory.fill(values + 8 * t * count, 0, 8 * count);
  }

  // Each series becomes a line with mean 0 and length 1. Each value is multiplied by the square
  // root of its weight.
  const lines = allocateMatrix(count, frames);
  for (let n = 0; n < count; n++) {
    const line = lines + 8 * n * frames;
    const first = values + 8 * n;
    let mean: f64 = 0;
    for (let t = 0; t < frames; t++) {
      mean += load<f64>(weight + 8 * t) * load<f64>(first + 8 * t * count);
    }
    mean /= total;
    let square: f64 = 0;
    for (let t = 0; t < frames; t++) {
      const w = load<f64>(weight + 8 * t);
      const distance = load<f64>(first + 8 * t * count) - mean;
      square += w * distance * distance;
      store<f64>(line + 8 * t, distance * Math.sqrt(max(0, w)));
    }
    const isConstant = !(square > 1e-24 * mean * mean * total);
    const factor = isConstant ? 0 : 1 / Math.sqrt(square);
    for (let t = 0; t < frames; t++) store<f64>(line + 8 * t, load<f64>(line + 8 * t) * factor);
  }

  const result = allocateMatrix(count, count);
  for (let a = 0; a < count; a++) {
    for (let b = a; b < count; b++) {
      const r = dot(lines + 8 * a * frames, lines + 8 * b * frames, frames);
      const value = toZ ? zFromCorrelation(r) : r;
      store<f64>(result + 8 * (a * count + b), value);
      store<f64>(result + 8 * (b * count + a), value);
    }
  }
  return matrixFrom(result, count, count).address;
}
