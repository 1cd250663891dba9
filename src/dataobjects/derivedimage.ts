import { QivWebImage, type CloneOptions } from "./qivweb_image.js";

/**
 * An image of zeros that has the place of `input` in world space and goes on with its comments, for
 * what is computed from it.
 */
export function deriveImage(input: QivWebImage, options: CloneOptions = {}): QivWebImage {
  const result = new QivWebImage();
  if (result.cloneImage(input, options) === null)
    throw new Error(`The image ${input.getFilename()} has no voxels.`);
  result.setCommentList(input.getCommentList());
  return result;
}

/**
 * For results that hold no intensities of their input any more, but labels for example: other
 * programs would scale and show them as the header says of the intensities.
 */
export function forgetIntensities(result: QivWebImage): QivWebImage {
  const { struct } = result.getHeader();
  Object.assign(struct, { scl_slope: 1, scl_inter: 0, cal_min: 0, cal_max: 0 });
  return result;
}

/** For results that hold intensities of `source`, but lie in world space like another image. */
export function takeIntensities(result: QivWebImage, source: QivWebImage): QivWebImage {
  const { scl_slope, scl_inter, cal_min, cal_max } = source.getHeader().struct;
  Object.assign(result.getHeader().struct, { scl_slope, scl_inter, cal_min, cal_max });
  return result;
}
