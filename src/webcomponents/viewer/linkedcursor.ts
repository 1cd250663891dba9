import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { CursorInMm, CursorPlane } from "./viewerobservers.js";

/** From the first voxel of the image to the last one along a voxel axis, in millimetres. */
function lengthOf(image: QivWebImage, axis: number): number {
  return (image.getDimensions()[axis] - 1) * image.getSpacing()[axis];
}

/**
 * Where a place of one image lies in another one. Places are counted from the first voxel, and so
 * two images in the same order have them in common. An image whose voxels run the other way is
 * counted from its other end.
 */
export function followCursor(
  mm: CursorInMm,
  plane: CursorPlane,
  from: QivWebImage,
  to: QivWebImage,
): { mm: CursorInMm; plane: CursorPlane } {
  const [source, target] = [from.getOrientation(), to.getOrientation()];
  const [x, y, z] = target.invaxis.map((worldaxis, axis) => {
    const other = source.axis[worldaxis];
    const isreversed = source.invflip[other] === 1;
    if (isreversed === (target.invflip[axis] === 1)) return mm[other];
    return (isreversed ? lengthOf(from, other) : lengthOf(to, axis)) - mm[other];
  });
  const isview = plane === 0 || plane === 1 || plane === 2;
  return {
    mm: [x, y, z, mm[3]],
    plane: isview ? (target.axis[source.invaxis[plane]] as CursorPlane) : plane,
  };
}

/** Whether a place of the image `to` lies in the voxel of `from` whose centre is at `mm`. */
export function isInVoxel(
  place: CursorInMm,
  to: QivWebImage,
  mm: CursorInMm,
  from: QivWebImage,
): boolean {
  const seen = followCursor(place, -1, to, from).mm;
  const spacing = from.getSpacing();
  return [0, 1, 2].every((axis) => Math.abs(seen[axis] - mm[axis]) <= 0.5 * spacing[axis]);
}
