/**
 * Blocks: the form in which vectors, matrices, images and transformations lie in the memory of the
 * processing library. A block begins with four little-endian 32-bit integers: kind, element type,
 * header size and data size, both sizes in bytes. The header follows, then the data.
 *
 * The library's memory grows while it works, which invalidates views of it. So make a new view for
 * each access and never keep one. Addresses and sizes reach up to 4 GiB, so they are read as
 * unsigned numbers.
 */
import type { LibraryModule, VoxelArray } from "./types.js";
import { findVoxelType, voxelTypes } from "./voxeltypes.js";

export const blockHeadBytes = 16;
export const matrixHeaderBytes = 8;
export const imageHeaderBytes = 40;

/** The content of a block. If `magic_type` is 0, the block was refused. */
export interface UnpackedBlock {
  /** The kind code. */
  magic_type: number;
  /** The NIfTI-1 code of the element type. */
  datatype?: number;
  /** A copy of the data; 0 in image mode, where the image copies its voxels itself. */
  data_array: VoxelArray | 0;
  /** A copy of the header, for kinds other than matrix and image. */
  header_array: Uint8Array<ArrayBuffer> | 0;
  /** Rows and columns of a matrix, or the five dimensions of an image. */
  dimensions?: number[];
  /** The five spacings of an image. */
  spacing?: number[];
  /**
   * Only in image mode: the address of the block. The voxels begin
   * `blockHeadBytes + imageHeaderBytes` after it.
   */
  dataptr?: number;
  /** Only in image mode: the number of elements. */
  numvox?: number;
}

const largestBlock = 2 ** 32 - 1;

export function allocate_memory(library: LibraryModule, bytes: number): number {
  const address = bytes <= largestBlock ? library.call("allocate_js_array", bytes) >>> 0 : 0;
  if (address === 0) {
    const megabytes = Math.ceil(bytes / 2 ** 20);
    throw new Error(`The processing library has no room for another ${megabytes} MB.`);
  }
  return address;
}

export function release_memory(library: LibraryModule, address: number): void {
  if (address !== 0) library.call("jsdel_array", address);
}

/** Allocates a block and fills it with `write`. If that fails, the block is released. */
export function allocateFilled(
  library: LibraryModule,
  bytes: number,
  write: (address: number) => void,
): number {
  const address = allocate_memory(library, bytes);
  try {
    write(address);
  } catch (error) {
    release_memory(library, address);
    throw error;
  }
  return address;
}

/** Another name for `release_memory`, which the data objects use. */
export const release_memory_cpp = release_memory;

/** A view of a block's elements. It is valid until the next allocation or library call. */
export function get_array_view<View extends VoxelArray>(
  library: LibraryModule,
  kind: new (buffer: ArrayBufferLike, byteOffset: number, length: number) => View,
  address: number,
  count: number,
): View {
  return new kind(library.memory.buffer, address, count);
}

/** Makes a text from an array of character codes. */
export function map_array_to_string(array: VoxelArray | number[]): string {
  const pieces: string[] = [];
  const pieceLength = 8192;
  for (let start = 0; start < array.length; start += pieceLength) {
    pieces.push(String.fromCharCode(...array.slice(start, start + pieceLength)));
  }
  return pieces.join("");
}

export function get_vector_magic_code(library: LibraryModule): number {
  return library.call("getVectorMagicCode");
}

export function get_matrix_magic_code(library: LibraryModule): number {
  return library.call("getMatrixMagicCode");
}

export function get_image_magic_code(library: LibraryModule): number {
  return library.call("getImageMagicCode");
}

export function get_grid_magic_code(library: LibraryModule): number {
  return library.call("getGridTransformMagicCode");
}

export function get_combo_magic_code(library: LibraryModule): number {
  return library.call("getComboTransformMagicCode");
}

export function get_collection_magic_code(library: LibraryModule): number {
  return library.call("getCollectionMagicCode");
}

function codeOfElements(data: VoxelArray): number {
  const type = voxelTypes.find(({ array }) => data instanceof array);
  if (!type) throw new Error("The processing library can't work with this kind of numbers.");
  return type.code;
}

function bytesOf(data: VoxelArray): Uint8Array {
  return new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
}

/** Writes the head and the header of a block. Gives the address for its data. */
function writeHead(
  library: LibraryModule,
  address: number,
  header: Uint8Array | 0,
  head: { kind: number; datatype: number; dataBytes: number },
): number {
  const headerBytes = header === 0 ? 0 : header.byteLength;
  const view = new DataView(library.memory.buffer, address, blockHeadBytes);
  view.setInt32(0, head.kind, true);
  view.setInt32(4, head.datatype, true);
  view.setUint32(8, headerBytes, true);
  view.setUint32(12, head.dataBytes, true);
  if (header !== 0) {
    get_array_view(library, Uint8Array, address + blockHeadBytes, headerBytes).set(header);
  }
  return address + blockHeadBytes + headerBytes;
}

function blockBytes(header: Uint8Array | 0, dataBytes: number): number {
  return blockHeadBytes + (header === 0 ? 0 : header.byteLength) + dataBytes;
}

/**
 * Makes a block; the caller fills in its data.
 * @public
 */
export function createPointer(
  library: LibraryModule,
  header: Uint8Array | 0,
  dataBytes: number,
  datatype: number,
  kind: number,
): number {
  const address = allocate_memory(library, blockBytes(header, dataBytes));
  writeHead(library, address, header, { kind, datatype, dataBytes });
  return address;
}

/** Writes a whole block into memory that the caller has allocated. Gives its size in bytes. */
export function packRawStructureInPlace(
  library: LibraryModule,
  address: number,
  header: Uint8Array | 0,
  data: VoxelArray,
  kind: number,
): number {
  const head = { kind, datatype: codeOfElements(data), dataBytes: data.byteLength };
  const start = writeHead(library, address, header, head);
  get_array_view(library, Uint8Array, start, data.byteLength).set(bytesOf(data));
  return blockBytes(header, data.byteLength);
}

export function packRawStructure(
  library: LibraryModule,
  header: Uint8Array | 0,
  data: VoxelArray,
  kind: number,
): number {
  return allocateFilled(library, blockBytes(header, data.byteLength), (address) =>
    packRawStructureInPlace(library, address, header, data, kind),
  );
}

/**
 * Packs numbers into a block. With two dimensions it is a matrix, with more an image, with fewer a
 * vector.
 */
export function packStructure(
  library: LibraryModule,
  data: VoxelArray,
  dimensions: ArrayLike<number> = [],
  spacing: ArrayLike<number> = [],
): number {
  if (dimensions.length < 2) {
    return packRawStructure(library, 0, data, get_vector_magic_code(library));
  }
  if (dimensions.length === 2) {
    const header = new DataView(new ArrayBuffer(matrixHeaderBytes));
    header.setInt32(0, dimensions[0], true);
    header.setInt32(4, dimensions[1], true);
    const bytes = new Uint8Array(header.buffer);
    return packRawStructure(library, bytes, data, get_matrix_magic_code(library));
  }
  const header = new DataView(new ArrayBuffer(imageHeaderBytes));
  for (let axis = 0; axis < 5; axis++) {
    const given = axis < dimensions.length;
    header.setInt32(4 * axis, given ? dimensions[axis] : 1, true);
    header.setFloat32(20 + 4 * axis, given ? (spacing[axis] ?? 1) : 1, true);
  }
  const bytes = new Uint8Array(header.buffer);
  return packRawStructure(library, bytes, data, get_image_magic_code(library));
}

/**
 * Reads a block without releasing it. In image mode only images are accepted, and their voxels are
 * not copied. If `forcedType` is above 0, only this element type is accepted.
 */
export function unpackStructure(
  library: LibraryModule,
  address: number,
  imageMode = false,
  forcedType = -1,
): UnpackedBlock {
  const block: UnpackedBlock = { magic_type: 0, data_array: 0, header_array: 0 };
  const vectorCode = get_vector_magic_code(library);
  const matrixCode = get_matrix_magic_code(library);
  const imageCode = get_image_magic_code(library);

  const buffer = library.memory.buffer;
  const view = new DataView(buffer, address);
  const kind = view.getInt32(0, true);
  const datatype = view.getInt32(4, true);
  const headerBytes = view.getUint32(8, true);
  const dataBytes = view.getUint32(12, true);
  if (imageMode ? kind !== imageCode : kind < vectorCode || kind > vectorCode + 100) return block;
  if (forcedType > 0 && datatype !== forcedType) {
    console.log(`bad data type= ${datatype}`);
    return block;
  }
  const elements = findVoxelType(datatype);
  if (!elements)
    throw new Error(`The processing library gave numbers of unknown type ${datatype}.`);
  const headerStart = address + blockHeadBytes;
  const dataStart = headerStart + headerBytes;
  if (dataStart + dataBytes > buffer.byteLength) {
    throw new Error("The processing library gave a block that reaches past its memory.");
  }

  block.magic_type = kind;
  block.datatype = datatype;
  const integers = (count: number) =>
    Array.from({ length: count }, (_, i) => view.getInt32(blockHeadBytes + 4 * i, true));
  if (kind === matrixCode) {
    block.dimensions = integers(2);
  } else if (kind === imageCode) {
    block.dimensions = integers(5);
    block.spacing = [0, 1, 2, 3, 4].map((i) => view.getFloat32(blockHeadBytes + 20 + 4 * i, true));
  } else if (headerBytes > 0) {
    block.header_array = new Uint8Array(buffer.slice(headerStart, dataStart));
  }
  const count = Math.floor(dataBytes / elements.size);
  if (imageMode) {
    block.dataptr = address;
    block.numvox = count;
  } else {
    const dataEnd = dataStart + count * elements.size;
    block.data_array = new elements.array(buffer.slice(dataStart, dataEnd));
  }
  return block;
}

export function unpackStructureAndDelete(library: LibraryModule, address: number): UnpackedBlock {
  try {
    return unpackStructure(library, address);
  } finally {
    release_memory(library, address);
  }
}

/**
 * Packs a list of rows as a matrix of 32-bit floats.
 * @public
 */
export function serializeMatrix(library: LibraryModule, rows: number[][]): number {
  if (!Array.isArray(rows) || rows.length === 0) throw new Error("Bad Input to serializeMatrix");
  if (!Array.isArray(rows[0])) {
    throw new Error(
      "Bad weight size for global Signal Regression. Mush be a 2D Matrix of dimenion " +
        `${rows.length} x 1`,
    );
  }
  const columns = rows[0].length;
  if (rows.some((row) => !Array.isArray(row) || row.length !== columns)) {
    throw new Error("Bad Input to serializeMatrix");
  }
  return packStructure(library, Float32Array.from(rows.flat()), [rows.length, columns]);
}

/**
 * The rows of a matrix block, or 0 when the block holds something else.
 * @public
 */
export function unpackMatrixAndDelete(library: LibraryModule, address: number): number[][] | 0 {
  const block = unpackStructureAndDelete(library, address);
  const { data_array: data, dimensions } = block;
  if (block.magic_type !== get_matrix_magic_code(library) || data === 0 || !dimensions) {
    console.log("failed to unpack Matrix");
    return 0;
  }
  const [rows, columns] = dimensions;
  return Array.from({ length: rows }, (_, i) => [...data.subarray(i * columns, (i + 1) * columns)]);
}
