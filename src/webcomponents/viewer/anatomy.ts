import type { Plane } from "../../core/types.js";
import { placeInScanner } from "../../dataobjects/imageorientation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** For each anatomical plane its name and the letters at the left, right, top and bottom. */
export const anatomy = [
  { name: "Sagittal", letters: "APSI" },
  { name: "Coronal", letters: "RLSI" },
  { name: "Axial", letters: "RLAP" },
];

/** The voxel axes that lie in each plane of an image. */
const axesInPlane = ["-jk", "-ik", "-ij"];

/** Smaller letters can't be read, in pixels. */
export const smallestLabel = 12;

/** What people must know of a slice, wherever it is shown. */
export interface SliceNames {
  name: string;
  /** What lies at the left, right, top and bottom. A question mark follows sides that are a guess. */
  letters: string[];
  /** For sagittal slices, on which nothing else tells it: the half of the head. Empty when in doubt. */
  half: "L" | "R" | "";
}

/**
 * Most headers count from the middle of the head, and most images have it in their middle. Either can
 * be wrong, as in an image of one half of the head, so that both must agree; near them there is no half.
 */
function halfOfHead(image: QivWebImage, plane: Plane, index: number): SliceNames["half"] {
  const { IJKToRAS } = image.getOrientation();
  if (!IJKToRAS) return "";
  const counts = image.getDimensions();
  const width = counts[plane] * image.getSpacing()[plane];
  /** To the right, in millimetres. */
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

/** `plane` is the voxel axis that the slice stands across, and `index` its place on that. */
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
