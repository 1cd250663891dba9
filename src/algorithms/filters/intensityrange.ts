/**
 * Finds the range of an image's intensities, with or without outliers, and scales intensities to a
 * range.
 */
import * as util from "../../core/qiv_util.js";
import { takeAtOnce, takeWithPauses, type Steps } from "../../core/steps.js";
import type { VoxelArray } from "../../core/types.js";
import { forEachBlock, piecesOf, rangeOf, rangeSteps } from "../../core/voxelblocks.js";
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { codesOf, type VoxelCodes } from "../slices/voxelcodes.js";

type Values = VoxelArray | number[];

type Range = [low: number, high: number];

const bins = 256;

function asVoxels(values: Values): VoxelArray {
  return Array.isArray(values) ? Float64Array.from(values) : values;
}

/**
 * How many values lie in each of 256 equal parts of the range between the smallest and the largest
 * value.
 */
interface Histogram {
  range: Range;
  counts: Float64Array;
  /** How many bins an intensity difference of 1 covers. */
  scale: number;
}

const scaleOf = ([minimum, maximum]: Range) => (bins - 1) / Math.max(maximum - minimum, 0.001);

/** Makes a histogram by counting every possible value, which takes only one pass. */
function* countCodes({ codes, count, valueOf }: VoxelCodes): Steps<Histogram> {
  const values = new Float64Array(count);
  for (const piece of piecesOf(codes)) {
    for (let i = 0; i < piece.length; i++) values[piece[i]]++;
    yield;
  }
  const range: Range = [Infinity, -Infinity];
  values.forEach((number, code) => {
    if (number === 0) return;
    range[0] = Math.min(range[0], valueOf(code));
    range[1] = Math.max(range[1], valueOf(code));
  });
  const scale = scaleOf(range);
  const counts = new Float64Array(bins);
  values.forEach((number, code) => {
    if (number > 0) counts[Math.floor(scale * (valueOf(code) - range[0]))] += number;
  });
  return { range, counts, scale };
}

function* histogramOf(voxels: VoxelArray): Steps<Histogram> {
  const voxelCodes = codesOf(voxels);
  if (voxelCodes && voxels.length > voxelCodes.count) return yield* countCodes(voxelCodes);
  const range = yield* rangeSteps(voxels);
  const scale = scaleOf(range);
  const counts = new Float64Array(bins);
  for (const piece of piecesOf(voxels)) {
    forEachBlock([piece], ([values]) => {
      for (let i = 0; i < values.length; i++) counts[Math.floor(scale * (values[i] - range[0]))]++;
    });
    yield;
  }
  return { range, counts, scale };
}

function robustRangeOf(
  { range: [minimum, maximum], counts, scale }: Histogram,
  total: number,
  lowFraction: number,
  highFraction: number,
): Range {
  const binPassing = (fraction: number) => {
    let sum = 0;
    return counts.findIndex((count) => (sum += count) / total > fraction);
  };
  const low = binPassing(lowFraction);
  const high = binPassing(highFraction);
  return [low < 0 ? minimum : low / scale + minimum, high < 0 ? maximum : high / scale + minimum];
}

/**
 * The intensities at which the cumulative histogram passes two fractions of all values. NaN counts
 * as a value, but is in no bin. A `perhigh` of 0 means the default.
 */
export function arrayRobustRange(arr: Values, perlow = 0.01, perhigh = 0.99): Range {
  const values = asVoxels(arr);
  const lowFraction = util.range(Number.isNaN(perlow) ? 0.01 : perlow, 0, 0.999);
  const highFraction = util.range(perhigh || 0.99, lowFraction + 0.001, 1);
  if (lowFraction === 0 && highFraction === 1) return rangeOf(values);
  const histogram = takeAtOnce(histogramOf(values));
  return robustRangeOf(histogram, values.length, lowFraction, highFraction);
}

/**
 * Robust ranges that are already known. The key is the array with the image's range, as a new array
 * is made whenever the range is computed again.
 */
const robustRanges = new WeakMap<Range, Range>();

interface IntensityRanges {
  full: Range;
  robust: Range;
}

function* rangesOf(image: QivWebImage): Steps<IntensityRanges> {
  const { internal, voxels } = image;
  let robust = robustRanges.get(internal.range);
  if (!robust) {
    const histogram = yield* histogramOf(voxels);
    internal.range = histogram.range;
    robust = robustRangeOf(histogram, voxels.length, 0.01, 0.99);
    robustRanges.set(internal.range, robust);
  }
  return { full: [...internal.range], robust: [...robust] };
}

/**
 * The full range of an image's intensities, and the range without the lowest and the highest
 * hundredth. Both are computed once, and again only after the image's range was recomputed.
 */
export function imageIntensityRanges(image: QivWebImage): IntensityRanges {
  return takeAtOnce(rangesOf(image));
}

/**
 * Computes both ranges without blocking the page. A viewer that then gets the image finds them
 * ready.
 */
export function findIntensityRanges(image: QivWebImage): Promise<IntensityRanges> {
  return takeWithPauses(rangesOf(image));
}

/** Scales values between the thresholds to whole numbers from 0 to `newmaxvalue`. */
export function arrayNormalize(
  arr: Values,
  newarr: Values,
  tlow: number,
  thigh: number,
  newmaxvalue = 64,
): void {
  const span = thigh - tlow;
  const greatest = newmaxvalue || 64;
  forEachBlock([asVoxels(arr)], ([block], start) => {
    for (let i = 0; i < block.length; i++) {
      const value = util.range(block[i] - tlow, 0, span);
      newarr[start + i] = span > 0 ? Math.floor((value * greatest) / span + 0.5) : 0;
    }
  });
}

/**
 * Scales an image to whole numbers from 0 to `newmaxvalue`. `outdata` gets the range of intensities
 * that was used.
 * @public
 */
export function imageNormalize(
  input: QivWebImage,
  perlow = 0.01,
  perhigh = 0.99,
  newmaxvalue = 1024,
  outdata: { range?: [low: number, high: number] } = {},
): QivWebImage {
  const output = deriveImage(input, { type: "short" });
  const range = arrayRobustRange(input.voxels, perlow, perhigh);
  outdata.range = range;
  arrayNormalize(input.voxels, output.voxels, ...range, Math.min(newmaxvalue || 1024, 16384));
  return forgetIntensities(output);
}
