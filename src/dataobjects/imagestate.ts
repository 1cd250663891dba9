import type { QivHeader } from "../core/qiv_header.js";
import type { Dimensions, Vec3, VoxelArray } from "../core/types.js";
import type { VoxelType } from "../core/voxeltypes.js";

/** One number for each of x, y, z (millimetres), frames and components. */
export type Spacing = [number, number, number, number, number];

/**
 * Where the voxel axes i, j, k point. World axes are x (to the right), y (to the front) and
 * z (up).
 */
export interface Orientation {
  /** Voxel indices to millimetres; row r, column c at r + 4c. None before a header was read. */
  IJKToRAS: Float32Array | null;
  /** For each world axis the voxel axis that runs along it. */
  axis: Vec3;
  /** For each world axis 1 when that voxel axis runs against it. */
  flip: Vec3;
  /** For each voxel axis the world axis along which it runs. */
  invaxis: Vec3;
  invflip: Vec3;
  /** For i, j and k the direction in which the index grows, such as "RAS" or "LPS". */
  name: string;
}

/** What an image holds, as the functions beside the image work on it. */
export interface ImageState {
  dimensions: Dimensions;
  /** Steps in the voxel array for one step along each axis. */
  offsets: Dimensions;
  /** Smallest and largest voxel; equal ends say that they are to be computed anew. */
  range: [number, number];
  spacing: Spacing;
  imgdata: VoxelArray | null;
  /** The bytes beneath `imgdata`. */
  _rawdata: Uint8Array | null;
  rawsize: number;
  volsize: number;
  /** A buffer that holds header and voxels together; only images from stacks of pages have one. */
  singlebuffer: ArrayBufferLike | null;
  /** The last load turned the voxels. */
  forcedorientationchange: boolean;
  orient: Orientation;
  header: QivHeader;
  imginfo: VoxelType;
}
