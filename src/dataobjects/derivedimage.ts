import { QivWebImage, type CloneOptions } from "./qivweb_image.js";

/**
 * Makes an image of zeros for a result that is computed from `input`. It has the input's place in
 * world space and its comments.
 */
export function deriveImage(input: QivWebImage, options: CloneOptions = {}): QivWebImage {
  const result = new QivWebImage();
  if (result.cloneImage(input, options) === null)
    throw new Error(`The image ${input.getFilename()} has no voxels.`);
  result.setCommentList(input.getCommentList());
  return result;
}

/**
 * Resets the intensity settings in the header. Use it for results that hold labels or the like:
 * other programs would scale and show them like the input's intensities.
 */
export function forgetIntensities(result: QivWebImage): QivWebImage {
  const { struct } = result.getHeader();
  Object.assign(struct, { scl_slope: 1, scl_inter: 0, cal_min: 0, cal_max: 0 });
  return result;
}

/**
 * Copies the intensity settings from the header of `source`. Use it for results that hold
 * intensities of `source` but were derived from another image.
 */
export function takeIntensities(result: QivWebImage, source: QivWebImage): QivWebImage {
  const { scl_slope, scl_inter, cal_min, cal_max } = source.getHeader().struct;
  Object.assign(result.getHeader().struct, { scl_slope, scl_inter, cal_min, cal_max });
  return result;
}
