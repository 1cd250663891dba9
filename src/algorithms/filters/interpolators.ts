/** Computes the values of an image between its voxels. */
import type { Vec3, VoxelArray } from "../../core/types.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/**
 * The data for sampling an image. One record is used for all samples: write the place into `TX`
 * before each.
 */
export interface InterpolationCache {
  /** The place to sample, in voxels: from 0 to the last index of each axis. */
  TX: Float64Array;
  input_data: VoxelArray;
  /** The distance in memory from row to row, and from slice to slice. */
  dim0: number;
  slicesize: number;
  /** The last index along each axis. */
  minusdim: Vec3;
  /** The index of the first voxel of the sampled volume. */
  offset: number;
}

export type Interpolator = (cache: InterpolationCache) => number;

export function createInterpolationCache(image: QivWebImage): InterpolationCache {
  const [x, y, z] = image.getDimensions();
  return {
    TX: new Float64Array(3),
    input_data: image.voxels,
    dim0: x,
    slicesize: x * y,
    minusdim: [x - 1, y - 1, z - 1],
    offset: 0,
  };
}

export function nearestInterpolationFunction(cache: InterpolationCache): number {
  const { TX, input_data, dim0, slicesize, offset } = cache;
  const row = Math.round(TX[2]) * slicesize + Math.round(TX[1]) * dim0;
  return input_data[offset + row + Math.round(TX[0])];
}

/**
 * Interpolates between four voxels. `right` and `down` are the steps from the first one to its
 * neighbours.
 */
function bilinear(
  voxels: VoxelArray,
  first: number,
  right: number,
  down: number,
  x: number,
  y: number,
): number {
  const above = voxels[first] + x * (voxels[first + right] - voxels[first]);
  const below = voxels[first + down] + x * (voxels[first + down + right] - voxels[first + down]);
  return above + y * (below - above);
}

export function linearInterpolationFunction(cache: InterpolationCache): number {
  const { TX, input_data, dim0, slicesize, minusdim, offset } = cache;
  const i = Math.trunc(TX[0]);
  const j = Math.trunc(TX[1]);
  const k = Math.trunc(TX[2]);
  const x = TX[0] - i;
  const y = TX[1] - j;
  const z = TX[2] - k;
  const right = i < minusdim[0] ? 1 : 0;
  const down = j < minusdim[1] ? dim0 : 0;
  const first = offset + i + j * dim0 + k * slicesize;
  const value = bilinear(input_data, first, right, down, x, y);
  if (z === 0) return value;
  return value + z * (bilinear(input_data, first + slicesize, right, down, x, y) - value);
}

/**
 * Four weights and four steps for each axis. They are reused, so that no memory is allocated for a
 * sample.
 */
const weights = new Float64Array(12);
const steps = new Float64Array(12);

/** Cubic convolution with the kernel of Keys, a = −0.5. Beyond the edge the last voxel is repeated. */
export function cubicInterpolationFunction(cache: InterpolationCache): number {
  const { TX, input_data, dim0, slicesize, minusdim, offset } = cache;
  for (let axis = 0; axis < 3; axis++) {
    const last = minusdim[axis];
    const step = axis === 0 ? 1 : axis === 1 ? dim0 : slicesize;
    const index = Math.trunc(TX[axis]);
    const f = TX[axis] - index;
    const at = 4 * axis;
    weights[at] = -0.5 * f * (f - 1) * (f - 1);
    weights[at + 1] = (1.5 * f * f - f - 1) * (f - 1);
    weights[at + 2] = -0.5 * f * (3 * f * f - 4 * f - 1);
    weights[at + 3] = 0.5 * f * f * (f - 1);
    steps[at] = Math.max(index - 1, 0) * step;
    steps[at + 1] = index * step;
    steps[at + 2] = Math.min(index + 1, last) * step;
    steps[at + 3] = Math.min(index + 2, last) * step;
  }
  let sum = 0;
  for (let k = 8; k < 12; k++) {
    for (let j = 4; j < 8; j++) {
      const row = offset + steps[k] + steps[j];
      const value =
        weights[0] * input_data[row + steps[0]] +
        weights[1] * input_data[row + steps[1]] +
        weights[2] * input_data[row + steps[2]] +
        weights[3] * input_data[row + steps[3]];
      sum += weights[k] * weights[j] * value;
    }
  }
  return sum;
}
