import type { Vec3 } from "../../core/types.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";
import type { CursorPlane } from "./viewerobservers.js";

/** Turns millimetres from the first voxel, along the voxel axes, into voxel indices. */
function toVoxels(image: QivWebImage, mm: readonly number[]): Vec3 {
  const spacing = image.getSpacing();
  return [0, 1, 2].map((axis) => mm[axis] / spacing[axis]) as Vec3;
}

function toMillimetres(image: QivWebImage, voxel: Vec3): Vec3 {
  const spacing = image.getSpacing();
  return voxel.map((index, axis) => index * spacing[axis]) as Vec3;
}

/**
 * Finds where a cursor must go to show the same place as another one, which is at `mm` in the image
 * `mapping.from`. The result lies in `mapping.to`. All places are in millimetres from the first voxel.
 *
 * The cursor stays if it is already in the right voxel of `mapping.from`. Otherwise a coarse image
 * would pull it away whenever its viewer changes something else. It also stays if the images don't
 * overlap.
 */
export function followCursor(
  mm: readonly number[],
  cursor: readonly number[],
  mapping: VoxelMapping,
): Vec3 {
  const { from, to } = mapping;
  const [x, y, z] = cursor;
  if (!mapping.doImagesMeet()) return [x, y, z];
  const voxel = toVoxels(from, mm);
  const shown = mapping.inverse().voxelAt(toVoxels(to, cursor));
  const staysinvoxel = shown?.every((index, axis) => index === Math.round(voxel[axis]));
  return staysinvoxel ? [x, y, z] : toMillimetres(to, mapping.map(voxel));
}

/** The plane of `mapping.to` whose direction is closest to that of a plane of `mapping.from`. */
export function followPlane(plane: CursorPlane, { matrix, to }: VoxelMapping): CursorPlane {
  if (plane === -1 || plane === 3) return plane;
  const spacing = to.getSpacing();
  const lengths = matrix.map((row, axis) => Math.abs(row[plane] * spacing[axis]));
  return lengths.indexOf(Math.max(...lengths)) as CursorPlane;
}
