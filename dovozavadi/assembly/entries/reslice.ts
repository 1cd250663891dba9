/**
 * Entries that put images on new grids, with or without a transformation, and that compute
 * displacements.
 */
import { FLOAT32 } from "../base/elements";
import { ImageBlock, createImage } from "../base/image";
import { Parameters } from "../base/parameters";
import { resliceVolumes, mapBetween } from "../base/reslice";
import { Transformation, VoxelMap } from "../base/transform";

/**
 * A spacing from the parameters, rounded like those of images, so that equal ones compare as equal.
 */
function spacingFrom(options: Parameters, axis: i32, own: f32): f32 {
  const spacing = <f32>options.element("spacing", axis, own);
  return spacing > 0 ? spacing : own;
}

/**
 * Puts an image on another grid. Each new voxel takes the value at the place to which the
 * transformation maps it.
 * `dimensions` and `spacing` of the new grid (the image's own), `interpolation` 3 (0 nearest, 1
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
  resliceVolumes(mapBetween(output, input, chain), input, output, interpolation, outside);
  return output.address;
}

/** How many voxels fit on an axis with a new spacing, apart from rounding errors. */
function sizeAt(spacing: f32, size: i32, own: f32): f64 {
  return Math.floor((<f64>(size - 1) * own) / spacing + 0.0001) + 1;
}

/**
 * Gives the image another voxel spacing. The first voxel stays where it is.
 * `spacing` (the image's own if missing, 0 or less), `interpolation` 1 (0 nearest, 1 linear, 3
 * cubic), `dimensions` or `dim` (as many voxels as fit into the image), `backgroundValue` 0 beyond
 * the image.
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
  resliceVolumes(map, input, output, interpolation, outside);
  return output.address;
}

/**
 * Computes how far a transformation moves each voxel of a grid, in millimetres. The result is a
 * float image with three frames for x, y and z.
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

/** Stores, as floats, the differences between a line of doubles and start, start + step, ... */
function storeDistances(line: usize, start: f64, step: f64, to: usize, count: i32): void {
  for (let i = 0; i < count; i++) {
    store<f32>(to + 4 * i, <f32>(load<f64>(line + 8 * i) - (start + i * step)));
  }
}
