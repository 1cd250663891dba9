/** Masks, regions and other images that go with a first one: they count by their place in the head. */
import { fillSameBox, gridOf } from "../../dataobjects/keptgrid.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels, type VoxelMapping } from "../../dataobjects/voxelmapping.js";
import { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import { resliceRegistrationOutput } from "./registrationutils.js";

function refuseStrangers(mapping: VoxelMapping, name: string): void {
  const { basis, from, to } = mapping;
  if (basis === "centres" && !fillSameBox(gridOf(from), gridOf(to))) {
    const [size, other] = [from, to].map((image) => image.getDimensions().slice(0, 3).join(" × "));
    throw new Error(
      `Images have different sizes or directions (${size} ${from.getOrientationName()}, ${name} ` +
        `${other} ${to.getOrientationName()}), and not both headers tell where they lie in the head.`,
    );
  }
  if (!mapping.doImagesMeet())
    throw new Error(
      `By their headers the image and the ${name} show different places of the head.`,
    );
}

/**
 * The other image with the voxels of the first one, so that each holds what lies at its place in the
 * head, or 0 beyond the other image. Images whose voxels lie upon each other stay as they are.
 * Intensities want to be interpolated (1); masks and labels don't (0). `name` is for messages: "mask".
 */
export async function bringToGrid(
  image: QivWebImage,
  other: QivWebImage,
  name: string,
  interpolation: 0 | 1 = 0,
): Promise<QivWebImage> {
  const mapping = mapVoxels(image, other);
  refuseStrangers(mapping, name);
  if (mapping.isVoxelOnVoxel()) return other;
  console.log(`oooo The ${name} lies on another grid: it is resliced by its place in the head`);
  await dovozavadi_wrapper.initialize();
  const transformation = mapping.toTransformation();
  return resliceRegistrationOutput(dovozavadi_wrapper, image, other, transformation, interpolation);
}
