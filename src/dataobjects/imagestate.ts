import { QivHeader } from "../core/qiv_header.js";
import type { Dimensions, Vec3, VoxelArray } from "../core/types.js";
import { voxelTypes, type VoxelType } from "../core/voxeltypes.js";

/** The spacing in millimetres along x, y and z, then for frames and components. */
export type Spacing = [x: number, y: number, z: number, frames: number, components: number];

/**
 * Where the voxel axes i, j and k point. The axes of world space are x (to the right), y (to the
 * front) and z (up).
 */
export interface Orientation {
  /**
   * The matrix from voxel indices to millimetres; row r, column c is at r + 4c. Null before a
   * header was read.
   */
  IJKToRAS: Float32Array | null;
  /** For each world axis, the voxel axis that runs along it. */
  axis: Vec3;
  /** For each world axis, 1 if that voxel axis runs backwards, else 0. */
  flip: Vec3;
  /** For each voxel axis, the world axis along which it runs. */
  invaxis: Vec3;
  invflip: Vec3;
  /** The directions in which the indices i, j and k grow, such as "RAS" or "LPS". */
  name: string;
}

/** The content of an image, for the functions in the files beside the class. */
export interface ImageState {
  dimensions: Dimensions;
  /** The distance in the voxel array between neighbours on each axis. */
  offsets: Dimensions;
  /** The smallest and the largest voxel. If they are equal, they have to be computed anew. */
  range: [min: number, max: number];
  spacing: Spacing;
  imgdata: VoxelArray | null;
  /** The bytes beneath `imgdata`. */
  _rawdata: Uint8Array | null;
  rawsize: number;
  volsize: number;
  /** Whether the voxels were reordered when the image was loaded. */
  forcedorientationchange: boolean;
  orient: Orientation;
  header: QivHeader;
  imginfo: VoxelType;
}

export function emptyState(): ImageState {
  return {
    dimensions: [0, 0, 0, 0, 0],
    offsets: [1, 1, 1, 1, 1],
    range: [0, 0],
    spacing: [1, 1, 1, 1, 1],
    imgdata: null,
    _rawdata: null,
    rawsize: 0,
    volsize: 0,
    forcedorientationchange: false,
    orient: {
      IJKToRAS: null,
      axis: [0, 1, 2],
      flip: [0, 0, 0],
      invaxis: [0, 1, 2],
      invflip: [0, 0, 0],
      name: "RAS",
    },
    header: new QivHeader(),
    imginfo: voxelTypes[0],
  };
}

/** Allocates the voxels for a record, all of them 0. */
function createVoxels({ imginfo, volsize, dimensions }: ImageState): VoxelArray {
  try {
    return new imginfo.array(volsize);
  } catch {
    const [x, y, z, frames, components] = dimensions;
    const gigabytes = ((volsize * imginfo.size) / 1e9).toFixed(1);
    throw new Error(
      `There is no room for an image of ${x} × ${y} × ${z} voxels in ${frames * components} frames, which takes ${gigabytes} GB.`,
    );
  }
}

/** Sets the voxels, which must fit the record. Without `voxels`, they become 0. */
export function setVoxels(state: ImageState, voxels: VoxelArray = createVoxels(state)): void {
  state.imgdata = voxels;
  state._rawdata = new Uint8Array(voxels.buffer, voxels.byteOffset, voxels.byteLength);
  state.rawsize = voxels.byteLength;
  state.range = [0, 0];
}

/** Describes an image in several lines for the log. */
export function describeState(state: ImageState, comment: string): string {
  const { dimensions, spacing, orient, range, header, imginfo, imgdata } = state;
  const { datatype, bitpix } = header.struct;
  const lines = [
    `+++++ Printing image info:${comment}`,
    `+++++ dimensions= :${dimensions}, spacing=${spacing}, orient=${orient.name}` +
      ` ${orient.axis} ${orient.flip}(inv=${orient.invaxis},${orient.invflip})` +
      ` range ${range} data type=${datatype}(${imginfo.name})`,
  ];
  if (imgdata) {
    lines.push(
      `+++++ type of imgdata:${imgdata.constructor.name}, size of imgdata:${imgdata.length}` +
        `(${imgdata.byteLength}), bitpix=${bitpix}`,
    );
  }
  return lines.join("\n");
}
