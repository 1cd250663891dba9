/** 8- and 16-bit voxels as codes, with which the values of a table can be looked up. */
export interface VoxelCodes {
  /** The voxels as whole numbers from 0 on. */
  codes: Uint8Array<ArrayBufferLike> | Uint16Array<ArrayBufferLike>;
  /** How many codes there are. */
  count: number;
  valueOf(code: number): number;
}

/** Views voxels as codes, without a copy. Null for other types of voxels. */
export function codesOf(voxels: ArrayLike<number>): VoxelCodes | null {
  if (voxels instanceof Uint8Array || voxels instanceof Uint16Array) {
    return { codes: voxels, count: 256 ** voxels.BYTES_PER_ELEMENT, valueOf: (code) => code };
  }
  if (!(voxels instanceof Int8Array || voxels instanceof Int16Array)) return null;
  const { buffer, byteOffset, length } = voxels;
  const count = 256 ** voxels.BYTES_PER_ELEMENT;
  return {
    codes:
      voxels instanceof Int8Array
        ? new Uint8Array(buffer, byteOffset, length)
        : new Uint16Array(buffer, byteOffset, length),
    count,
    valueOf: (code) => (code >= count / 2 ? code - count : code),
  };
}
