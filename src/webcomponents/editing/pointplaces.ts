import * as util from "../../core/qiv_util.js";
import type { Vec3 } from "../../core/types.js";
import { placeInScanner } from "../../dataobjects/imageorientation.js";
import type { LandmarkSet } from "../../dataobjects/qiv_landmarks.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";
import { apply, combine, invert, type VoxelMatrix } from "../../dataobjects/voxelmatrix.js";

const round = (point: readonly number[]) => point.map((mm) => util.scaledround(mm, 1000)) as Vec3;

/** From the measure of an image's points to millimetres in the scanner; null where its header doesn't tell. */
function placeOfPoints(image: QivWebImage): VoxelMatrix | null {
  const scale = [...image.getSpacing().slice(0, 3), 1];
  const rows = placeInScanner(image.internal);
  return (
    rows && (rows.map((row) => row.map((value, i) => value / scale[i])) as unknown as VoxelMatrix)
  );
}

function noteImage(set: LandmarkSet, image: QivWebImage): void {
  set.orientation = image.getOrientationName();
  set.place = placeOfPoints(image);
}

/**
 * Puts the points of a file or a state where they lie in the head that an image shows. Where either
 * doesn't tell the place, the points count as measured in this image, though perhaps in another order.
 */
export function placeInImage(set: LandmarkSet, image: QivWebImage): void {
  const [from, to] = [set.place, placeOfPoints(image)];
  if (!from || !to) {
    const [counts, spacing] = [image.getDimensions(), image.getSpacing()];
    const lengths = [0, 1, 2].map((axis) => (counts[axis] - 1) * spacing[axis]) as Vec3;
    set.reorient(image.getOrientationName(), lengths);
  } else if (JSON.stringify(from) !== JSON.stringify(to)) {
    const matrix = combine(invert(to), from);
    set.remeasure((point) => round(apply(matrix, point)));
  }
  noteImage(set, image);
}

/** Keeps points at their places in the head when another image of it comes. */
export function followHead(set: LandmarkSet, mapping: VoxelMapping): void {
  if (!mapping.isVoxelOnVoxel()) {
    const transformation = mapping.toTransformation();
    set.remeasure((point) => {
      const place: Vec3 = [0, 0, 0];
      transformation.transformPoint(point, place);
      return round(place);
    });
  }
  noteImage(set, mapping.to);
}
