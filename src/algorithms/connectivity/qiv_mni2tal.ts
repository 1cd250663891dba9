import type { Vec3 } from "../../core/types.js";

/** The voxel of the 1 mm brain template, 181 × 217 × 181 in RAS, at which MNI space has its origin. */
const origin: Vec3 = [90, 126, 72];

export interface MniConverter {
  /** Template millimetres, which are its voxel indices, to whole MNI millimetres. */
  getMNICoordinates(mm: readonly number[]): Vec3;
  /** MNI millimetres to the template's. */
  getMMCoordinates(mni: readonly number[]): Vec3;
}

/** Leads between MNI space and the voxels of the 1 mm brain template, without checking bounds. */
export function qiv_mni2tal(): MniConverter {
  return {
    getMNICoordinates: (mm) => origin.map((zero, axis) => Math.round(mm[axis]) - zero) as Vec3,
    getMMCoordinates: (mni) => origin.map((zero, axis) => Math.round(mni[axis]) + zero) as Vec3,
  };
}
