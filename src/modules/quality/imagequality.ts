/** Measures of how good a structural image of a head is. */
import type { VoxelArray } from "../../core/types.js";
import { forEachBlock } from "../../core/voxelblocks.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

type Values = VoxelArray | number[];

/** Mean of the values; 0 for an empty list. */
export function mean(values: Values): number {
  let sum = 0;
  for (let i = 0; i < values.length; i++) sum += values[i];
  return values.length > 0 ? sum / values.length : 0;
}

/** Variance of a whole population, not of a sample. */
export function variance(values: Values): number {
  const centre = mean(values);
  let sum = 0;
  for (let i = 0; i < values.length; i++) sum += (values[i] - centre) ** 2;
  return values.length > 0 ? sum / values.length : 0;
}

/** An additional value in each group of voxels, so that none is empty. */
const seed = 0.01;

/** Names of the groups of voxels by number. No measure uses the last one. */
const groups = ["background", "class 1", "class 2", "rest"];

function groupOf(headLabel: number, brainLabel: number): number {
  if (brainLabel === 1 || brainLabel === 2) return brainLabel;
  return headLabel === 0 ? 0 : 3;
}

/**
 * Signal-to-noise ratio, contrast-to-noise ratio, coefficient of joint variation and entropy focus
 * criterion of the first volume of `brain`, an image with 0 outside the brain. `headLabels` are 0
 * in the background of the head, `brainLabels` 1 and 2 in the two brighter tissues.
 */
export function measureQuality(
  brain: QivWebImage,
  headLabels: QivWebImage,
  brainLabels: QivWebImage,
): [snr: number, cnr: number, cjv: number, efc: number] {
  const [x, y, z] = brain.getDimensions();
  const volumes = [brain, headLabels, brainLabels].map(({ voxels }) => {
    return voxels.subarray(0, x * y * z);
  });
  const threshold = mean(brain.voxels);

  const counts = groups.map(() => 1);
  const sums = groups.map(() => seed);
  let signalCount = 1;
  let signalSum = seed;
  let squares = 0;
  forEachBlock(volumes, ([values, head, tissue]) => {
    for (let i = 0; i < values.length; i++) {
      const value = values[i];
      const group = groupOf(head[i], tissue[i]);
      counts[group]++;
      sums[group] += value;
      squares += value * value;
      if (value > threshold) {
        signalCount++;
        signalSum += value;
      }
    }
  });

  const greatest = Math.sqrt(squares);
  const entropyOf = (value: number) => -(value / greatest) * Math.log(value / greatest);
  const means = sums.map((sum, group) => sum / counts[group]);
  const deviations = means.map((centre) => (seed - centre) ** 2);
  let efc = entropyOf(seed);
  forEachBlock(volumes, ([values, head, tissue]) => {
    for (let i = 0; i < values.length; i++) {
      const group = groupOf(head[i], tissue[i]);
      deviations[group] += (values[i] - means[group]) ** 2;
      if (values[i] !== 0) efc += entropyOf(values[i]);
    }
  });

  const variances = deviations.map((sum, group) => sum / counts[group]);
  const [noise, first, second] = variances;
  const contrast = Math.abs(means[2] - means[1]);
  const snr = signalSum / signalCount / Math.sqrt(noise);
  const cnr = contrast / Math.sqrt(noise + first + second);
  const cjv = (Math.sqrt(first) + Math.sqrt(second)) / contrast;
  console.log(`image mean=${threshold} signal voxels=${signalCount} x_max=${greatest}`);
  groups.slice(0, 3).forEach((name, group) => {
    const [count, centre, spread] = [counts[group], means[group], variances[group]];
    console.log(`${name}: voxels=${count} mean=${centre} variance=${spread}`);
  });
  console.log(`SNR=${snr} CNR=${cnr} CJV=${cjv} EFC=${efc}`);
  return [snr, cnr, cjv, efc];
}
