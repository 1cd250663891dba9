import type { ColorMapping } from "../../core/qiv_util.js";
import { codesOf, type VoxelCodes } from "./voxelcodes.js";

/** Says which voxels of an array form a picture, row by row. */
export interface SliceLayout {
  width: number;
  height: number;
  /** The index of the first pixel's voxel. */
  first: number;
  /**
   * The distance in the array from one pixel to the next in its row, and from one row to the next.
   */
  columnStep: number;
  rowStep: number;
}

/** Packs each colour into one number, whose bytes are red, green, blue and alpha. */
export function packColors(palette: Float64Array): Uint32Array {
  return new Uint32Array(new Uint8ClampedArray(palette).buffer);
}

function fill(colors: Uint32Array, mapping: ColorMapping, { count, valueOf }: VoxelCodes): void {
  const palette = packColors(mapping.palette);
  for (let code = 0; code < count; code++) colors[code] = palette[mapping.entryOf(valueOf(code))];
}

/** The colours of all possible values of an 8- or 16-bit voxel type. */
interface ColorTable {
  mapping?: WeakRef<ColorMapping>;
  kind?: unknown;
  colors: Uint32Array;
}

/**
 * The most recently used tables, the latest first. All slices of a viewer share two of them, one
 * for the image and one for the overlay. Their memory is reused, as allocating new memory takes
 * longer than filling it.
 */
const tables: ColorTable[] = Array.from({ length: 8 }, () => ({ colors: new Uint32Array(65536) }));

function colorsFor(mapping: ColorMapping, kind: unknown, voxelCodes: VoxelCodes): Uint32Array {
  const known = tables.findIndex(
    (table) => table.kind === kind && table.mapping?.deref() === mapping,
  );
  const [{ colors }] = tables.splice(known < 0 ? tables.length - 1 : known, 1);
  tables.unshift({ mapping: new WeakRef(mapping), kind, colors });
  if (known < 0) fill(colors, mapping, voxelCodes);
  return colors;
}

/**
 * Colours eight rows at once. The voxels of a sagittal slice lie far apart in memory, and the
 * processor prefetches for each instruction. Going row by row would take twice as long.
 */
function paint(
  codes: ArrayLike<number>,
  { width, height, first, columnStep, rowStep }: SliceLayout,
  colors: Uint32Array,
  pixels: Uint32Array,
): void {
  for (let row = 0; row < height; row += 8) {
    // Rows below the picture repeat its last row.
    const rows = [0, 1, 2, 3, 4, 5, 6, 7].map((n) => Math.min(row + n, height - 1));
    const [a, b, c, d, e, f, g, h] = rows.map((n) => first + n * rowStep);
    const [toA, toB, toC, toD, toE, toF, toG, toH] = rows.map((n) => n * width);
    for (let column = 0, step = 0; column < width; column++, step += columnStep) {
      pixels[toA + column] = colors[codes[a + step]];
      pixels[toB + column] = colors[codes[b + step]];
      pixels[toC + column] = colors[codes[c + step]];
      pixels[toD + column] = colors[codes[d + step]];
      pixels[toE + column] = colors[codes[e + step]];
      pixels[toF + column] = colors[codes[f + step]];
      pixels[toG + column] = colors[codes[g + step]];
      pixels[toH + column] = colors[codes[h + step]];
    }
  }
}

/**
 * Writes the colours of a slice into `pixels`. The bytes of each number are red, green, blue and
 * alpha.
 */
export function colorSlice(
  voxels: ArrayLike<number>,
  layout: SliceLayout,
  mapping: ColorMapping,
  pixels: Uint32Array,
): void {
  const values = mapping.voxels ?? voxels;
  const voxelCodes = codesOf(values);
  if (voxelCodes) {
    const colors = colorsFor(mapping, values.constructor, voxelCodes);
    paint(voxelCodes.codes, layout, colors, pixels);
    return;
  }
  const { width, height, first, columnStep, rowStep } = layout;
  const colors = packColors(mapping.palette);
  let pixel = 0;
  for (let row = 0; row < height; row++) {
    let voxel = first + row * rowStep;
    for (let column = 0; column < width; column++, voxel += columnStep) {
      pixels[pixel++] = colors[mapping.entryOf(values[voxel])];
    }
  }
}
