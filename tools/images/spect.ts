/** Makes up images of the blood flow in a healthy brain, as SPECT would show it. */
import type { Atlas } from "./atlas.js";
import { blur, size, voxelCount } from "./commongrid.js";

/** The blur of a SPECT scanner, and of the analysis, as standard deviations in millimetres. */
const scannerBlur = 3.4;
const analysisBlur = 6.8;

const whiteMatterFlow = 50;
const greyMatterFlow = 4 * whiteMatterFlow;

/** The grey levels of the T1 template between which one tissue changes into the next. */
const fluidToGrey = [45, 65];
const greyToWhite = [92, 104];

/**
 * Areas that look like white matter in T1 but are grey matter: caudate, putamen, thalamus,
 * pallidum, accumbens.
 */
const nuclei = [48, 49, 50, 51, 52];

const rise = (value: number, [from, to]: number[]) =>
  Math.min(Math.max((value - from) / (to - from), 0), 1);

/** Makes an image of the blood flow at the scanner's resolution. */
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
 * Estimates how much two scans of a healthy brain differ, after the analysis has blurred them and
 * scaled their mean to 50. The difference is 3 % of the flow, plus the effect of half a millimetre
 * of movement.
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
    // The medulla reaches the lowest slice, below which there is no other.
    const slopes = strides.map(
      (stride) => (blurred[place + stride] - (blurred[place - stride] ?? value)) / 2,
    );
    return scale * Math.hypot(0.03 * value, 0.5 * Math.hypot(...slopes));
  });
}
