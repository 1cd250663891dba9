/** The brain template, in RAS with voxels of 1 mm. The system's own images lie on its grid. */
import type { Vec3 } from "./types.js";

/** Voxels along x, y and z. */
export const templateSize: Vec3 = [181, 217, 181];
/** The voxel at the origin of MNI space. */
export const templateOrigin: Vec3 = [90, 126, 72];

/** The voxel nearest to a place in MNI space. It may lie outside the template. */
export function voxelAtMNI(mni: readonly number[]): Vec3 {
  return templateOrigin.map((zero, axis) => Math.round(mni[axis]) + zero) as Vec3;
}

/** The place of a voxel in MNI space, in whole millimetres. */
export function mniOfVoxel(voxel: readonly number[]): Vec3 {
  return templateOrigin.map((zero, axis) => Math.round(voxel[axis]) - zero) as Vec3;
}
