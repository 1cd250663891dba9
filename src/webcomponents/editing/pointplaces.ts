import * as util from "../../core/qiv_util.js";
import type { Vec3 } from "../../core/types.js";
import type { LandmarkSet } from "../../dataobjects/qiv_landmarks.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";

/** For points that nobody measured in another image: their orientation alone says how they lie. */
export function placeInImage(set: LandmarkSet, image: QivWebImage): void {
  const [counts, spacing] = [image.getDimensions(), image.getSpacing()];
  const lengths = [0, 1, 2].map((axis) => (counts[axis] - 1) * spacing[axis]) as Vec3;
  set.reorient(image.getOrientationName(), lengths);
}

/** Keeps points at their places in the head when another image of it takes the place of `before`. */
export function followHead(set: LandmarkSet, before: QivWebImage, image: QivWebImage): void {
  const mapping = mapVoxels(before, image);
  if (mapping.basis === "headers") {
    const transformation = mapping.toTransformation();
    set.remeasure((point) => {
      const place: Vec3 = [0, 0, 0];
      transformation.transformPoint(point, place);
      return place.map((mm) => util.scaledround(mm, 1000)) as Vec3;
    });
  }
  set.orientation = image.getOrientationName();
}
