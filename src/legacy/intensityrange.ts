/** Where most intensities of an image lie, and intensities brought into a range. */
import * as util from "../core/qiv_util.js";
import type { VoxelArray } from "../core/types.js";
import { forEachBlock, rangeOf } from "../core/voxelblocks.js";
import { deriveImage } from "../dataobjects/derivedimage.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";

type Values = VoxelArray | number[];

const bins = 256;

function asVoxels(values: Values): VoxelArray {
  return Array.isArray(values) ? Float64Array.from(values) : values;
}

/**
 * The intensities where the cumulative histogram passes two fractions of all values. What is not a
 * number lies in no bin but counts as a value. A `perhigh` of 0 means the default.
 */
export function arrayRobustRange(
  arr: Values,
  perlow = 0.01,
  perhigh = 0.99,
): [low: number, high: number] {
  const values = asVoxels(arr);
  const lowFraction = util.range(Number.isNaN(perlow) ? 0.01 : perlow, 0, 0.999);
  const highFraction = util.range(perhigh || 0.99, lowFraction + 0.001, 1);
  const [minimum, maximum] = rangeOf(values);
  if (lowFraction === 0 && highFraction === 1) return [minimum, maximum];

  const scale = (bins - 1) / Math.max(maximum - minimum, 0.001);
  const counts = new Uint32Array(bins);
  forEachBlock([values], ([block]) => {
    for (let i = 0; i < block.length; i++) counts[Math.floor(scale * (block[i] - minimum))]++;
  });
  const binPassing = (fraction: number) => {
    let sum = 0;
    return counts.findIndex((count) => (sum += count) / values.length > fraction);
  };
  const low = binPassing(lowFraction);
  const high = binPassing(highFraction);
  return [low < 0 ? minimum : low / scale + minimum, high < 0 ? maximum : high / scale + minimum];
}

/** Spreads what lies between the thresholds over the whole numbers from 0 to `newmaxvalue`. */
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

/** The image in whole numbers from 0 to `newmaxvalue`; `outdata` gets the range that was spread. */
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
  return output;
}
