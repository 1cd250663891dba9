/** Puts images on new grids. */
import { integerLimits } from "../../core/voxelblocks.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import { refineSpacing } from "../../dataobjects/imageorientation.js";
import { createLinearTransformation } from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { rowsOf, type Bounds } from "./boxes.js";
import {
  createInterpolationCache,
  cubicInterpolationFunction,
  linearInterpolationFunction,
  nearestInterpolationFunction,
  type Interpolator,
} from "./interpolators.js";

const interpolators = new Map<number, Interpolator>([
  [0, nearestInterpolationFunction],
  [3, cubicInterpolationFunction],
]);

/** How far rounding may move a place over the edge, in voxels. */
const tolerance = 1e-9;

/** Samples at the edge are taken this far inside the last voxel, in voxels. */
const edgeStep = 0.00001;

/** Moves a place on the edge slightly inwards. False if it lies outside. */
function bringInside(place: Float64Array, last: readonly number[]): boolean {
  for (let axis = 0; axis < 3; axis++) {
    const end = last[axis];
    if (!(place[axis] >= -tolerance && place[axis] <= end + tolerance)) return false;
    if (place[axis] < 0) place[axis] = 0;
    else if (place[axis] >= end) place[axis] = Math.max(end - edgeStep, 0);
  }
  return true;
}

/**
 * Prepares values for an integer type, which drops the fraction. A rounding error must not turn 100
 * into 99.
 */
function prepareForIntegers(values: Float64Array, [least, greatest]: [number, number]): void {
  for (let i = 0; i < values.length; i++) {
    const value = values[i] + (values[i] < 0 ? -1e-6 : 1e-6);
    values[i] = Math.min(Math.max(value, least), greatest);
  }
}

/**
 * Fills the voxels of `output` inside `bounds` with the values of `input` at the places to which
 * the transformation maps them; 0 outside. `interpolation` is 0 for the nearest voxel, 3 for cubic,
 * else linear. Each frame of the input fills the same frame of the output.
 */
export function resliceImage(
  input: QivWebImage,
  output: QivWebImage,
  transformation: QivWebBaseTransformation,
  interpolation = 1,
  bounds: Bounds = output.getBounds(),
): void {
  const sample = interpolators.get(interpolation) ?? linearInterpolationFunction;
  const cache = createInterpolationCache(input);
  const { TX, minusdim } = cache;
  const [x, y, z, frames] = input.getDimensions();
  const [outX, outY, outZ, outFrames] = output.getDimensions();
  const spacing = input.getSpacing();
  const outSpacing = output.getSpacing();
  const limits = integerLimits(output.voxels);
  const [first, last] = bounds;
  const length = last - first + 1;
  /** For each voxel of a row, its place in the input; NaN outside. */
  const places = new Float64Array(3 * length);
  const values = new Float64Array(length);
  const position = new Float64Array(3);

  transformation.optimize(spacing);
  for (const [j, k, start] of rowsOf(output, bounds)) {
    position[1] = j * outSpacing[1];
    position[2] = k * outSpacing[2];
    for (let i = 0; i < length; i++) {
      position[0] = (first + i) * outSpacing[0];
      transformation.transformPointToVoxel(position, TX, spacing);
      places[3 * i] = bringInside(TX, minusdim) ? TX[0] : NaN;
      places[3 * i + 1] = TX[1];
      places[3 * i + 2] = TX[2];
    }
    for (let frame = 0; frame < Math.min(frames, outFrames); frame++) {
      cache.offset = frame * x * y * z;
      for (let i = 0; i < length; i++) {
        TX[0] = places[3 * i];
        TX[1] = places[3 * i + 1];
        TX[2] = places[3 * i + 2];
        values[i] = Number.isNaN(TX[0]) ? 0 : sample(cache);
      }
      if (limits) prepareForIntegers(values, limits);
      output.voxels.set(values, start + frame * outX * outY * outZ);
    }
  }
}

/** Gives an image voxels of another size, in millimetres. The first voxel stays where it is. */
export function resampleImage(
  input: QivWebImage,
  newspa: ArrayLike<number>,
  interpolation = 1,
): QivWebImage {
  const spacing = input.getSpacing();
  const [x, y, z, frames] = input.getDimensions();
  const size = [x, y, z].map((count, axis) => {
    return Math.floor((count - 1) * (spacing[axis] / newspa[axis]) + tolerance) + 1;
  });
  const output = deriveImage(input, { dimensions: [...size, frames], spacing: newspa });
  resliceImage(input, output, createLinearTransformation(), interpolation);
  refineSpacing(output.internal, input.internal);
  return output;
}
