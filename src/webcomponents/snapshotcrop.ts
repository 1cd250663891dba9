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

/** Closes the gaps in the content up to `padding`, and leaves a `border` around it. */
function mapContent(hascontent: Uint8Array, border: number, padding: number): CropMap {
  const places = new Int32Array(hascontent.length).fill(-1);
  let offset = border;
  let kept = 0;
  let size = 0;
  for (let i = 0; i < hascontent.length; i++) {
    if (!hascontent[i]) continue;
    if (i > 0 && !hascontent[i - 1]) offset += padding;
    places[i] = kept + offset;
    kept++;
    size = i === 0 ? kept : places[i] + 1;
  }
  return { size: size + border, places };
}

export function computeGoodRows(
  pixels: Pixels,
  dowhite = false,
  border = 20,
  padding = 10,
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
  return mapContent(hascontent, border, padding);
}

/** Looks at the rows from `firstrow` up to `endrow`; negative ones mean the picture's own. */
export function computeGoodColumns(
  pixels: Pixels,
  dowhite = false,
  firstrow = 0,
  endrow = -1,
  border = 20,
  padding = 10,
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
  return mapContent(hascontent, border, padding);
}

/** A block that moves as a whole, in pixels. */
export interface MovedBlock {
  from: { x: number; y: number };
  to: { x: number; y: number };
  width: number;
  height: number;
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

/** Neighbours that stay neighbours. */
function runsOf(places: Int32Array, first = 0, end = places.length): Run[] {
  const runs: Run[] = [];
  for (let i = first; i < end; i++) {
    if (places[i] < 0) continue;
    const last = runs.at(-1);
    if (last && i > first && places[i - 1] >= 0) last.length++;
    else runs.push({ from: i, to: places[i], length: 1 });
  }
  return runs;
}

function blocksOf(rows: Run[], columns: Run[], shiftx: number, shifty: number): MovedBlock[] {
  return rows.flatMap((row) =>
    columns.map((column) => ({
      from: { x: column.from, y: row.from },
      to: { x: column.to + shiftx, y: row.to + shifty },
      width: column.length,
      height: row.length,
    })),
  );
}

/** The part of a viewer's height above its colour scale. */
const contentPart = 0.91;

/** Plans a crop to the content; a colour scale at the bottom stays whole and is centred below it. */
export function planCrop(pixels: Pixels, dowhite: boolean, hascolorbar: boolean): Crop {
  const { width, height } = pixels;
  const border = Math.max(Math.round(0.01 * width), 4);
  const padding = Math.round(border / 4);
  const rows = computeGoodRows(pixels, dowhite, border, padding);
  const contentend = hascolorbar ? Math.round(contentPart * height) : height;
  const content = computeGoodColumns(pixels, dowhite, 0, contentend, border, padding);
  const strip = hascolorbar
    ? computeGoodColumns(pixels, dowhite, contentend, height, border, border)
    : null;
  const hasstrip = strip !== null && strip.size >= border + 10;
  const stripwidth = hasstrip ? strip.size : 0;
  const fullwidth = Math.max(content.size, stripwidth);
  const shift = Math.round((fullwidth - content.size) / 2);

  const blocks = blocksOf(runsOf(rows.places, 0, contentend), runsOf(content.places), shift, 0);
  if (hasstrip) {
    const stripshift = Math.floor((fullwidth - stripwidth) / 2);
    const striprows = runsOf(rows.places, contentend);
    blocks.push(...blocksOf(striprows, runsOf(strip.places), stripshift, border));
  }
  return { width: fullwidth, height: rows.size + (hasstrip ? border : 0), blocks };
}
