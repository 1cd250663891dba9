import { mniOfVoxel, voxelAtMNI } from "../../core/braintemplate.js";
import type { Vec3 } from "../../core/types.js";

export interface MniConverter {
  /** Template millimetres, which are its voxel indices, to whole MNI millimetres. */
  getMNICoordinates(mm: readonly number[]): Vec3;
  /** MNI millimetres to the template's. */
  getMMCoordinates(mni: readonly number[]): Vec3;
}

/** Leads between MNI space and the voxels of the brain template, without checking bounds. */
export function qiv_mni2tal(): MniConverter {
  return { getMNICoordinates: mniOfVoxel, getMMCoordinates: voxelAtMNI };
}
