import type { Bytes, OpenedFile } from "../core/qiv_genericio.js";
import type { SizeReader } from "../core/gzip.js";
import { headerBytes } from "../core/qiv_header.js";
import type { NiftiFields } from "../core/niftifields.js";
import { clearNaN } from "../core/voxelblocks.js";
import { findVoxelType, swapBytes } from "../core/voxeltypes.js";
import { keepsOrder, orientVoxels, parseHeaderAndComputeOrientation } from "./imageorientation.js";
import { emptyState, setVoxels, type ImageState } from "./imagestate.js";

export const pairReason =
  "This is one file of a pair, .hdr and .img. Please convert the pair to a single .nii file.";

/**
 * The most bytes of a header with its extensions. These hold comments, so longer ones are wrong. In a
 * packed file a few bytes could claim gigabytes.
 */
const longestHead = 2 ** 26;

interface HeadLayout {
  /** The size of the header with its extensions, in bytes. The voxels follow. */
  length: number;
  /** Whether the file is big-endian. */
  swapped: boolean;
}

/** Fails if the first bytes show that this is not a NIfTI-1 file, and says what it is instead. */
function refuseOthers(start: Uint8Array): void {
  if (start[0] === 0x1f && start[1] === 0x8b) {
    throw new Error('The file is packed, but its name does not end in ".gz".');
  }
  if (start.length < 4) return;
  const view = new DataView(start.buffer, start.byteOffset);
  const headerSizes = [view.getUint32(0, true), view.getUint32(0, false)];
  if (headerSizes.includes(540)) {
    throw new Error("This is a NIfTI-2 file. Only NIfTI-1 files can be read: please convert it.");
  }
  const mark = start.length >= headerBytes - 4 ? view.getUint32(344) : 0;
  if (mark === 0x6e693100) throw new Error(pairReason);
  // Some programs write only one of these two marks.
  const isnifti = mark === 0x6e2b3100 || headerSizes.includes(348);
  if (!isnifti) throw new Error("This is not a NIfTI file.");
}

/**
 * Finds out where the voxels begin. In big-endian files this position makes no sense when read as
 * little-endian, which gives them away.
 */
function readLayout(start: Uint8Array): HeadLayout {
  refuseOthers(start);
  if (start.length < headerBytes) throw new Error("The file is too short for an image.");
  const view = new DataView(start.buffer, start.byteOffset);
  const littleEndian = Math.floor(view.getFloat32(108, true));
  const swapped = littleEndian < 300;
  const length = swapped ? Math.floor(view.getFloat32(108, false)) : littleEndian;
  if (!(length >= headerBytes && length <= longestHead)) {
    throw new Error("The header does not say where the voxels begin.");
  }
  return { length, swapped };
}

/** Refuses headers of images that would have no voxels, or no place. */
function checkGrid(struct: NiftiFields): void {
  const { dim, pixdim, qform_code, sform_code, srow_x, srow_y, srow_z } = struct;
  const axis = dim.findIndex((count, i) => i > 0 && i <= Math.max(dim[0], 1) && count === 0);
  if (axis > 0) throw new Error(`The header says that the image has no voxels along axis ${axis}.`);
  const spacing = pixdim.slice(1, 6).filter((_, i) => i < 3 || dim[i + 1] > 1);
  if (!spacing.every(Number.isFinite)) {
    throw new Error(
      `The header gives a spacing of ${spacing.join(", ")}, which is not a valid size.`,
    );
  }
  const { quatern_b, quatern_c, quatern_d, qoffset_x, qoffset_y, qoffset_z } = struct;
  const quaternion = [quatern_b, quatern_c, quatern_d, qoffset_x, qoffset_y, qoffset_z];
  const place = [
    ...(qform_code > 0 ? quaternion : []),
    ...(sform_code > 0 ? [srow_x, srow_y, srow_z].flat() : []),
  ];
  if (!place.every(Number.isFinite)) {
    throw new Error("The header's numbers for where the voxels lie are not valid.");
  }
}

/** Reads an image's header, without its voxels. `rawsize` is their size in bytes. */
export function readHead(head: Uint8Array, swapped = false): ImageState {
  const state = emptyState();
  const { header } = state;
  header.parse(head, head.length, swapped);
  const { dim, datatype } = header.struct;
  checkGrid(header.struct);
  if (dim[0] > 5 && dim[0] < 8 && dim.slice(6, dim[0] + 1).some((count) => count > 1)) {
    throw new Error("Images of more than five dimensions can't be read.");
  }
  state.imginfo = findVoxelType(datatype)!;
  parseHeaderAndComputeOrientation(state);
  state.rawsize = state.volsize * state.imginfo.size;
  return state;
}

/** Reads from the header how large a NIfTI-1 file is. */
export const announcedSize: SizeReader = {
  needed: headerBytes,
  read(start) {
    const { length, swapped } = readLayout(start);
    return length + readHead(start.subarray(0, headerBytes), swapped).rawsize;
  },
};

/** Sets the voxels. They are used in place, without a copy, unless they have to be reordered. */
function takeVoxels(state: ImageState, bytes: Bytes, swapped: boolean, orientation: string): void {
  const { imginfo, rawsize } = state;
  if (bytes.length === 0 && keepsOrder(state, orientation)) {
    state.rawsize = 0;
    return;
  }
  if (bytes.length < rawsize) throw new Error("The file ends inside its voxels.");
  if (swapped) swapBytes(bytes, imginfo.size);
  const voxels = new imginfo.array(bytes.buffer);
  clearNaN(voxels);
  orientVoxels(state, voxels, orientation);
  setVoxels(state, voxels);
}

/**
 * Reads a whole NIfTI-1 file. `orientation` is that of the result; "None" keeps the stored order.
 */
export function parseNIFTI(file: Uint8Array, orientation: string): ImageState {
  const { length, swapped } = readLayout(file);
  const state = readHead(file.subarray(0, length), swapped);
  const voxels = new Uint8Array(file.subarray(length, length + state.rawsize));
  takeVoxels(state, voxels, swapped, orientation);
  return state;
}

/**
 * Reads an image from an open NIfTI-1 file. The voxels are read straight into their place, so that
 * a large image is in memory only once. No memory is allocated for voxels that the file is too
 * short to hold.
 */
export async function readNIFTI(file: OpenedFile, orientation: string): Promise<ImageState> {
  if (file.remaining === Infinity) return parseNIFTI(await file.readRest(), orientation);

  const start = await file.read(headerBytes);
  const { length, swapped } = readLayout(start);
  if (length - headerBytes > file.remaining) throw new Error("The file ends inside its header.");
  const head = new Uint8Array(length);
  head.set(start);
  await file.readInto(head.subarray(headerBytes));
  const state = readHead(head, swapped);

  const isPossible = state.rawsize <= file.remaining;
  const voxels = new Uint8Array(isPossible ? state.rawsize : 1);
  const count = await file.readInto(voxels);
  takeVoxels(state, voxels.subarray(0, count), swapped, orientation);
  return state;
}
