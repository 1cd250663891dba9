import type { Vec3 } from "../../core/types.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import type { CursorPlane } from "./viewerobservers.js";

/** Between voxel indices and millimetres from the first voxel along the voxel axes. */
function toVoxels(image: QivWebImage, mm: readonly number[]): Vec3 {
  const spacing = image.getSpacing();
  return [0, 1, 2].map((axis) => mm[axis] / spacing[axis]) as Vec3;
}

function toMillimetres(image: QivWebImage, voxel: Vec3): Vec3 {
  const spacing = image.getSpacing();
  return voxel.map((index, axis) => index * spacing[axis]) as Vec3;
}

/**
 * Where in the image `to` the same place lies as at `mm` in the image `from`; both in millimetres from
 * the first voxel. A cursor that already stands in that voxel of `from` stays where it is: a coarse
 * image would pull it away whenever its viewer changes something else. It also stays when the images
 * show nothing in common.
 */
export function followCursor(
  mm: readonly number[],
  cursor: readonly number[],
  from: QivWebImage,
  to: QivWebImage,
): Vec3 {
  const mapping = mapVoxels(from, to);
  const [x, y, z] = cursor;
  if (!mapping.doImagesMeet()) return [x, y, z];
  const voxel = toVoxels(from, mm);
  const shown = mapping.inverse().voxelAt(toVoxels(to, cursor));
  const staysinvoxel = shown?.every((index, axis) => index === Math.round(voxel[axis]));
  return staysinvoxel ? [x, y, z] : toMillimetres(to, mapping.map(voxel));
}

/** The plane of one image that runs most like a plane of the other. */
export function followPlane(plane: CursorPlane, from: QivWebImage, to: QivWebImage): CursorPlane {
  if (plane === -1 || plane === 3) return plane;
  return to.getOrientation().axis[from.getOrientation().invaxis[plane]] as CursorPlane;
}
