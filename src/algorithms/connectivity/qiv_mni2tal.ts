import { mniOfVoxel, voxelAtMNI } from "../../core/braintemplate.js";
import type { Vec3 } from "../../core/types.js";

export interface MniConverter {
  /** From millimetres of the template, which equal its voxel indices, to whole MNI millimetres. */
  getMNICoordinates(mm: readonly number[]): Vec3;
  /** From MNI millimetres to millimetres of the template. */
  getMMCoordinates(mni: readonly number[]): Vec3;
}

/** Converts between MNI space and the voxels of the brain template, without checking bounds. */
export function qiv_mni2tal(): MniConverter {
  return { getMNICoordinates: mniOfVoxel, getMMCoordinates: voxelAtMNI };
}
