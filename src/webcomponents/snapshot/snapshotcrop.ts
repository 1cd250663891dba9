import { stripPart } from "../viewer/bottomstrip.js";

/** The new places of a picture's rows, or of its columns, when it is cropped. */
export interface CropMap {
  /** The height of the cropped picture, or its width for columns, in pixels. */
  size: number;
  /** The new place of each row or column, or −1 if it is left out. */
  places: Int32Array;
}

/**
 * A picture of opaque pixels. All pixels that don't have the background's colour are its content.
 */
export type Pixels = Pick<ImageData, "data" | "width" | "height">;

/** Masks red, green and blue in a pixel that is read as one number. */
const rgb = 0x00ffffff;

function asWords({ data }: Pixels): Uint32Array {
  return new Uint32Array(data.buffer, data.byteOffset, data.length / 4);
}

/**
 * Gives each row or column with content its new place. Gaps are shortened to `padding`, and a
 * `border` is left around the content.
 */
function mapContent(
  hasContent: Uint8Array,
  border: number,
  padding: number,
  scale: number,
): CropMap {
  const places = new Int32Array(hasContent.length).fill(-1);
  let next = border;
  let size = 0;
  let gap = 0;
  for (let i = 0; i < hasContent.length; i++) {
    if (!hasContent[i]) {
      gap += scale;
      continue;
    }
    places[i] = next + Math.min(gap, padding);
    next = places[i] + scale;
    gap = 0;
    size = i === 0 ? scale : next;
  }
  return { size: size + border, places };
}

/** Finds the new places of the rows. Each row of the picture becomes `scale` rows. */
export function computeGoodRows(
  pixels: Pixels,
  dowhite = false,
  border = 20,
  padding = 10,
  scale = 1,
): CropMap {
  const { width, height } = pixels;
  const words = asWords(pixels);
  const background = dowhite ? rgb : 0;
  const hasContent = new Uint8Array(height);
  for (let row = 0; row < height; row++) {
    const end = (row + 1) * width;
    let i = row * width;
    while (i < end && (words[i] & rgb) === background) i++;
    if (i < end) hasContent[row] = 1;
  }
  return mapContent(hasContent, border, padding, scale);
}

/**
 * Finds the new places of the columns, by their content in the rows from `firstRow` up to `endRow`.
 * Negative numbers stand for the picture's first and last row.
 */
export function computeGoodColumns(
  pixels: Pixels,
  dowhite = false,
  firstRow = 0,
  endRow = -1,
  border = 20,
  padding = 10,
  scale = 1,
): CropMap {
  const { width, height } = pixels;
  const words = asWords(pixels);
  const background = dowhite ? rgb : 0;
  const hasContent = new Uint8Array(width);
  const end = endRow < 0 ? height : endRow;
  for (let row = Math.max(firstRow, 0); row < end; row++) {
    const first = row * width;
    for (let column = 0; column < width; column++) {
      if ((words[first + column] & rgb) !== background) hasContent[column] = 1;
    }
  }
  return mapContent(hasContent, border, padding, scale);
}

/** A block of the picture that moves as a whole, in pixels. */
export interface MovedBlock {
  from: { x: number; y: number; width: number; height: number };
  to: { x: number; y: number };
}

export interface Crop {
  width: number;
  height: number;
  blocks: MovedBlock[];
}

interface Run {
  from: number;
  to: number;
  length: number;
}

/** Groups rows or columns that move together. Gaps that keep their width move with them. */
function runsOf(places: Int32Array, scale: number, first = 0, end = places.length): Run[] {
  const runs: Run[] = [];
  for (let i = first; i < end; i++) {
    if (places[i] < 0) continue;
    const last = runs.at(-1);
    if (last && places[i] - last.to === scale * (i - last.from)) last.length = i - last.from + 1;
    else runs.push({ from: i, to: places[i], length: 1 });
  }
  return runs;
}

function blocksOf(rows: Run[], columns: Run[], shiftx: number, shifty: number): MovedBlock[] {
  return rows.flatMap((row) =>
    columns.map((column) => ({
      from: { x: column.from, y: row.from, width: column.length, height: row.length },
      to: { x: column.to + shiftx, y: row.to + shifty },
    })),
  );
}

/**
 * Plans how to crop a picture to its content while magnifying it by `scale`. A colour scale at the
 * bottom stays whole and is centred below the content, unless a view reaches down to it.
 */
export function planCrop(pixels: Pixels, dowhite: boolean, hasColorbar: boolean, scale = 1): Crop {
  const { width, height } = pixels;
  const border = Math.max(Math.round(0.01 * width * scale), 4);
  const padding = Math.round(border / 4);
  const rows = computeGoodRows(pixels, dowhite, border, padding, scale);
  const stripTop = Math.round((1 - stripPart) * height);
  const isSeparate = hasColorbar && (rows.places[stripTop - 1] < 0 || rows.places[stripTop] < 0);
  const contentEnd = isSeparate ? stripTop : height;
  const content = computeGoodColumns(pixels, dowhite, 0, contentEnd, border, padding, scale);
  const strip = isSeparate
    ? computeGoodColumns(pixels, dowhite, contentEnd, height, border, border, scale)
    : null;
  const hasStrip = strip !== null && strip.size >= border + 10;
  const stripWidth = hasStrip ? strip.size : 0;
  const fullWidth = Math.max(content.size, stripWidth);
  const shift = Math.round((fullWidth - content.size) / 2);

  const contentRows = runsOf(rows.places, scale, 0, contentEnd);
  const blocks = blocksOf(contentRows, runsOf(content.places, scale), shift, 0);
  if (hasStrip) {
    const stripShift = Math.floor((fullWidth - stripWidth) / 2);
    const stripRows = runsOf(rows.places, scale, contentEnd);
    blocks.push(...blocksOf(stripRows, runsOf(strip.places, scale), stripShift, border));
  }
  return { width: fullWidth, height: rows.size + (hasStrip ? border : 0), blocks };
}
