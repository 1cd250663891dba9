import { orientationByPlace, placeInScanner } from "../../dataobjects/imageorientation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";

function warnOfDirections(name: string, image: QivWebImage): string {
  const [byName, byPlace] = [image.getOrientationName(), orientationByPlace(image.internal)];
  if (byPlace === null || byPlace === byName) return "";
  return (
    `The header of the ${name} gives the directions of its voxels in two ways, ${byName} and ` +
    `${byPlace}. The letters follow the first. Check which side is left.`
  );
}

const isPlaced = (image: QivWebImage) => placeInScanner(image.internal) !== null;

/**
 * Whether only the images' centres tell how they lie to each other. This is no guess for two images
 * without a place that fill the same box, such as a microscope's stack and what was made of it.
 */
function isGuess(mapping: VoxelMapping): boolean {
  const { basis, from, to } = mapping;
  if (basis !== "centres") return false;
  const counts = to.getDimensions();
  const isSameBox = mapping
    .map([0, 0, 0])
    .every((index, axis) => Math.min(Math.abs(index), Math.abs(index - counts[axis] + 1)) <= 0.5);
  return !isSameBox || isPlaced(from) || isPlaced(to);
}

function warnOfFit(mapping: VoxelMapping): string {
  if (isGuess(mapping)) {
    return (
      `The header of the ${isPlaced(mapping.to) ? "image" : "overlay"} doesn't tell where it lies. The overlay ` +
      "is centred on the image, and which of its sides is left is unknown."
    );
  }
  if (mapping.doImagesMeet()) return "";
  return (
    "According to their headers, the image and the overlay show different places, so the overlay " +
    "can't be seen."
  );
}

/** A warning for the user if sides or places are in doubt; empty otherwise. */
export function warnOfPlace(image: QivWebImage, mapping: VoxelMapping | null): string {
  const ofImage = warnOfDirections("image", image);
  if (!mapping) return ofImage;
  const ofDirections = ofImage || warnOfDirections("overlay", mapping.to);
  return [ofDirections, warnOfFit(mapping)].filter(Boolean).join(" ");
}

/**
 * A warning for the user if only the images' centres tell where `things` of one image lie in the other.
 * Empty if the headers tell it, or if neither header does but both images fill the same box.
 */
export function warnOfGuess(things: string, mapping: VoxelMapping): string {
  if (!isGuess(mapping)) return "";
  const { filename } = isPlaced(mapping.to) ? mapping.from : mapping.to;
  return (
    `The header of ${filename} doesn't tell where it lies. ${things} are placed as if both images had ` +
    "the same centre. Check where they are, and on which side."
  );
}
