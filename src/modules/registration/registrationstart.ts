import { placeInScanner } from "../../dataobjects/imageorientation.js";
import * as transformationutil from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** What a registration starts from. */
export interface RegistrationStart {
  /** 0 for nothing. */
  initial: QivWebBaseTransformation | 0;
  /** `initial` takes the reference's centre to the target already. */
  centeronrefonly: boolean;
  /** One of the images may have been stored turned by half a turn, and no header is to tell. */
  anyside: boolean;
}

const isPlaced = (image: QivWebImage) => placeInScanner(image.internal) !== null;

export const isSlice = (image: QivWebImage) => image.getDimensions()[2] === 1;

/**
 * Images whose voxels run along different axes need a start that turns them. A slice and a volume
 * start from where both lie in the scanner: the slice can belong anywhere in the volume, and often
 * shows too little to tell.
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
 * Takes a transformation that was given, unless it is as good as the identity; then, if
 * `useheader`, the headers have their say.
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
