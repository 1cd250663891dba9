import { addMultiple, invert, multiply } from "../base/algebra";
import { FLOAT32 } from "../base/elements";
import { ImageBlock } from "../base/image";
import { allocate, allocateZeroed, release } from "../base/memory";
import { TERMS, storeTerms } from "../base/polynomial";
import { IntensityRange } from "../base/range";
import { filterVolume, gaussianKernel } from "../base/smooth";
import { BIN, MARGIN, SliceGains, depthBelow } from "./slicegains";

/** The brightness is sampled at no more places than this. */
const PLACES: i32 = 180000;

/**
 * The histogram is blurred by `WIDEST` bins in the first round and by less in each further one,
 * down to `FINEST`.
 */
const WIDEST: f64 = 15;
const FINEST: f64 = 3;
const NARROWING: f64 = 0.9;
const ROUNDS: i32 = 30;

/**
 * Around a place the intensities may differ by about this share. More of it means that the place
 * shows several tissues, and lowers its weight.
 */
const EDGE: f64 = 0.05;

/**
 * A small weight that draws all terms towards 0. Terms that the places don't determine, such as
 * those of z in a flat image, stay there.
 */
const DAMPING: f64 = 1e-6;

/**
 * Finds brightness that changes slowly over the whole image, as a scanner's coils cause it. On a
 * logarithmic scale each tissue has a peak in the histogram, and uneven brightness widens it. So
 * each place is drawn towards the nearest peak, as far as a smooth field allows, until the peaks
 * are narrow.
 */
export class SmoothField {
  /** Factors of the polynomial whose exponential is the field. */
  private readonly factors: usize = allocateZeroed(8 * TERMS);
  /** The range of the field's logarithm at the places. Elsewhere it is clamped to this range. */
  private low: f64 = 0;
  private high: f64 = 0;
  private count: i32 = 0;
  /**
   * Doubles for each place: the terms of the polynomial, the brightness as a logarithm in bins, its
   * weight, and the trend of the slices there.
   */
  private readonly terms: usize;
  private readonly logs: usize;
  private readonly weights: usize;
  private readonly trends: usize;
  private readonly bins: i32;

  /**
   * `image` holds floats. Places below `threshold` times the highest value are ignored. The search
   * begins with the trends of the slices.
   */
  constructor(
    private readonly image: ImageBlock,
    threshold: f64,
    private readonly slices: SliceGains[],
  ) {
    const brightest = new IntensityRange(image).high;
    const depth = depthBelow(threshold);
    this.bins = <i32>Math.ceil(max(depth, 0) / BIN) + 2 * MARGIN + 2;
    const line: usize = 8 * min(PLACES, image.volume);
    this.terms = allocate((TERMS + 3) * line);
    this.logs = this.terms + TERMS * line;
    this.weights = this.logs + line;
    this.trends = this.weights + line;
    if (brightest > 0) {
      this.collectPlaces(brightest * Math.exp(-depth));
      this.fit();
    }
    release(this.terms);
  }

  private collectPlaces(darkest: f64): void {
    const image = this.image;
    const steps: StaticArray<i32> = [1, 1, 1];
    const counts: StaticArray<i32> = [image.nx, image.ny, image.nz];
    while (<f64>counts[0] * counts[1] * counts[2] > PLACES) {
      const longest = counts[0] >= max(counts[1], counts[2]) ? 0 : counts[1] >= counts[2] ? 1 : 2;
      steps[longest]++;
      counts[longest] = (image.dimension(longest) + steps[longest] - 1) / steps[longest];
    }
    for (let k = steps[2] >> 1; k < image.nz; k += steps[2]) {
      for (let j = steps[1] >> 1; j < image.ny; j += steps[1]) {
        for (let i = steps[0] >> 1; i < image.nx; i += steps[0]) this.add(i, j, k, darkest);
      }
    }
  }

  /** Adds a place with the mean brightness around a voxel. The volumes take turns. */
  private add(i: i32, j: i32, k: i32, darkest: f64): void {
    const image = this.image;
    const data = image.volumeData((i + j + k) % image.volumes);
    const reachX = reachOf(i, image.nx);
    const reachY = reachOf(j, image.ny);
    const reachZ = reachOf(k, image.nz);
    let sum: f64 = 0;
    let squares: f64 = 0;
    let count: f64 = 0;
    for (let z = k - reachZ; z <= k + reachZ; z++) {
      for (let y = j - reachY; y <= j + reachY; y++) {
        const row = image.nx * (y + image.ny * z);
        for (let x = i - reachX; x <= i + reachX; x++) {
          const value = <f64>load<f32>(data + 4 * (row + x));
          sum += value;
          squares += value * value;
          count++;
        }
      }
    }
    const mean = sum / count;
    if (!(mean > darkest && mean < Infinity)) return;
    const unevenness = (squares / count / (mean * mean) - 1) / (EDGE * EDGE);
    const at = 8 * this.count++;
    store<f64>(this.logs + at, Math.log(mean / darkest) / BIN + MARGIN);
    store<f64>(this.weights + at, 1 / (1 + unevenness * unevenness));
    let trend: f64 = 0;
    for (let n = 0; n < this.slices.length; n++) {
      const axis = this.slices[n].axis;
      trend += this.slices[n].trend[axis === 0 ? i : axis === 1 ? j : k];
    }
    store<f64>(this.trends + at, trend);
    storeTerms(
      coordinate(i, image.nx),
      coordinate(j, image.ny),
      coordinate(k, image.nz),
      this.terms + at * TERMS,
    );
  }

  /** The field's logarithm at a place. */
  private valueAt(terms: usize): f64 {
    let sum: f64 = 0;
    for (let n: usize = 0; n < 8 * TERMS; n += 8) {
      sum += load<f64>(terms + n) * load<f64>(this.factors + n);
    }
    return sum;
  }

  private fit(): void {
    const products = allocateZeroed(8 * TERMS * (2 * TERMS + 2));
    const inverse = products + 8 * TERMS * TERMS;
    const sums = inverse + 8 * TERMS * TERMS;
    const moves = sums + 8 * TERMS;
    for (let n = 0; n < this.count; n++) {
      const terms = this.terms + 8 * TERMS * n;
      const weight = load<f64>(this.weights + 8 * n);
      for (let row: usize = 0; row < 8 * TERMS; row += 8) {
        addMultiple(terms, weight * load<f64>(terms + row), products + row * TERMS, TERMS);
      }
    }
    const damping = DAMPING * load<f64>(products);
    for (let n = 0; n < TERMS; n++) {
      const own = products + 8 * n * (TERMS + 1);
      store<f64>(own, load<f64>(own) + damping);
    }
    if (this.count > 0 && invert(products, inverse, TERMS)) {
      for (let n = 0; n < this.count; n++) {
        const trend = load<f64>(this.weights + 8 * n) * load<f64>(this.trends + 8 * n);
        addMultiple(this.terms + 8 * TERMS * n, trend, sums, TERMS);
      }
      multiply(inverse, sums, this.factors, TERMS, TERMS, 1);
      for (let round = 0; round < ROUNDS; round++) {
        this.sumPulls(max(WIDEST * Math.pow(NARROWING, round), FINEST), sums);
        multiply(inverse, sums, moves, TERMS, TERMS, 1);
        addMultiple(moves, 1, this.factors, TERMS);
      }
      this.centre();
    }
    release(products);
  }

  /** Sums up, for each term, how far the places are drawn by the peaks. */
  private sumPulls(blur: f64, sums: usize): void {
    const histogram = allocateZeroed(4 * this.bins);
    const places = allocate(8 * this.count);
    for (let n = 0; n < this.count; n++) {
      const moved = load<f64>(this.logs + 8 * n) - this.valueAt(this.terms + 8 * TERMS * n) / BIN;
      const place = min(max(moved, 1), this.bins - 3);
      store<f64>(places + 8 * n, place);
      const at = histogram + 4 * <i32>place;
      const weight = load<f64>(this.weights + 8 * n);
      const share = weight * (place - Math.floor(place));
      store<f32>(at, load<f32>(at) + <f32>(weight - share));
      store<f32>(at, load<f32>(at, 4) + <f32>share, 4);
    }
    const none = gaussianKernel(0, 3);
    const kernel = gaussianKernel(blur, 4);
    filterVolume(FLOAT32, histogram, histogram, this.bins, 1, 1, kernel, none, none);
    memory.fill(sums, 0, 8 * TERMS);
    for (let n = 0; n < this.count; n++) {
      // A peak as narrow as the blur draws a place all the way to its top.
      const at = histogram + 4 * <i32>Math.round(load<f64>(places + 8 * n));
      const slope = (load<f32>(at, 4) - load<f32>(at - 4)) / (2 * load<f32>(at) + f32.MIN_VALUE);
      const pull = -blur * blur * BIN * slope * load<f64>(this.weights + 8 * n);
      addMultiple(this.terms + 8 * TERMS * n, pull, sums, TERMS);
    }
    release(places);
    release(histogram);
  }

  /** Shifts the field's logarithm to 0 on average. */
  private centre(): void {
    let sum: f64 = 0;
    let total: f64 = 0;
    this.low = Infinity;
    this.high = -Infinity;
    for (let n = 0; n < this.count; n++) {
      const value = this.valueAt(this.terms + 8 * TERMS * n);
      const weight = load<f64>(this.weights + 8 * n);
      sum += weight * value;
      total += weight;
      this.low = min(this.low, value);
      this.high = max(this.high, value);
    }
    const mean = sum / total;
    store<f64>(this.factors, load<f64>(this.factors) - mean);
    this.low -= mean;
    this.high -= mean;
  }

  /** Multiplies all volumes by the field, or divides them if `sign` is -1. */
  scale(image: ImageBlock, sign: f64): void {
    const terms = allocate(8 * TERMS);
    const gains = allocate(4 * image.nx);
    for (let row = 0; row < image.ny * image.nz; row++) {
      // Along a row only the powers of x change.
      storeTerms(
        1,
        coordinate(row % image.ny, image.ny),
        coordinate(row / image.ny, image.nz),
        terms,
      );
      const a = this.part(terms, 0, 10);
      const b = this.part(terms, 10, 16);
      const c = this.part(terms, 16, 19);
      const d = this.part(terms, 19, 20);
      for (let i = 0; i < image.nx; i++) {
        const x = coordinate(i, image.nx);
        const value = min(max(a + x * (b + x * (c + x * d)), this.low), this.high);
        store<f32>(gains + 4 * i, Mathf.exp(<f32>(sign * value)));
      }
      for (let volume = 0; volume < image.volumes; volume++) {
        const line = image.volumeData(volume) + 4 * image.nx * row;
        for (let at: usize = 0; at < 4 * <usize>image.nx; at += 4) {
          store<f32>(line + at, load<f32>(line + at) * load<f32>(gains + at));
        }
      }
    }
    release(gains);
    release(terms);
  }

  private part(terms: usize, first: i32, end: i32): f64 {
    let sum: f64 = 0;
    for (let n = first; n < end; n++) {
      sum += load<f64>(terms + 8 * n) * load<f64>(this.factors + 8 * n);
    }
    return sum;
  }
}

/**
 * How far the mean around a voxel reaches on an axis: one voxel to both sides. At an edge it is
 * none, so that means stay centred.
 */
function reachOf(index: i32, size: i32): i32 {
  return index > 0 && index < size - 1 ? 1 : 0;
}

/** Coordinate of a voxel in the polynomial: -1 to 1 along each axis. */
function coordinate(index: i32, size: i32): f64 {
  return size > 1 ? (2 * <f64>index) / (size - 1) - 1 : 0;
}
