import type { Dimensions, OrientationRequest, Vec3, VoxelArray } from "../core/types.js";

/** What a microscope's file says about an image. */
export interface ImportedStack {
  dimensions: Dimensions;
  type: "ushort" | "sshort" | "uchar";
  /** Along x, y and z, for the new image; the spacing that counts in the end follows from `affine`. */
  spacing: Vec3;
  /** Rows for x, y and z: voxel indices to millimetres. */
  affine: [x: number[], y: number[], z: number[]];
  voxels: VoxelArray;
}

/**
 * Pages become frames. The image is stored RAS when that is asked for, otherwise LPS.
 */
export function importTIFF(_bytes: Uint8Array, _orientation: OrientationRequest): ImportedStack {
  throw new Error("not built yet");
}

/** Always stored anterior-left-inferior; the caller reorders the voxels when asked to. */
export function importNRRD(_bytes: Uint8Array): ImportedStack {
  throw new Error("not built yet");
}
