import type { Vec3 } from "../../core/types.js";
import { placeInScanner } from "../../dataobjects/imageorientation.js";
import type { LandmarkSet } from "../../dataobjects/qiv_landmarks.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { roundPosition } from "../../dataobjects/voxelgrid.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";
import { apply, combine, invert, type VoxelMatrix } from "../../dataobjects/voxelmatrix.js";

function round(point: readonly number[], image: QivWebImage): Vec3 {
  const spacing = image.getSpacing();
  return point.map((mm, axis) => roundPosition(mm, spacing[axis])) as Vec3;
}

/**
 * The matrix that turns points, in millimetres from an image's first voxel, into millimetres in the
 * scanner. It is null if the image's header doesn't tell its place.
 */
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
 * Moves the points of a file or a state to their places in the head that the image shows. If the
 * points or the image have no known place, the points are taken as measured in this image, though
 * perhaps with its axes in another order.
 */
export function placeInImage(set: LandmarkSet, image: QivWebImage): void {
  const [from, to] = [set.place, placeOfPoints(image)];
  if (!from || !to) {
    const [counts, spacing] = [image.getDimensions(), image.getSpacing()];
    const lengths = [0, 1, 2].map((axis) => (counts[axis] - 1) * spacing[axis]) as Vec3;
    set.reorient(image.getOrientationName(), lengths);
  } else if (JSON.stringify(from) !== JSON.stringify(to)) {
    const matrix = combine(invert(to), from);
    set.remeasure((point) => round(apply(matrix, point), image));
  }
  noteImage(set, image);
}

/** Keeps points at their places in the head when another image of it is shown. */
export function followHead(set: LandmarkSet, mapping: VoxelMapping): void {
  if (!mapping.isVoxelOnVoxel()) {
    const transformation = mapping.toTransformation();
    set.remeasure((point) => {
      const place: Vec3 = [0, 0, 0];
      transformation.transformPoint(point, place);
      return round(place, mapping.to);
    });
  }
  noteImage(set, mapping.to);
}
