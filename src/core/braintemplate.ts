/** The brain template on whose grid the system's own images lie: RAS, with voxels of 1 mm. */
import type { Vec3 } from "./types.js";

/** Voxels along x, y and z. */
export const templateSize: Vec3 = [181, 217, 181];
/** The voxel at which MNI space has its origin. */
export const templateOrigin: Vec3 = [90, 126, 72];

/** The nearest voxel, which may lie outside the template. */
export function voxelAtMNI(mni: readonly number[]): Vec3 {
  return templateOrigin.map((zero, axis) => Math.round(mni[axis]) + zero) as Vec3;
}

/** In whole millimetres. */
export function mniOfVoxel(voxel: readonly number[]): Vec3 {
  return templateOrigin.map((zero, axis) => Math.round(voxel[axis]) - zero) as Vec3;
}
