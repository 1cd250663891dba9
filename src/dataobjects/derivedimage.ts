import { QivWebImage, type CloneOptions } from "./qivweb_image.js";

/**
 * An image of zeros that takes the place of `input` in the room and goes on with its comments, for
 * what is computed from it.
 */
export function deriveImage(input: QivWebImage, options: CloneOptions = {}): QivWebImage {
  const result = new QivWebImage();
  if (result.cloneImage(input, options) === null)
    throw new Error(`The image ${input.getFilename()} has no voxels.`);
  result.setCommentList(input.getCommentList());
  return result;
}
