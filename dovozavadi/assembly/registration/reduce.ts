/** Makes smaller, smoother copies of images. */
import { FLOAT32, elementBytes, readFloats } from "../base/elements";
import { ImageBlock, createImage } from "../base/image";
import { allocate, release } from "../base/memory";
import { sumRows } from "../base/smooth";
import { Limits } from "./limits";

/** Below this deviation, in voxels, a Gaussian has too few voxels to keep its shape. */
const NARROW: f64 = 0.5;

/** For one axis, the weights of the old voxels in each new one. */
class Axis {
  readonly count: i32;
  readonly taps: i32;
  private readonly firsts: usize;
  private readonly weights: usize;

  /** New voxels lie `factor` old ones apart; `sigma` is in old voxels. */
  constructor(size: i32, factor: f64, sigma: f64) {
    this.count = 1 + <i32>Math.floor((size - 1) / factor + 1e-4);
    this.taps = min(size, 1 + 2 * (sigma < NARROW ? 1 : <i32>Math.ceil(3 * sigma)));
    this.firsts = allocate(4 * this.count);
    this.weights = allocate(4 * this.count * this.taps);
    for (let n = 0; n < this.count; n++) this.weigh(n, n * factor, size, sigma);
  }

  private weigh(n: i32, position: f64, size: i32, sigma: f64): void {
    const middle = <i32>Math.round(position);
    const first = max(0, min(middle - (this.taps >> 1), size - this.taps));
    const weights = this.weightsOf(n);
    store<i32>(this.firsts + 4 * n, first);
    let sum: f64 = 0;
    for (let tap = 0; tap < this.taps; tap++) sum += weight(first + tap - position, sigma);
    for (let tap = 0; tap < this.taps; tap++) {
      store<f32>(weights + 4 * tap, <f32>(weight(first + tap - position, sigma) / sum));
    }
  }

  firstOf(n: i32): i32 {
    return load<i32>(this.firsts + 4 * n);
  }

  weightsOf(n: i32): usize {
    return this.weights + 4 * n * this.taps;
  }
}

/**
 * The weight of an old voxel: a Gaussian, or linear interpolation where that would be too narrow.
 */
function weight(distance: f64, sigma: f64): f64 {
  if (sigma < NARROW) return max(0, 1 - Math.abs(distance));
  return Math.exp((-0.5 * distance * distance) / (sigma * sigma));
}

/**
 * Clamps floats to limits. Infinite values and NaN become empty, as a single one would spread to
 * all its neighbours.
 */
function clean(floats: usize, count: i32, low: f32, high: f32): void {
  const largest = f32x4.splat(f32.MAX_VALUE);
  const lows = f32x4.splat(low);
  const highs = f32x4.splat(high);
  let i = 0;
  for (; i + 4 <= count; i += 4) {
    const four = v128.load(floats + 4 * i);
    const finite = v128.and(four, f32x4.le(f32x4.abs(four), largest));
    v128.store(floats + 4 * i, f32x4.pmin(highs, f32x4.pmax(lows, finite)));
  }
  for (; i < count; i++) {
    const value = load<f32>(floats + 4 * i);
    store<f32>(floats + 4 * i, min(max(isFinite(value) ? value : 0, low), high));
  }
}

/**
 * Makes a volume of floats with larger voxels, by a factor for each axis. It is smoothed with a
 * Gaussian of `sigma` old voxels. The first voxel stays where it is. With `tame`, outliers lose
 * their weight.
 */
export function reduce(
  image: ImageBlock,
  volume: i32,
  factorX: f64,
  factorY: f64,
  factorZ: f64,
  sigmaX: f64,
  sigmaY: f64,
  sigmaZ: f64,
  tame: bool = false,
): ImageBlock {
  const limits = tame ? new Limits(image, volume) : null;
  const low = limits ? limits.low : -f32.MAX_VALUE;
  const high = limits ? limits.high : f32.MAX_VALUE;
  const x = new Axis(image.nx, factorX, sigmaX);
  const y = new Axis(image.ny, factorY, sigmaY);
  const z = new Axis(image.nz, factorZ, sigmaZ);
  const result = createImage(
    FLOAT32,
    x.count,
    y.count,
    z.count,
    1,
    1,
    <f32>(image.sx * factorX),
    <f32>(image.sy * factorY),
    <f32>(image.sz * factorZ),
  );
  const area = image.nx * image.ny;
  const sliceBytes = <usize>area * 4;
  const slices = allocate(sliceBytes * (z.taps + 1));
  const slice = slices + sliceBytes * z.taps;
  const row = allocate(4 * image.nx);
  const rows = allocate(4 * max(y.taps, z.taps));
  let read = 0;
  let to = result.data;
  for (let k = 0; k < z.count; k++) {
    const first = z.firstOf(k);
    read = max(read, first);
    for (; read < first + z.taps; read++) {
      const copy = slices + sliceBytes * (read % z.taps);
      const from = image.volumeData(volume) + <usize>read * area * elementBytes(image.type);
      readFloats(image.type, from, copy, area);
      clean(copy, area, low, high);
    }
    for (let tap = 0; tap < z.taps; tap++) {
      store<usize>(rows + 4 * tap, slices + sliceBytes * ((first + tap) % z.taps));
    }
    sumRows(rows, z.weightsOf(k), z.taps, slice, area);
    for (let j = 0; j < y.count; j++) {
      for (let tap = 0; tap < y.taps; tap++) {
        store<usize>(rows + 4 * tap, slice + 4 * image.nx * (y.firstOf(j) + tap));
      }
      sumRows(rows, y.weightsOf(j), y.taps, row, image.nx);
      reduceRow(row, x, to);
      to += 4 * x.count;
    }
  }
  release(slices);
  return result;
}

function reduceRow(row: usize, axis: Axis, to: usize): void {
  const taps = axis.taps;
  let weights = axis.weightsOf(0);
  for (let i = 0; i < axis.count; i++) {
    const from = row + 4 * axis.firstOf(i);
    let sum: f32 = 0;
    for (let tap = 0; tap < taps; tap++) {
      sum += load<f32>(weights) * load<f32>(from + 4 * tap);
      weights += 4;
    }
    store<f32>(to + 4 * i, sum);
  }
}
