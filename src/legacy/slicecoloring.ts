import type { ColorMapping } from "../core/qiv_util.js";

/** Which voxels of a voxel array make up a picture, row after row. */
export interface SliceLayout {
  width: number;
  height: number;
  /** Index of the voxel of the first pixel. */
  first: number;
  /** From one pixel to the next of its row, and from one row to the next. */
  columnStep: number;
  rowStep: number;
}

/** One number a colour, whose bytes are red, green, blue and alpha. */
function packColors(palette: Float64Array): Uint32Array {
  return new Uint32Array(new Uint8ClampedArray(palette).buffer);
}

/** 8- and 16-bit voxels as whole numbers from 0 on. */
function codesOf(voxels: ArrayLike<number>): Uint8Array | Uint16Array | null {
  if (voxels instanceof Uint8Array || voxels instanceof Uint16Array) return voxels;
  if (voxels instanceof Int8Array) {
    return new Uint8Array(voxels.buffer, voxels.byteOffset, voxels.length);
  }
  if (voxels instanceof Int16Array) {
    return new Uint16Array(voxels.buffer, voxels.byteOffset, voxels.length);
  }
  return null;
}

function makeTable(mapping: ColorMapping, count: number, isSigned: boolean): Uint32Array {
  const colors = packColors(mapping.palette);
  const table = new Uint32Array(count);
  for (let code = 0; code < count; code++) {
    const value = isSigned && code >= count / 2 ? code - count : code;
    table[code] = colors[mapping.entryOf(value)];
  }
  return table;
}

/** For each mapping one table a kind of voxel array, which all slices of a viewer share. */
const tables = new WeakMap<ColorMapping, Map<unknown, Uint32Array>>();

/** The colours of all codes of such voxels. */
function tableFor(mapping: ColorMapping, voxels: ArrayLike<number>, size: number): Uint32Array {
  const known = tables.get(mapping) ?? new Map<unknown, Uint32Array>();
  tables.set(mapping, known);
  const isSigned = voxels instanceof Int8Array || voxels instanceof Int16Array;
  const table = known.get(voxels.constructor) ?? makeTable(mapping, 256 ** size, isSigned);
  known.set(voxels.constructor, table);
  return table;
}

/** Writes the colours of a slice into `pixels`, each a number whose bytes are red to alpha. */
export function colorSlice(
  voxels: ArrayLike<number>,
  { width, height, first, columnStep, rowStep }: SliceLayout,
  mapping: ColorMapping,
  pixels: Uint32Array,
): void {
  const values = mapping.voxels ?? voxels;
  const codes = codesOf(values);
  let pixel = 0;
  if (codes) {
    const table = tableFor(mapping, values, codes.BYTES_PER_ELEMENT);
    for (let row = 0; row < height; row++) {
      let voxel = first + row * rowStep;
      for (let column = 0; column < width; column++, voxel += columnStep) {
        pixels[pixel++] = table[codes[voxel]];
      }
    }
    return;
  }
  const colors = packColors(mapping.palette);
  for (let row = 0; row < height; row++) {
    let voxel = first + row * rowStep;
    for (let column = 0; column < width; column++, voxel += columnStep) {
      pixels[pixel++] = colors[mapping.entryOf(values[voxel])];
    }
  }
}
