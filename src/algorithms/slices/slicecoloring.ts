import type { ColorMapping } from "../../core/qiv_util.js";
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
export function packColors(palette: Float64Array): Uint32Array {
  return new Uint32Array(new Uint8ClampedArray(palette).buffer);
}

function fill(colors: Uint32Array, mapping: ColorMapping, { count, valueOf }: VoxelCodes): void {
  const palette = packColors(mapping.palette);
  for (let code = 0; code < count; code++) colors[code] = palette[mapping.entryOf(valueOf(code))];
}

/** The colours that a mapping gives to all codes of a kind of voxel array. */
interface ColorTable {
  mapping?: WeakRef<ColorMapping>;
  kind?: unknown;
  colors: Uint32Array;
}

/**
 * The tables used last, the latest first: all slices of a viewer share two of them, the image's and
 * the overlay's. Their memory serves again and again, as new memory takes longer than filling it.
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
 * Looks up eight rows side by side. The voxels of a sagittal slice lie far apart in memory, and a
 * processor reads ahead for each instruction: row after row would take twice as long.
 */
function paint(
  codes: ArrayLike<number>,
  { width, height, first, columnStep, rowStep }: SliceLayout,
  colors: Uint32Array,
  pixels: Uint32Array,
): void {
  for (let row = 0; row < height; row += 8) {
    // Below the picture its last row comes again.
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

/** Writes the colours of a slice into `pixels`, each a number whose bytes are red to alpha. */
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
