import type { VoxelArray } from "../core/types.js";
import { forEachBlock } from "../core/voxelblocks.js";
import type { ImageState } from "./imagestate.js";

/**
 * The largest difference between two lists. NaN counts as 0, as it does when an image is loaded.
 */
function largestDifference(a: Float64Array, b: Float64Array): number {
  let largest = 0;
  for (let i = 0; i < a.length; i++) {
    const difference = Math.abs((a[i] || 0) - (b[i] || 0));
    if (difference > largest) largest = difference;
  }
  return largest;
}

function squaredDifferences(a: Float64Array, b: Float64Array): number {
  let sum = 0;
  for (let i = 0; i < a.length; i++) sum += (a[i] - b[i]) ** 2;
  return sum;
}

/**
 * The largest difference between two images' voxels. `progress` gets the index of the voxel
 * reached.
 */
export function maximumDistance(
  a: VoxelArray,
  b: VoxelArray,
  progress: (voxel: number) => void,
): number {
  let largest = 0;
  forEachBlock([a, b], ([x, y], start) => {
    largest = Math.max(largest, largestDifference(x, y));
    progress(start);
  });
  return largest;
}

/** The root of the sum of all squared differences. */
export function euclideanDistance(a: VoxelArray, b: VoxelArray): number {
  let sum = 0;
  forEachBlock([a, b], ([x, y]) => {
    sum += squaredDifferences(x, y);
  });
  return Math.sqrt(sum);
}

/**
 * Whether two images have the same grid. The voxel sizes may differ by `threshold` in millimetres,
 * but at most by a tenth, as voxels of microscopes are smaller than usual thresholds.
 */
export function isSameGrid(
  a: ImageState,
  b: ImageState,
  threshold: number,
  spaceonly: boolean,
): boolean {
  const isVolume = [a, b].every(({ dimensions }) => dimensions[3] * dimensions[4] <= 1);
  const countedAxes = spaceonly ? 3 : 5;
  const spacedAxes = spaceonly || isVolume ? 3 : 5;
  return (
    a.dimensions.slice(0, countedAxes).every((count, axis) => count === b.dimensions[axis]) &&
    a.spacing
      .slice(0, spacedAxes)
      .every((size, axis) => Math.abs(size - b.spacing[axis]) <= Math.min(threshold, 0.1 * size)) &&
    a.orient.name === b.orient.name
  );
}
