import type { Plane } from "../../core/types.js";
import { placeInScanner } from "../../dataobjects/imageorientation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** The anatomical planes: their names, and the letters at the left, right, top and bottom. */
export const anatomy = [
  { name: "Sagittal", letters: "APSI" },
  { name: "Coronal", letters: "RLSI" },
  { name: "Axial", letters: "RLAP" },
];

/** The voxel axes that lie in each plane of an image. */
const axesInPlane = ["-jk", "-ik", "-ij"];

/** The smallest readable size of letters, in pixels. */
export const smallestLabel = 12;

/** The labels of a slice, which stand wherever the slice is shown. */
export interface SliceNames {
  name: string;
  /** The letters for the left, right, top and bottom. "R?" means that the side is a guess. */
  letters: string[];
  /** The half of the head in which a sagittal slice lies. Empty if in doubt, and for other slices. */
  half: "L" | "R" | "";
}

/**
 * Finds the half of the head in which a sagittal slice lies. Most headers measure from the middle of
 * the head, and most images have it in their middle. Either can be wrong, for example if an image shows
 * only one half. So both must agree, and slices near the middle belong to no half.
 */
function halfOfHead(image: QivWebImage, plane: Plane, index: number): SliceNames["half"] {
  const { IJKToRAS } = image.getOrientation();
  if (!IJKToRAS) return "";
  const counts = image.getDimensions();
  const width = counts[plane] * image.getSpacing()[plane];
  /** Where a slice lies, in millimetres to the right of the header's origin. */
  const placeOf = (slice: number) =>
    [0, 1, 2].reduce((sum, axis) => {
      return sum + IJKToRAS[4 * axis] * (axis === plane ? slice : 0.5 * (counts[axis] - 1));
    }, IJKToRAS[12]);
  const middle = placeOf(0.5 * (counts[plane] - 1));
  if (Math.abs(middle) > width / 4) return "";
  const place = placeOf(index);
  const margin = width / 20;
  if (place > Math.max(middle, 0) + margin) return "R";
  return place < Math.min(middle, 0) - margin ? "L" : "";
}

/** Names a slice. `plane` is the voxel axis perpendicular to it, `index` its index on that axis. */
export function nameSlice(image: QivWebImage, plane: Plane, index: number): SliceNames {
  const worldAxis = image.getOrientation().invaxis[plane];
  const { name, letters } = anatomy[worldAxis];
  const isPlaced = placeInScanner(image.internal) !== null;
  return {
    name: name + axesInPlane[plane],
    letters: [...letters].map((letter) =>
      isPlaced || !"RL".includes(letter) ? letter : `${letter}?`,
    ),
    half: isPlaced && worldAxis === 0 ? halfOfHead(image, plane, index) : "",
  };
}
