/** Images on new grids, through transformations or straight, and the displacements of voxels. */
import { FLOAT32, elementBytes, writeDoubles, writeFloats } from "../base/elements";
import { ImageBlock, createImage } from "../base/image";
import { SampleLine, SourceVolume, cubic, linear, nearest } from "../base/interpolate";
import { allocate } from "../base/memory";
import { Parameters } from "../base/parameters";
import { Transformation, VoxelMap } from "../base/transform";

/** Bytes for the places of a series' voxels, which are found once for all its volumes. */
const PLACES_BYTES: i32 = 1 << 28;

/** Rows that are done slice after slice before the next ones, so that the source stays in the cache. */
const BAND: i32 = 32;

/**
 * Fills every volume of `output` with `input` as seen through `map`. A series is done in stretches
 * of rows whose places fit into memory.
 */
function fillThrough(
  map: VoxelMap,
  input: ImageBlock,
  output: ImageBlock,
  interpolation: i32,
  outside: f64,
): void {
  const rows = output.ny * output.nz;
  const together = input.volumes > 1 ? max(1, min(rows, PLACES_BYTES / (20 * output.nx))) : 1;
  const places: SampleLine[] = [];
  for (let n = 0; n < together; n++) places.push(new SampleLine(output.nx));
  const source = new SourceVolume(input.type, input.nx, input.ny, input.nz);
  const values = allocate((output.nx + 4) * (source.isDouble ? 8 : 4));
  const isFloat = output.type === FLOAT32 && !source.isDouble;
  const interpolate = interpolation === 0 ? nearest : interpolation === 3 ? cubic : linear;
  if (input.volumes === 1) source.fill(input.data);

  for (let start = 0; start < rows; start += together) {
    const end = min(start + together, rows);
    for (let n = start; n < end; n++) {
      const k = sliceOf(n, output);
      const j = rowOf(n, output);
      if (input.volumes === 1 && j % BAND === 0) map.fetch(j, k, BAND, source);
      map.locate(j, k, source, places[n - start]);
    }
    for (let volume = 0; volume < input.volumes; volume++) {
      if (input.volumes > 1) source.fill(input.volumeData(volume));
      for (let n = start; n < end; n++) {
        const j = rowOf(n, output);
        const row = sliceOf(n, output) * output.ny + j;
        const to = output.volumeData(volume) + <usize>row * output.nx * elementBytes(output.type);
        // Up to three values too many may go into the next row, which is done later.
        const isDirect = isFloat && j < output.ny - 1 && output.nx >= 3;
        interpolate(source, places[n - start], isDirect ? to : values, outside);
        if (isDirect) continue;
        if (source.isDouble) writeDoubles(output.type, values, to, output.nx);
        else writeFloats(output.type, values, to, output.nx);
      }
    }
  }
}

/** Height of the band in which the n-th row to be done lies. */
function bandHeight(n: i32, image: ImageBlock): i32 {
  const first = (n / (BAND * image.nz)) * BAND;
  return min(BAND, image.ny - first);
}

function sliceOf(n: i32, image: ImageBlock): i32 {
  return (n % (BAND * image.nz)) / bandHeight(n, image);
}

function rowOf(n: i32, image: ImageBlock): i32 {
  const place = n % (BAND * image.nz);
  return (n / (BAND * image.nz)) * BAND + (place % bandHeight(n, image));
}

/** A spacing as images keep it, so that equal spacings are equal to the last digit. */
function spacingFrom(options: Parameters, axis: i32, own: f32): f32 {
  const spacing = <f32>options.element("spacing", axis, own);
  return spacing > 0 ? spacing : own;
}

/**
 * An image on another grid: each voxel takes the value at the place to which the transformation
 * takes it.
 * `dimensions` and `spacing` (the image's own) of the new grid, `interpolation` 3 (0 nearest, 1
 * linear, 3 cubic), `backgroundValue` 0 outside the image, `datatype` -1.
 */
export function resliceImageWASM(
  image: usize,
  transformation: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const output = createImage(
    options.type("datatype", input.type),
    <i32>options.element("dimensions", 0, input.nx),
    <i32>options.element("dimensions", 1, input.ny),
    <i32>options.element("dimensions", 2, input.nz),
    input.frames,
    input.components,
    spacingFrom(options, 0, input.sx),
    spacingFrom(options, 1, input.sy),
    spacingFrom(options, 2, input.sz),
  );
  const chain = new Transformation();
  chain.addBlock(transformation);
  const interpolation = options.integer("interpolation", 3);
  const outside = options.number("backgroundValue", 0);
  fillThrough(mapBetween(output, input, chain), input, output, interpolation, outside);
  return output.address;
}

function mapBetween(output: ImageBlock, input: ImageBlock, chain: Transformation): VoxelMap {
  return new VoxelMap(
    chain,
    output.nx,
    output.sx,
    output.sy,
    output.sz,
    input.sx,
    input.sy,
    input.sz,
  );
}

/** Voxels that fit on an axis at a new spacing; a tiny bit is let pass as rounding. */
function sizeAt(spacing: f32, size: i32, own: f32): f64 {
  return Math.floor((<f64>(size - 1) * own) / spacing + 0.0001) + 1;
}

/**
 * The image at a new voxel spacing, beginning at the same first voxel.
 * `spacing` (the image's own where it is missing, 0 or less), `interpolation` 1 (0 nearest, 1
 * linear, 3 cubic), `dimensions` or `dim` (as many voxels as fit into the image),
 * `backgroundValue` 0 beyond it.
 */
export function resampleImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const sx = spacingFrom(options, 0, input.sx);
  const sy = spacingFrom(options, 1, input.sy);
  const sz = spacingFrom(options, 2, input.sz);
  const sizes = options.has("dimensions") ? "dimensions" : "dim";
  const output = createImage(
    input.type,
    <i32>options.element(sizes, 0, sizeAt(sx, input.nx, input.sx)),
    <i32>options.element(sizes, 1, sizeAt(sy, input.ny, input.sy)),
    <i32>options.element(sizes, 2, sizeAt(sz, input.nz, input.sz)),
    input.frames,
    input.components,
    sx,
    sy,
    sz,
  );
  const interpolation = options.integer("interpolation", 1);
  const outside = options.number("backgroundValue", 0);
  const map = mapBetween(output, input, new Transformation());
  fillThrough(map, input, output, interpolation, outside);
  return output.address;
}

/**
 * Where a transformation takes each voxel of a grid, minus where the voxel is, in millimetres: a
 * float image whose three frames hold the x, y and z displacements.
 * `dimensions` and `spacing` (1) of the grid.
 */
export function computeDisplacementFieldWASM(
  transformation: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const options = new Parameters(parameters);
  const output = createImage(
    FLOAT32,
    <i32>options.element("dimensions", 0, 0),
    <i32>options.element("dimensions", 1, 0),
    <i32>options.element("dimensions", 2, 0),
    3,
    1,
    spacingFrom(options, 0, 1),
    spacingFrom(options, 1, 1),
    spacingFrom(options, 2, 1),
  );
  const chain = new Transformation();
  chain.addBlock(transformation);
  const map = new VoxelMap(chain, output.nx, output.sx, output.sy, output.sz);
  for (let k = 0; k < output.nz; k++) {
    for (let j = 0; j < output.ny; j++) {
      map.row(j, k);
      const row = 4 * <usize>output.nx * (k * output.ny + j);
      const y = <f64>output.sy * j;
      const z = <f64>output.sz * k;
      storeDistances(map.points, 0, output.sx, output.volumeData(0) + row, output.nx);
      storeDistances(map.points + map.bytes, y, 0, output.volumeData(1) + row, output.nx);
      storeDistances(map.points + 2 * map.bytes, z, 0, output.volumeData(2) + row, output.nx);
    }
  }
  return output.address;
}

/** Stores as floats how far a line of doubles lies from start, start + step, ... */
function storeDistances(line: usize, start: f64, step: f64, to: usize, count: i32): void {
  for (let i = 0; i < count; i++) {
    store<f32>(to + 4 * i, <f32>(load<f64>(line + 8 * i) - (start + i * step)));
  }
}
