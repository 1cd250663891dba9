import type { ColorMapping } from "../core/qiv_util.js";
import { codesOf, type VoxelCodes } from "./voxelcodes.js";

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

function makeTable(mapping: ColorMapping, { count, valueOf }: VoxelCodes): Uint32Array {
  const colors = packColors(mapping.palette);
  const table = new Uint32Array(count);
  for (let code = 0; code < count; code++) table[code] = colors[mapping.entryOf(valueOf(code))];
  return table;
}

/** For each mapping one table a kind of voxel array, which all slices of a viewer share. */
const tables = new WeakMap<ColorMapping, Map<unknown, Uint32Array>>();

/** The colours of all codes of such voxels. */
function tableFor(
  mapping: ColorMapping,
  voxels: ArrayLike<number>,
  voxelcodes: VoxelCodes,
): Uint32Array {
  const known = tables.get(mapping) ?? new Map<unknown, Uint32Array>();
  tables.set(mapping, known);
  const table = known.get(voxels.constructor) ?? makeTable(mapping, voxelcodes);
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
  const voxelcodes = codesOf(values);
  let pixel = 0;
  if (voxelcodes) {
    const { codes } = voxelcodes;
    const table = tableFor(mapping, values, voxelcodes);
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
