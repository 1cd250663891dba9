import * as util from "../../core/qiv_util.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/**
 * Copies one volume of a series into an image with one frame. `frame` counts all volumes, those of
 * the first component first. The result has as many components as the series, but only the first is
 * filled.
 */
export function imageExtractFrame(input: QivWebImage, frame = 0): QivWebImage {
  const output = deriveImage(input, { numframes: 1 });
  const [x, y, z, frames, components] = input.getDimensions();
  const volume = x * y * z;
  const first = util.range(frame || 0, 0, frames * components - 1) * volume;
  output.voxels.set(input.voxels.subarray(first, first + volume));
  return output;
}
