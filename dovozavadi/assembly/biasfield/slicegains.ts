/** Finds slices that are brighter or darker than the others. */
import { FLOAT32 } from "../base/elements";
import { ImageBlock } from "../base/image";
import { allocate, allocateZeroed, release } from "../base/memory";
import { IntensityRange } from "../base/range";
import { filterVolume, gaussianKernel } from "../base/smooth";

/** Width of a histogram bin on the logarithmic scale: one percent of brightness. */
export const BIN: f64 = 0.01;
/** `MARGIN` is how many bins a slice can be moved in all, `SEARCH` how many in one round. */
export const MARGIN = 200;
const SEARCH = 40;
/** Voxels darker than exp(-6) times the brightest are ignored. */
const DEPTH: f64 = 6;
/** The common histogram is blurred less from round to round: standard deviations in bins. */
const BLURS: StaticArray<f64> = [30, 20, 10, 10, 6, 6, 4, 4, 3, 3];
/**
 * How strongly the gains of neighbouring slices are tied together, relative to the weight of an
 * average slice.
 */
const TIES: f64 = 2;

/**
 * A slice is compared with those nearby: within this share of the axis, and at least so many
 * slices.
 */
const AROUND: f64 = 0.05;
const LEAST_AROUND: f64 = 2;

/** Smaller differences between neighbouring slices may come from what they show. */
const SLIGHT: f64 = 0.02;

/** How far below the brightest voxel the others still count, as a logarithm. */
export function depthBelow(threshold: f64): f64 {
  return threshold > 0 ? min(-Math.log(threshold), DEPTH) : DEPTH;
}

/**
 * Measures the brightness of every slice across an axis. On a logarithmic scale a brighter slice
 * has the same histogram, shifted to the right. All histograms are shifted until they fit their sum
 * best. So slices are compared even if they hold different shares of each tissue.
 */
export class SliceGains {
  /** The logarithm of each slice's brightness; 0 on average. */
  private readonly gains: StaticArray<f64>;
  readonly trend: StaticArray<f64>;
  /** The sum of each slice's brightness: bright slices tell more. */
  private readonly weights: StaticArray<f64>;
  private ties: f64 = 0;
  private readonly bins: i32;
  private readonly histograms: usize;

  constructor(
    private readonly image: ImageBlock,
    readonly axis: i32,
    threshold: f64,
  ) {
    const brightest = new IntensityRange(image).high;
    const slices = image.dimension(axis);
    const depth = depthBelow(threshold);
    this.gains = new StaticArray<f64>(slices);
    this.trend = new StaticArray<f64>(slices);
    this.weights = new StaticArray<f64>(slices);
    this.bins = <i32>Math.ceil(max(depth, 0) / BIN) + 2;
    this.histograms = allocateZeroed(8 * slices * this.bins);
    if (brightest > 0) {
      this.fill(brightest, brightest * Math.exp(-depth));
      for (let n = 0; n < slices; n++) this.ties += (TIES / slices) * this.weights[n];
      for (let round = 0; round < BLURS.length; round++) this.fit(BLURS[round]);
    }
    release(this.histograms);
  }

  /** Multiplies every voxel by its slice's gain, or divides it if `sign` is -1. */
  scale(image: ImageBlock, sign: f64): void {
    const factors = new StaticArray<f32>(this.gains.length);
    for (let n = 0; n < factors.length; n++) factors[n] = <f32>Math.exp(sign * this.gains[n]);
    const step = this.axis === 0 ? 1 : 0;
    const rows = image.ny * image.nz * image.volumes;
    for (let row = 0; row < rows; row++) {
      let slice = this.sliceOf(row);
      const line = image.at(row * image.nx);
      for (let i = 0; i < image.nx; i++, slice += step) {
        store<f32>(line + 4 * i, load<f32>(line + 4 * i) * unchecked(factors[slice]));
      }
    }
  }

  /**
   * Splits the gains. Sudden differences between neighbouring slices stay gains. What changes
   * slowly becomes the trend, as it may be anatomy.
   */
  split(): void {
    const slices = this.gains.length;
    const width = max(AROUND * slices, LEAST_AROUND);
    for (let slice = 0; slice < slices; slice++) {
      // Fits a line through the slices around this one; their mean would lag behind at the ends.
      let total: f64 = 0;
      let distances: f64 = 0;
      let squares: f64 = 0;
      let sum: f64 = 0;
      let products: f64 = 0;
      for (let other = 0; other < slices; other++) {
        const distance = (other - slice) / width;
        const weight = this.weights[other] * Math.exp(-0.5 * distance * distance);
        total += weight;
        distances += weight * distance;
        squares += weight * distance * distance;
        sum += weight * this.gains[other];
        products += weight * distance * this.gains[other];
      }
      const size = total * squares - distances * distances;
      const height = (squares * sum - distances * products) / size;
      this.trend[slice] = isFinite(height) ? height : this.gains[slice];
    }
    for (let slice = 0; slice < slices; slice++) {
      const own = this.gains[slice] - this.trend[slice];
      this.gains[slice] = Math.abs(own) > SLIGHT ? own - (SLIGHT * SLIGHT) / own : 0;
    }
  }

  /** How much the slices differ: the weighted variance of their gains. */
  get spread(): f64 {
    let sum: f64 = 0;
    let total: f64 = 0;
    for (let slice = 0; slice < this.gains.length; slice++) {
      sum += this.weights[slice] * this.gains[slice] * this.gains[slice];
      total += this.weights[slice];
    }
    return total > 0 ? sum / total : 0;
  }

  /** The slice to which a row of the image belongs, or in which it begins. */
  private sliceOf(row: i32): i32 {
    if (this.axis === 0) return 0;
    return this.axis === 1 ? row % this.image.ny : (row / this.image.ny) % this.image.nz;
  }

  private histogram(slice: i32): usize {
    return this.histograms + 8 * slice * this.bins;
  }

  private fill(brightest: f64, darkest: f64): void {
    const image = this.image;
    const step = this.axis === 0 ? 1 : 0;
    const rows = image.ny * image.nz * image.volumes;
    for (let row = 0; row < rows; row++) {
      let slice = this.sliceOf(row);
      const line = image.at(row * image.nx);
      for (let i = 0; i < image.nx; i++, slice += step) {
        const value = load<f32>(line + 4 * i);
        if (!(value > darkest && value <= brightest)) continue;
        const weight = value / brightest;
        const place = Math.log(value / darkest) / BIN;
        const bin = Math.floor(place);
        const at = this.histogram(slice) + 8 * <i32>bin;
        store<f64>(at, load<f64>(at) + weight * (1 - place + bin));
        store<f64>(at, load<f64>(at, 8) + weight * (place - bin), 8);
        this.weights[slice] += weight;
      }
    }
  }

  /**
   * The logarithm of the sum of all histograms, each shifted by its slice's gain, after blurring.
   */
  private sum(blur: f64): StaticArray<f64> {
    const length = this.bins + 2 * MARGIN;
    const sum = allocateZeroed(4 * length);
    let total: f64 = 0;
    for (let slice = 0; slice < this.gains.length; slice++) {
      const shift = MARGIN - this.gains[slice] / BIN;
      const whole = max(0, min(<i32>Math.floor(shift), 2 * MARGIN - 1));
      const part = min(max(shift - whole, 0), 1);
      for (let bin = 0; bin < this.bins; bin++) {
        const at = sum + 4 * (whole + bin);
        const share = load<f64>(this.histogram(slice) + 8 * bin);
        store<f32>(at, load<f32>(at) + <f32>((1 - part) * share));
        store<f32>(at, load<f32>(at, 4) + <f32>(part * share), 4);
      }
      total += this.weights[slice];
    }
    const none = gaussianKernel(0, 3);
    filterVolume(FLOAT32, sum, sum, length, 1, 1, gaussianKernel(blur, 3), none, none);
    const result = new StaticArray<f64>(length);
    for (let i = 0; i < length; i++) result[i] = Math.log(load<f32>(sum + 4 * i) / total + 1e-5);
    release(sum);
    return result;
  }

  private fit(blur: f64): void {
    const sum = this.sum(blur);
    const slices = this.gains.length;
    let mean: f64 = 0;
    let total: f64 = 0;
    for (let slice = 0; slice < slices; slice++) {
      this.gains[slice] = this.bestGain(slice, sum);
      mean += this.weights[slice] * this.gains[slice];
      total += this.weights[slice];
    }
    for (let slice = 0; slice < slices; slice++) this.gains[slice] -= mean / total;
  }

  private bestGain(slice: i32, sum: StaticArray<f64>): f64 {
    const before = this.gains[max(slice - 1, 0)];
    const after = this.gains[min(slice + 1, this.gains.length - 1)];
    const middle = <i32>Math.round(this.gains[slice] / BIN);
    const first = max(middle - SEARCH, -MARGIN);
    const last = min(middle + SEARCH, MARGIN);
    let best = middle;
    let bestFit: f64 = -Infinity;
    for (let shift = first; shift <= last; shift++) {
      const fit = this.fitOf(slice, shift, sum, (before + after) / 2);
      if (fit <= bestFit) continue;
      best = shift;
      bestFit = fit;
    }
    if (best === first || best === last) return best * BIN;
    // The result is the top of the parabola through the three best shifts.
    const left = this.fitOf(slice, best - 1, sum, (before + after) / 2);
    const right = this.fitOf(slice, best + 1, sum, (before + after) / 2);
    const bend = left - 2 * bestFit + right;
    return (best + (bend < 0 ? (left - right) / (2 * bend) : 0)) * BIN;
  }

  private fitOf(slice: i32, shift: i32, sum: StaticArray<f64>, neighbours: f64): f64 {
    const histogram = this.histogram(slice);
    const apart = shift * BIN - neighbours;
    let fit = -this.ties * apart * apart;
    for (let bin = 0; bin < this.bins; bin++) {
      fit += load<f64>(histogram + 8 * bin) * unchecked(sum[MARGIN - shift + bin]);
    }
    return fit;
  }
}
