/** Images on new grids, through transformations or straight, and the displacements of voxels. */
import { FLOAT32 } from "../base/elements";
import { ImageBlock, createImage } from "../base/image";
import { Parameters } from "../base/parameters";
import { fillThrough, mapBetween } from "../base/reslice";
import { Transformation, VoxelMap } from "../base/transform";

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
