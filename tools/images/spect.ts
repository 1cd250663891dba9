/** Made-up pictures of the normal brain's blood flow, as SPECT would show it. */
import type { Atlas } from "./atlas.js";
import { blur, size, voxelCount } from "./commongrid.js";

/** What SPECT scanners resolve, and how far the analysis blurs its scans, as standard deviations. */
const scannerBlur = 3.4;
const analysisBlur = 6.8;

const whiteMatterFlow = 50;
const greyMatterFlow = 4 * whiteMatterFlow;

/** Grey levels of the T1 template between which a voxel turns from one tissue into the next. */
const fluidToGrey = [45, 65];
const greyToWhite = [92, 104];

/** Nuclei that look white in T1 but are grey: caudate, putamen, thalamus, pallidum, accumbens. */
const nuclei = [48, 49, 50, 51, 52];

const rise = (value: number, [from, to]: number[]) =>
  Math.min(Math.max((value - from) / (to - from), 0), 1);

/** Blood flow at the scanner's resolution. */
export function makeFlow(brain: Uint8Array, atlas: Atlas): Float32Array {
  const flow = new Float32Array(voxelCount);
  brain.forEach((value, place) => {
    const isNucleus = nuclei.includes(atlas.areas[place]);
    const white = isNucleus ? 0 : rise(value, greyToWhite);
    const tissue = rise(value, fluidToGrey);
    flow[place] = tissue * (white * whiteMatterFlow + (1 - white) * greyMatterFlow);
  });
  return blur(flow, scannerBlur);
}

/**
 * How much two scans of a healthy brain differ after the analysis has blurred them and brought
 * their mean to 50: by 3 % of the flow, and by what half a millimetre of movement changes.
 */
export function makeDeviation(flow: Float32Array, inside: Uint8Array): Float32Array {
  const masked = flow.map((value, place) => value * inside[place]);
  const blurred = blur(masked, analysisBlur);
  const overall = blurred.reduce((sum, value) => sum + value, 0) / voxelCount;
  const brainVoxels = blurred.filter((value) => value > overall / 8);
  const mean = brainVoxels.reduce((sum, value) => sum + value, 0) / brainVoxels.length;
  const scale = 50 / mean;
  const strides = [1, size[0], size[0] * size[1]];
  return blurred.map((value, place) => {
    if (!inside[place]) return 0;
    // The medulla reaches the lowest slice, which has none below it.
    const slopes = strides.map(
      (stride) => (blurred[place + stride] - (blurred[place - stride] ?? value)) / 2,
    );
    return scale * Math.hypot(0.03 * value, 0.5 * Math.hypot(...slopes));
  });
}
