/**
 * Displacement fields: images with three frames that say how far a transformation moves each voxel
 * along x, y and z, in millimetres.
 */
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { rowsOf, type Bounds } from "./boxes.js";
import { createInterpolationCache, linearInterpolationFunction } from "./interpolators.js";

function volumeOf(image: QivWebImage): number {
  const [x, y, z] = image.getDimensions();
  return x * y * z;
}

/** Writes the displacements inside `bounds` into an existing field. */
export function inPlaceComputeDisplacementField(
  output: QivWebImage,
  transformation: QivWebBaseTransformation,
  bounds: Bounds = output.getBounds(),
): void {
  if (output.getDimensions()[3] !== 3)
    throw new Error("Need a displacement field here, 3 components!");
  const { voxels } = output;
  const spacing = output.getSpacing();
  const volume = volumeOf(output);
  const position = [0, 0, 0];
  const displacement = [0, 0, 0];
  for (const [j, k, start] of rowsOf(output, bounds)) {
    position[1] = j * spacing[1];
    position[2] = k * spacing[2];
    for (let i = bounds[0]; i <= bounds[1]; i++) {
      position[0] = i * spacing[0];
      transformation.computeDisplacement(position, displacement);
      const voxel = start + i - bounds[0];
      for (let axis = 0; axis < 3; axis++) voxels[voxel + axis * volume] = displacement[axis];
    }
  }
}

/**
 * Makes the displacement field of a transformation on the grid of `reference`.
 * @public
 */
export function computeDisplacementField(
  reference: QivWebImage,
  transformation: QivWebBaseTransformation,
): QivWebImage {
  const field = deriveImage(reference, { type: "float", numframes: 3 });
  inPlaceComputeDisplacementField(field, transformation);
  return forgetIntensities(field);
}

/**
 * The root mean squared difference between two images. For displacement fields, the difference is
 * the length of the vector between them.
 * @public
 */
export function computeImageSSD(
  image1: QivWebImage,
  image2: QivWebImage,
  bounds: Bounds = image1.getBounds(),
  debug = false,
): number {
  const [size1, size2] = [image1.getDimensions(), image2.getDimensions()];
  if (size1.slice(0, 4).some((count, axis) => count !== size2[axis]))
    throw new Error(`Bad dimensions for computing image SSD${size1},${size2}`);
  const length = bounds[1] - bounds[0] + 1;
  const [values1, values2] = [new Float64Array(length), new Float64Array(length)];
  let voxels = 0;
  let sum = 0;
  for (const [, , start] of rowsOf(image1, bounds)) {
    voxels += length;
    for (let frame = 0; frame < size1[3]; frame++) {
      const first = start + frame * volumeOf(image1);
      values1.set(image1.voxels.subarray(first, first + length));
      values2.set(image2.voxels.subarray(first, first + length));
      for (let i = 0; i < length; i++) sum += (values1[i] - values2[i]) ** 2;
    }
  }
  const result = Math.sqrt(sum / voxels);
  if (debug) {
    console.log(
      `np=${voxels} sum=${sum.toFixed(3)} v=${result.toFixed(4)} bounds=${bounds} dim=${size1}`,
    );
  }
  return result;
}

/**
 * Measures how well `reverse` undoes `forward`. Points are moved by `forward` and back by
 * `reverse`; the result is the root mean squared distance from where they began, in millimetres.
 * Points that leave the field `reverse` don't count. If `debug` is true, the path of one voxel is
 * logged.
 * @public
 */
export function computeDisplacementFieldRoundTripError(
  forward: QivWebImage,
  reverse: QivWebImage,
  bounds: Bounds = forward.getBounds(),
  debug: boolean | number = false,
): number {
  const [size, reverseSize] = [forward.getDimensions(), reverse.getDimensions()];
  if (size[3] !== 3 || reverseSize[3] !== 3)
    throw new Error(`Bad dimensions for computing round trip error SSD${size}, ${reverseSize}`);
  const { voxels } = forward;
  const [spacing, reverseSpacing] = [forward.getSpacing(), reverse.getSpacing()];
  const [volume, reverseVolume] = [volumeOf(forward), volumeOf(reverse)];
  const cache = createInterpolationCache(reverse);
  const { TX, minusdim } = cache;
  const position = [0, 0, 0];
  const moved = [0, 0, 0];
  let count = 0;
  let sum = 0;
  for (const [j, k, start] of rowsOf(forward, bounds)) {
    position[1] = j * spacing[1];
    position[2] = k * spacing[2];
    for (let i = bounds[0]; i <= bounds[1]; i++) {
      position[0] = i * spacing[0];
      const voxel = start + i - bounds[0];
      for (let axis = 0; axis < 3; axis++) {
        moved[axis] = position[axis] + voxels[voxel + axis * volume];
        TX[axis] = moved[axis] / reverseSpacing[axis];
      }
      if (debug === true && i === 12 && j === 11 && k === 10) logWay(position, moved, TX);
      if (!(TX[0] >= 0 && TX[1] >= 0 && TX[2] >= 0)) continue;
      if (!(TX[0] < minusdim[0] && TX[1] < minusdim[1] && TX[2] < minusdim[2])) continue;
      count++;
      for (let axis = 0; axis < 3; axis++) {
        cache.offset = axis * reverseVolume;
        sum += (moved[axis] - linearInterpolationFunction(cache) - position[axis]) ** 2;
      }
    }
  }
  const result = Math.sqrt(sum / count);
  if (debug) {
    console.log(
      `np=${count} error=${sum.toFixed(3)} v=${result.toFixed(4)}` +
        ` bounds=${bounds} dim=${size} numgood=${count}`,
    );
  }
  return result;
}

function logWay(position: number[], moved: number[], place: Float64Array): void {
  for (let axis = 0; axis < 3; axis++) {
    const numbers = [position[axis], moved[axis] - position[axis], moved[axis], place[axis]];
    console.log(`axis ${axis}: x, u, x+u, voxel=`, ...numbers.map((value) => value.toFixed(2)));
  }
}
