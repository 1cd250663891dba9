/**
 * Brings masks and other second images onto the voxels of the first, by their place in the head.
 */
import { gridOf } from "../../dataobjects/voxelgrid.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { matrixByHeaders } from "../../dataobjects/transformationchain.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import { resliceRegistrationOutput } from "./registrationutils.js";

/**
 * The other image on the grid of the first one: each voxel holds the value at its place in the
 * head, or 0 beyond the other image. If the voxels coincide already, the image comes back as it is.
 * `interpolation` is 1 for intensities, and 0 for masks and labels. Messages call the other image
 * `name`, such as "mask".
 */
export async function bringToGrid(
  image: QivWebImage,
  other: QivWebImage,
  name: string,
  interpolation: 0 | 1 = 0,
): Promise<QivWebImage> {
  matrixByHeaders(gridOf(image), gridOf(other), name);
  const mapping = mapVoxels(image, other);
  if (mapping.isVoxelOnVoxel()) return other;
  console.log(`oooo The ${name} lies on another grid: it is resliced by its place in the head`);
  await dovozavadi_wrapper.initialize();
  const transformation = mapping.toTransformation();
  return resliceRegistrationOutput(dovozavadi_wrapper, image, other, transformation, interpolation);
}
