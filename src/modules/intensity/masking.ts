/** Sets images to 0 outside of masks. */
import { forEachBlock } from "../../core/voxelblocks.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/**
 * Makes a mask of the first volume: 1 where it reaches the threshold or, with `inverse`, where it
 * doesn't.
 */
export function makeMask(image: QivWebImage, threshold: number, inverse = false): Uint8Array {
  const [x, y, z] = image.getDimensions();
  const mask = new Uint8Array(x * y * z);
  // Round the threshold like the values of a float image, so that a stored 0.7 reaches 0.7.
  const level = image.getDataType() === "float" ? Math.fround(threshold) : threshold;
  forEachBlock([image.voxels.subarray(0, mask.length)], ([values], start) => {
    for (let i = 0; i < values.length; i++) {
      mask[start + i] = Number(inverse ? values[i] < level : values[i] >= level);
    }
  });
  return mask;
}

/** The image with 0 wherever the mask is 0, in every volume. */
export function applyMask(image: QivWebImage, mask: Uint8Array): QivWebImage {
  const result = deriveImage(image);
  for (let first = 0; first < image.voxels.length; first += mask.length) {
    const volume = image.voxels.subarray(first, first + mask.length);
    forEachBlock([volume, mask], ([values, allowed], start) => {
      for (let i = 0; i < values.length; i++) if (allowed[i] === 0) values[i] = 0;
      result.voxels.set(values, first + start);
    });
  }
  return result;
}
