import type { Bytes, OpenedFile } from "../core/qiv_genericio.js";
import { headerBytes } from "../core/qiv_header.js";
import { clearNaN, rangeOf } from "../core/voxelblocks.js";
import { findVoxelType, swapBytes } from "../core/voxeltypes.js";
import { keepsOrder, orientVoxels, parseHeaderAndComputeOrientation } from "./imageorientation.js";
import { emptyState, setVoxels, type ImageState } from "./imagestate.js";

/** Voxels are taken from a file so many bytes at a time. */
const pieceBytes = 2 ** 22;

interface HeadLayout {
  /** Where the voxels begin: the header and its extensions, in bytes. */
  length: number;
  /** The file is big-endian. */
  swapped: boolean;
}

/** Big-endian files are known by the place of their voxels, which makes no sense little-endian. */
function readLayout(start: Uint8Array): HeadLayout {
  if (start.length < headerBytes) throw new Error("The file is too short for an image.");
  const view = new DataView(start.buffer, start.byteOffset);
  const littleEndian = Math.floor(view.getFloat32(108, true));
  const swapped = littleEndian < 300;
  const length = swapped ? Math.floor(view.getFloat32(108, false)) : littleEndian;
  if (length < 1) throw new Error(`BAD BAD BAD ..... in PARSENII BUFFER len=${length}`);
  if (!(length >= headerBytes && length < Infinity)) {
    throw new Error("The header does not say where the voxels begin.");
  }
  return { length, swapped };
}

/** An image without voxels; `rawsize` says how many bytes of them belong to it. */
export function readHead(head: Uint8Array, swapped = false): ImageState {
  const state = emptyState();
  const { header } = state;
  header.parse(head, head.length, swapped);
  const { dim, datatype } = header.struct;
  if (dim[1] === 0) throw new Error("BAD dimensions");
  if (dim[0] > 5 && dim[0] < 8 && dim.slice(6, dim[0] + 1).some((count) => count > 1)) {
    throw new Error("Images of more than five dimensions can't be read.");
  }
  state.imginfo = findVoxelType(datatype)!;
  parseHeaderAndComputeOrientation(state);
  state.rawsize = state.volsize * state.imginfo.size;
  return state;
}

/** False for a header that comes without voxels. A file with too few of them fails. */
function hasVoxels(state: ImageState, byteCount: number, orientation: string): boolean {
  if (byteCount === 0 && keepsOrder(state, orientation)) {
    state.rawsize = 0;
    return false;
  }
  if (byteCount < state.rawsize) throw new Error("The file ends inside its voxels.");
  return true;
}

/** Makes voxels of the bytes of a file, in place, and gives their range. */
function prepare({ imginfo }: ImageState, bytes: Uint8Array, swapped: boolean): [number, number] {
  if (swapped) swapBytes(bytes, imginfo.size);
  const count = bytes.length / imginfo.size;
  const voxels = new imginfo.array(bytes.buffer, bytes.byteOffset, count);
  clearNaN(voxels);
  return rangeOf(voxels);
}

function finish(state: ImageState, bytes: Bytes, ranges: [number, number][], orientation: string) {
  setVoxels(state, orientVoxels(state, new state.imginfo.array(bytes.buffer), orientation));
  const [lows, highs] = [0, 1].map((end) => ranges.map((range) => range[end]));
  state.range = [Math.min(...lows), Math.max(...highs)];
}

/** Reads a whole NIfTI-1 file; `orientation` is "None" or the one that the voxels shall have. */
export function parseNIFTI(file: Uint8Array, orientation: string): ImageState {
  const { length, swapped } = readLayout(file);
  const state = readHead(file.subarray(0, length), swapped);
  const bytes = new Uint8Array(file.subarray(length, length + state.rawsize));
  if (hasVoxels(state, bytes.length, orientation)) {
    finish(state, bytes, [prepare(state, bytes, swapped)], orientation);
  }
  return state;
}

/**
 * The same from an open file. The voxels go from there straight to their place, so that a large
 * image is in memory only once. Nothing is allocated that the file is too short to fill.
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
  if (state.rawsize > file.remaining) {
    hasVoxels(state, (await file.read(1)).length, orientation);
    return state;
  }

  const bytes = new Uint8Array(state.rawsize);
  const ranges: [number, number][] = [];
  let arrived = 0;
  // While one piece is prepared, the next one is unpacked.
  for (let begin = 0; begin === arrived && begin < bytes.length; begin += pieceBytes) {
    const piece = bytes.subarray(begin, begin + pieceBytes);
    arrived += await file.readInto(piece);
    if (arrived === begin + piece.length) ranges.push(prepare(state, piece, swapped));
  }
  if (hasVoxels(state, arrived, orientation)) finish(state, bytes, ranges, orientation);
  return state;
}
