import type { VoxelArray, VoxelTypeName } from "./types.js";

export type VoxelArrayConstructor = {
  readonly BYTES_PER_ELEMENT: number;
  new (length: number): VoxelArray;
  new (buffer: ArrayBufferLike, byteOffset?: number, length?: number): VoxelArray;
};

/** One of the eight types of voxels, with its code in NIfTI-1 headers. */
export interface VoxelType {
  name: VoxelTypeName;
  code: number;
  /** Bytes for each voxel. */
  size: number;
  array: VoxelArrayConstructor;
}

function voxelType(name: VoxelTypeName, code: number, array: VoxelArrayConstructor): VoxelType {
  return { name, code, size: array.BYTES_PER_ELEMENT, array };
}

export const voxelTypes: readonly VoxelType[] = [
  voxelType("uchar", 2, Uint8Array),
  voxelType("sshort", 4, Int16Array),
  voxelType("sint", 8, Int32Array),
  voxelType("float", 16, Float32Array),
  voxelType("double", 64, Float64Array),
  voxelType("schar", 256, Int8Array),
  voxelType("ushort", 512, Uint16Array),
  voxelType("uint", 768, Uint32Array),
];

/** Other names under which people and modules ask for a voxel type. */
const aliases: Record<string, VoxelTypeName> = {
  char: "schar",
  cchar: "schar",
  short: "sshort",
  int: "sint",
};

/**
 * Finds a voxel type by its name or its NIfTI-1 code, which may be a text of digits. Images report
 * only one name for each type. So convert names such as "short" before comparing:
 * `findVoxelType("short")?.name === image.getDataType()`.
 */
export function findVoxelType(nameOrCode: string | number): VoxelType | null {
  const code = typeof nameOrCode === "number" ? nameOrCode : parseInt(nameOrCode, 10);
  if (!Number.isNaN(code)) return voxelTypes.find((type) => type.code === Math.trunc(code)) ?? null;
  const alias = Object.hasOwn(aliases, nameOrCode) ? aliases[nameOrCode] : nameOrCode;
  return voxelTypes.find((type) => type.name === alias) ?? null;
}

/** Voxel types of other programs that can't be read, by their NIfTI-1 codes. */
const foreignTypes: Record<number, string> = {
  1: "single bits",
  32: "complex numbers",
  128: "colours",
  1024: "64-bit integers",
  1280: "64-bit integers without a sign",
  1536: "128-bit numbers",
  1792: "complex numbers",
  2048: "complex numbers",
  2304: "colours",
};

/** Describes an unreadable voxel type, for people who don't know the codes. */
export function describeForeignType(code: number): string {
  return foreignTypes[code] ?? `voxels of an unknown type (${code})`;
}

/** Reverses the byte order of every voxel, in place. */
export function swapBytes(bytes: Uint8Array, voxelSize: number): void {
  if (voxelSize === 1) return;
  for (let start = 0; start + voxelSize <= bytes.length; start += voxelSize) {
    for (let low = start, high = start + voxelSize - 1; low < high; low++, high--) {
      const byte = bytes[low];
      bytes[low] = bytes[high];
      bytes[high] = byte;
    }
  }
}
