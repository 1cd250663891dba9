/** Two images made into one, voxel by voxel or one after the other. All results are floats. */
import { forEachBlock } from "../../core/voxelblocks.js";
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** Changes the first values by the second. */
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

function requireSameGrid(first: QivWebImage, second: QivWebImage, spaceonly: boolean): void {
  if (!first.hasSameSizeAndOrientation(second, 0.01, spaceonly))
    throw new Error("Images have different sizes");
}

/** `weights` multiply the images first. Divisors as good as 0 give 0. */
export function combineImages(
  first: QivWebImage,
  second: QivWebImage,
  operation: unknown,
  weights: readonly [number, number],
): QivWebImage {
  requireSameGrid(first, second, false);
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

/** All volumes of the first image and then those of the second, each image times its weight. */
export function appendImages(
  first: QivWebImage,
  second: QivWebImage,
  weights: readonly [number, number] = [1, 1],
): QivWebImage {
  requireSameGrid(first, second, true);
  const [x, y, z] = first.getDimensions();
  const numframes = (first.voxels.length + second.voxels.length) / (x * y * z);
  if (numframes > mostVolumes)
    throw new Error(`An image can't hold ${numframes} volumes, only ${mostVolumes}.`);
  const result = deriveImage(first, { type: "float", numframes, numcomponents: 1 });
  if (weights.some((weight) => weight !== 1)) forgetIntensities(result);
  let end = 0;
  [first, second].forEach(({ voxels }, i) => {
    if (weights[i] === 1) {
      result.voxels.set(voxels, end);
    } else {
      forEachBlock([voxels], ([values], start) => {
        scale(values, weights[i]);
        result.voxels.set(values, end + start);
      });
    }
    end += voxels.length;
  });
  return result;
}
