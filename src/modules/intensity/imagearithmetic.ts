/** Combines two images voxel by voxel, or appends one to the other. All results are floats. */
import { forEachBlock } from "../../core/voxelblocks.js";
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** Combines both lists of values, and puts the result into the first. */
type Operation = (values: Float64Array, others: Float64Array) => void;

const divide: Operation = (values, others) => {
  for (let i = 0; i < values.length; i++)
    values[i] = Math.abs(others[i]) > 0.001 ? values[i] / others[i] : 0;
};

const operations = new Map<unknown, Operation>([
  [
    "add",
    (values, others) => {
      for (let i = 0; i < values.length; i++) values[i] += others[i];
    },
  ],
  [
    "subtract",
    (values, others) => {
      for (let i = 0; i < values.length; i++) values[i] -= others[i];
    },
  ],
  [
    "multiply",
    (values, others) => {
      for (let i = 0; i < values.length; i++) values[i] *= others[i];
    },
  ],
  ["divide", divide],
]);

/** The most frames that an image can have. */
const mostVolumes = 9999;

function scale(values: Float64Array, factor: number): void {
  for (let i = 0; i < values.length; i++) values[i] *= factor;
}

function requireSameFrames(first: QivWebImage, second: QivWebImage): void {
  const [counts, others] = [first, second].map((image) => image.getDimensions().slice(3));
  const [spacing, other] = [first, second].map((image) => image.getSpacing().slice(3));
  const isSeries = counts[0] * counts[1] > 1;
  const fits = counts.every((count, axis) => {
    const isSameSpacing = Math.abs(spacing[axis] - other[axis]) <= 0.01;
    return count === others[axis] && (isSameSpacing || !isSeries);
  });
  if (!fits) throw new Error("Images have different sizes: their frames don't belong together.");
}

/**
 * Combines two images on the same grid, each times its weight. Division by 0, or nearly 0, gives 0.
 */
export function combineImages(
  first: QivWebImage,
  second: QivWebImage,
  operation: unknown,
  weights: readonly [number, number],
): QivWebImage {
  requireSameFrames(first, second);
  const combine = operations.get(operation) ?? divide;
  const result = forgetIntensities(deriveImage(first, { type: "float" }));
  forEachBlock([first.voxels, second.voxels], ([values, others], start) => {
    scale(values, weights[0]);
    scale(others, weights[1]);
    combine(values, others);
    result.voxels.set(values, start);
  });
  return result;
}

/**
 * Appends the volumes of the second image to those of the first on the same grid, each image times
 * its weight. There is one header for both, so the second image's values are converted to the first
 * one's scale.
 */
export function appendImages(
  first: QivWebImage,
  second: QivWebImage,
  weights: readonly [number, number] = [1, 1],
): QivWebImage {
  const [x, y, z] = first.getDimensions();
  const numframes = (first.voxels.length + second.voxels.length) / (x * y * z);
  if (numframes > mostVolumes)
    throw new Error(`An image can't hold ${numframes} volumes, only ${mostVolumes}.`);
  const result = deriveImage(first, { type: "float", numframes, numcomponents: 1 });
  if (weights.some((weight) => weight !== 1)) forgetIntensities(result);
  const [{ slope, inter }, other] = [first.getIntensityScale(), second.getIntensityScale()];
  const factors = [weights[0], (weights[1] * other.slope) / slope];
  const shifts = [0, (weights[1] * (other.inter - inter)) / slope];
  let end = 0;
  [first, second].forEach(({ voxels }, n) => {
    if (factors[n] === 1 && shifts[n] === 0) {
      result.voxels.set(voxels, end);
    } else {
      forEachBlock([voxels], ([values], start) => {
        for (let i = 0; i < values.length; i++) values[i] = values[i] * factors[n] + shifts[n];
        result.voxels.set(values, end + start);
      });
    }
    end += voxels.length;
  });
  return result;
}
