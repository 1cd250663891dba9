/** Images with only those places left that a mask allows. */
import { forEachBlock } from "../../core/voxelblocks.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** 1 for each place where the first volume reaches the threshold, or stays below it if `inverse`. */
export function makeMask(image: QivWebImage, threshold: number, inverse = false): Uint8Array {
  const [x, y, z] = image.getDimensions();
  const mask = new Uint8Array(x * y * z);
  // A float reaches the threshold when it stands for the same decimals.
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
