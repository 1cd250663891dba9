import { stripPart } from "../viewer/bottomstrip.js";

/** Where the rows, or columns, of a picture go when it is cropped. */
export interface CropMap {
  /** What the cropped picture measures in this direction, in pixels. */
  size: number;
  /** For each row or column its new place, or −1 when it is left out. */
  places: Int32Array;
}

/** A picture of opaque pixels; colours other than the background's are its content. */
export type Pixels = Pick<ImageData, "data" | "width" | "height">;

/** Red, green and blue of a pixel that is read as one number. */
const rgb = 0x00ffffff;

function asWords({ data }: Pixels): Uint32Array {
  return new Uint32Array(data.buffer, data.byteOffset, data.length / 4);
}

/** Shortens the gaps in the content to `padding`, and leaves a `border` around it. */
function mapContent(
  hascontent: Uint8Array,
  border: number,
  padding: number,
  scale: number,
): CropMap {
  const places = new Int32Array(hascontent.length).fill(-1);
  let next = border;
  let size = 0;
  let gap = 0;
  for (let i = 0; i < hascontent.length; i++) {
    if (!hascontent[i]) {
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

/** With a `scale`, every row of the picture counts as so many. */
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
  const hascontent = new Uint8Array(height);
  for (let row = 0; row < height; row++) {
    const end = (row + 1) * width;
    let i = row * width;
    while (i < end && (words[i] & rgb) === background) i++;
    if (i < end) hascontent[row] = 1;
  }
  return mapContent(hascontent, border, padding, scale);
}

/** Looks at the rows from `firstrow` up to `endrow`; negative ones mean the picture's own. */
export function computeGoodColumns(
  pixels: Pixels,
  dowhite = false,
  firstrow = 0,
  endrow = -1,
  border = 20,
  padding = 10,
  scale = 1,
): CropMap {
  const { width, height } = pixels;
  const words = asWords(pixels);
  const background = dowhite ? rgb : 0;
  const hascontent = new Uint8Array(width);
  const end = endrow < 0 ? height : endrow;
  for (let row = Math.max(firstrow, 0); row < end; row++) {
    const first = row * width;
    for (let column = 0; column < width; column++) {
      if ((words[first + column] & rgb) !== background) hascontent[column] = 1;
    }
  }
  return mapContent(hascontent, border, padding, scale);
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

/** Rows or columns that move together, with the gaps between them that keep their width. */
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
 * Plans a crop to the content of a picture that is magnified at the same time. A colour scale at the
 * bottom stays whole and is centred below the content, unless views reach down to it.
 */
export function planCrop(pixels: Pixels, dowhite: boolean, hascolorbar: boolean, scale = 1): Crop {
  const { width, height } = pixels;
  const border = Math.max(Math.round(0.01 * width * scale), 4);
  const padding = Math.round(border / 4);
  const rows = computeGoodRows(pixels, dowhite, border, padding, scale);
  const striptop = Math.round((1 - stripPart) * height);
  const isseparate = hascolorbar && (rows.places[striptop - 1] < 0 || rows.places[striptop] < 0);
  const contentend = isseparate ? striptop : height;
  const content = computeGoodColumns(pixels, dowhite, 0, contentend, border, padding, scale);
  const strip = isseparate
    ? computeGoodColumns(pixels, dowhite, contentend, height, border, border, scale)
    : null;
  const hasstrip = strip !== null && strip.size >= border + 10;
  const stripwidth = hasstrip ? strip.size : 0;
  const fullwidth = Math.max(content.size, stripwidth);
  const shift = Math.round((fullwidth - content.size) / 2);

  const contentrows = runsOf(rows.places, scale, 0, contentend);
  const blocks = blocksOf(contentrows, runsOf(content.places, scale), shift, 0);
  if (hasstrip) {
    const stripshift = Math.floor((fullwidth - stripwidth) / 2);
    const striprows = runsOf(rows.places, scale, contentend);
    blocks.push(...blocksOf(striprows, runsOf(strip.places, scale), stripshift, border));
  }
  return { width: fullwidth, height: rows.size + (hasstrip ? border : 0), blocks };
}
