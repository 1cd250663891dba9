/** Tests two parts of registration separately: the joint histogram and the search. */
import { largestOf, readElement } from "../base/elements";
import { onFailure } from "../base/failure";
import { ImageBlock } from "../base/image";
import { matrixFrom } from "../base/matrix";
import { allocate, allocateZeroed } from "../base/memory";
import { Parameters } from "../base/parameters";
import { IntensityRange } from "../base/range";
import {
  CONJUGATE_GRADIENT,
  GRADIENT_DESCENT,
  HILL_CLIMB,
  Objective,
  minimise,
} from "../registration/optimiser";

/**
 * The bins of one image. They are at least `width` wide, and wide enough for `count` bins to hold
 * all values.
 */
class Bins {
  private readonly low: f64;
  private readonly width: f64;

  constructor(
    image: ImageBlock,
    readonly count: i32,
    width: f64,
  ) {
    if (!(count > 0 && count <= 4096)) throw new Error("A histogram has 1 to 4096 bins.");
    const range = new IntensityRange(image);
    const span = range.high - range.low;
    this.low = range.low;
    this.width = largestOf(image.type) < Infinity ? max(width, (span + 1) / count) : span / count;
  }

  at(value: f64): i32 {
    return this.width > 0 ? min(<i32>((value - this.low) / this.width), this.count - 1) : 0;
  }
}

/** The entropy of a distribution, in nats. */
function entropy(shares: usize, count: i32): f64 {
  let sum: f64 = 0;
  for (let n = 0; n < count; n++) {
    const share = load<f64>(shares + 8 * n);
    if (share > 0) sum -= share * Math.log(share);
  }
  return sum;
}

/**
 * Gives the joint histogram of two images of the same size, with a row for each bin of the first
 * image. Without `returnHistogram` it gives eight measures instead: SSD, CC, NMI, MI, both
 * entropies, their joint entropy, and the sum of the weights. A voxel counts by the product of the
 * first `weightCount` weights.
 */
export function test_compute_histo_metric(
  image1: usize,
  image2: usize,
  weight1: usize,
  weight2: usize,
  weightCount: i32,
  parameters: usize,
  returnHistogram: i32,
  _debug: i32,
): usize {
  const images = [new ImageBlock(image1), new ImageBlock(image2)];
  if (weightCount > 0) images.push(new ImageBlock(weight1));
  if (weightCount > 1) images.push(new ImageBlock(weight2));
  const first = images[0];
  const second = images[1];
  for (let n = 1; n < images.length; n++) {
    const other = images[n];
    if (other.nx !== first.nx || other.ny !== first.ny || other.nz !== first.nz) {
      throw new Error("The images differ in size.");
    }
  }
  const options = new Parameters(parameters);
  const width = options.number("intscale", 1);
  const rows = new Bins(first, options.integer("numbinsx", 64), width);
  const columns = new Bins(second, options.integer("numbinst", 64), width);

  const histogram = allocateZeroed(8 * rows.count * columns.count);
  let count: f64 = 0;
  let sumX: f64 = 0;
  let sumY: f64 = 0;
  let sumXX: f64 = 0;
  let sumYY: f64 = 0;
  let sumXY: f64 = 0;
  for (let voxel: u32 = 0; voxel < first.volume; voxel++) {
    const x = readElement(first.type, first.data, voxel);
    const y = readElement(second.type, second.data, voxel);
    let weight: f64 = 1;
    for (let n = 2; n < images.length; n++) {
      weight *= readElement(images[n].type, images[n].data, voxel);
    }
    if (!(weight > 0) || !isFinite(x + y + weight)) continue;
    const cell = histogram + 8 * (rows.at(x) * columns.count + columns.at(y));
    store<f64>(cell, load<f64>(cell) + weight);
    count += weight;
    sumX += weight * x;
    sumY += weight * y;
    sumXX += weight * x * x;
    sumYY += weight * y * y;
    sumXY += weight * x * y;
  }
  if (returnHistogram !== 0) return matrixFrom(histogram, rows.count, columns.count).address;
  if (count === 0) throw new Error("No voxel counts.");

  const shareX = allocateZeroed(8 * rows.count);
  const shareY = allocateZeroed(8 * columns.count);
  for (let n = 0; n < rows.count * columns.count; n++) {
    const cell = histogram + 8 * n;
    const row = shareX + 8 * (n / columns.count);
    const column = shareY + 8 * (n % columns.count);
    const share = load<f64>(cell) / count;
    store<f64>(cell, share);
    store<f64>(row, load<f64>(row) + share);
    store<f64>(column, load<f64>(column) + share);
  }
  const entropyX = entropy(shareX, rows.count);
  const entropyY = entropy(shareY, columns.count);
  const joint = entropy(histogram, rows.count * columns.count);
  const spreadX = sumXX - (sumX * sumX) / count;
  const spreadY = sumYY - (sumY * sumY) / count;
  const together = sumXY - (sumX * sumY) / count;

  const values = allocate(64);
  store<f64>(values, (sumXX + sumYY - 2 * sumXY) / count);
  store<f64>(values, spreadX > 0 && spreadY > 0 ? together / Math.sqrt(spreadX * spreadY) : 0, 8);
  store<f64>(values, joint > 0 ? (entropyX + entropyY) / joint : 0, 16);
  store<f64>(values, entropyX + entropyY - joint, 24);
  store<f64>(values, entropyX, 32);
  store<f64>(values, entropyY, 40);
  store<f64>(values, joint, 48);
  store<f64>(values, count, 56);
  return matrixFrom(values, 1, 8).address;
}

/** A quadratic function with slanted axes. It is lowest where unknown n is n + 2. */
class Bowl extends Objective {
  evaluate(point: usize, slopes: usize): f64 {
    let sum: f64 = 0;
    let squares: f64 = 0;
    for (let n = 0; n < this.unknowns; n++) {
      const rest = load<f64>(point + 8 * n) - (n + 2);
      sum += rest;
      squares += (n + 1) * rest * rest;
    }
    for (let n = 0; n < this.unknowns && slopes !== 0; n++) {
      const rest = load<f64>(point + 8 * n) - (n + 2);
      store<f64>(slopes + 8 * n, 2 * (n + 1) * rest + sum);
    }
    return squares + 0.5 * sum * sum;
  }
}

/** Searches for the lowest place of a quadratic function with each method. Gives how many fail. */
export function test_optimizer(unknowns: i32): i32 {
  onFailure(-1);
  if (unknowns < 1 || unknowns > 100) throw new Error("Choose 1 to 100 unknowns.");
  const methods: StaticArray<i32> = [HILL_CLIMB, GRADIENT_DESCENT, CONJUGATE_GRADIENT];
  const bowl = new Bowl(unknowns);
  const point = allocate(8 * unknowns);
  let failed = 0;
  for (let method = 0; method < methods.length; method++) {
    memory.fill(point, 0, 8 * unknowns);
    minimise(methods[method], bowl, point, 1, 1000, 1e-7);
    let furthest: f64 = 0;
    for (let n = 0; n < unknowns; n++) {
      furthest = max(furthest, Math.abs(load<f64>(point + 8 * n) - (n + 2)));
    }
    if (!(furthest < 1e-4)) failed++;
  }
  return failed;
}
