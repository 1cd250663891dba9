import { placeInScanner } from "../../dataobjects/imageorientation.js";
import * as transformationutil from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** Where a registration starts its search. */
export interface RegistrationStart {
  /** The first transformation to try; 0 for none. */
  initial: QivWebBaseTransformation | 0;
  /** True if `initial` already takes the reference's centre to the target. */
  centeronrefonly: boolean;
  /** True if an image may be stored turned by half a turn, and no header tells. */
  anyside: boolean;
}

const isPlaced = (image: QivWebImage) => placeInScanner(image.internal) !== null;

export const isSlice = (image: QivWebImage) => image.getDimensions()[2] === 1;

/**
 * Finds a start by the headers. Images whose voxels run along different axes start with a turn. A
 * slice and a volume start from their places in the scanner: a slice can belong anywhere in the
 * volume, and often shows too little to tell.
 */
export function startFromHeaders(reference: QivWebImage, target: QivWebImage): RegistrationStart {
  const anyside = !isPlaced(reference) || !isPlaced(target);
  const useplace = !anyside && isSlice(reference) !== isSlice(target);
  if (!useplace && reference.getOrientationName() === target.getOrientationName())
    return { initial: 0, centeronrefonly: false, anyside };
  console.log("oooo Using header to initialize to first reslicing for orientation centeronrefonly=", true); // prettier-ignore
  return {
    initial: transformationutil.computeHeaderTransformation(reference, target, useplace),
    centeronrefonly: true,
    anyside,
  };
}

/**
 * Starts from the given transformation, unless it is nearly the identity. Then the headers decide
 * if `useheader` is true.
 */
export function chooseStart(
  reference: QivWebImage,
  target: QivWebImage,
  given: QivWebBaseTransformation | null,
  useheader: boolean,
): RegistrationStart {
  if (given && !transformationutil.isTransformIdentityOrNULL(given)) {
    console.log("oooo an actual initial transformation is specified, assume centeronrefonly=", true); // prettier-ignore
    return { initial: given, centeronrefonly: true, anyside: false };
  }
  if (!useheader) return { initial: given ?? 0, centeronrefonly: false, anyside: true };
  const start = startFromHeaders(reference, target);
  return start.initial ? start : { ...start, initial: given ?? 0 };
}
