/**
 * Diffusion tensors. A tensor image has six frames: xx, xy, xz, yy, yz and zz, in square
 * millimetres per second. An eigen system has twelve: the three eigenvalues, largest first, then x,
 * y and z of the direction of each.
 */
import { pseudoInverse, symmetricEigen } from "../base/algebra";
import { FLOAT32, UINT8, readFloats, writeFloats } from "../base/elements";
import { combineFrames, eachVoxel, imageOnGrid, maskOnGrid } from "../base/frames";
import { ImageBlock, createLike } from "../base/image";
import { MatrixBlock } from "../base/matrix";
import { allocate, allocateZeroed, release } from "../base/memory";
import { Parameters } from "../base/parameters";

/** Lower signals are raised to this share of the baseline: no tissue lets so little through. */
const LEAST_SIGNAL: f32 = 0.0001;

/**
 * Fits a tensor to the logarithms of each voxel's signals, by least squares. It is 0 outside the
 * mask.
 * `series` has one frame, and `directions` one row (x, y, z), for each weighted image. A row of
 * zeros stands for an image without weighting.
 * `bvalue` (1000) is in seconds per square millimetre. `numbaseline` (1) is how many leading frames
 * of the baseline image are averaged.
 */
export function computeDTITensorFitWASM(
  series: usize,
  baseline: usize,
  mask: usize,
  directions: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const input = new ImageBlock(series);
  const options = new Parameters(parameters);
  const bvalue = options.number("bvalue", 1000);
  const baselines = options.integer("numbaseline", 1);
  if (!(bvalue > 0)) throw new Error("The b value must be above 0.");
  if (baselines < 1) throw new Error("There must be at least one baseline image.");
  const design = designOf(new MatrixBlock(directions), input.frames, bvalue);
  const inverse = allocate(8 * 6 * input.frames);
  pseudoInverse(design, inverse, input.frames, 6);
  const region = maskOnGrid(mask, input);
  const attenuation = attenuationOf(input, imageOnGrid(baseline, input), baselines);
  return combineFrames(attenuation, inverse, 6, region).address;
}

/**
 * How much each element of the tensor adds to the attenuation: a row of six doubles for each
 * direction.
 */
function designOf(directions: MatrixBlock, frames: i32, bvalue: f64): usize {
  if (directions.rows !== frames || directions.columns !== 3) {
    throw new Error("There must be one direction of three numbers for each frame.");
  }
  const design = allocate(8 * 6 * frames);
  for (let t = 0; t < frames; t++) {
    const x = directions.get(t, 0);
    const y = directions.get(t, 1);
    const z = directions.get(t, 2);
    const square = x * x + y * y + z * z;
    const factor = square > 0 ? bvalue / square : 0;
    const row = design + 48 * t;
    store<f64>(row, factor * x * x);
    store<f64>(row, factor * 2 * x * y, 8);
    store<f64>(row, factor * 2 * x * z, 16);
    store<f64>(row, factor * y * y, 24);
    store<f64>(row, factor * 2 * y * z, 32);
    store<f64>(row, factor * z * z, 40);
  }
  checkDirections(design, frames);
  return design;
}

/**
 * Fails unless the directions determine all six elements of a tensor. Directions on one cone don't.
 */
function checkDirections(design: usize, frames: i32): void {
  const products = allocateZeroed(8 * 36);
  const values = allocate(8 * 6);
  const vectors = allocate(8 * 36);
  for (let t = 0; t < frames; t++) {
    for (let n = 0; n < 36; n++) {
      const row = design + 48 * t;
      const product = load<f64>(row + 8 * (n / 6)) * load<f64>(row + 8 * (n % 6));
      store<f64>(products + 8 * n, load<f64>(products + 8 * n) + product);
    }
  }
  symmetricEigen(products, values, vectors, 6);
  if (!(load<f64>(values, 40) > 1e-6 * load<f64>(values))) {
    throw new Error("There are too few directions, or they are too similar, to fit tensors.");
  }
}

/** The logarithm of baseline / signal; 0 where there is no baseline. */
function attenuationOf(series: ImageBlock, baseline: ImageBlock, baselines: i32): ImageBlock {
  const output = createLike(series, FLOAT32, series.frames, 1);
  const volume = series.volume;
  const mean = allocateZeroed(4 * volume);
  const values = allocate(4 * volume);
  const count = min(baselines, baseline.volumes);
  for (let n = 0; n < count; n++) {
    readFloats(baseline.type, baseline.volumeData(n), values, volume);
    for (let i: u32 = 0; i < volume; i++) {
      const sum = load<f32>(mean + 4 * i) + load<f32>(values + 4 * i) / <f32>count;
      store<f32>(mean + 4 * i, sum);
    }
  }
  for (let t = 0; t < series.frames; t++) {
    readFloats(series.type, series.volumeData(t), values, volume);
    for (let i: u32 = 0; i < volume; i++) {
      const full = load<f32>(mean + 4 * i);
      const signal = max(load<f32>(values + 4 * i), LEAST_SIGNAL * full);
      const attenuation = full > 0 ? Mathf.log(full / signal) : 0;
      store<f32>(output.volumeData(t) + 4 * i, attenuation);
    }
  }
  release(mean);
  release(values);
  return output;
}

/** Room for the tensor of which the eigen system is being computed: 3 × 3 doubles. */
const tensor = memory.data(72);

function eigenSystemOf(values: usize, results: usize, _setting: f64): void {
  for (let row = 0, next = 0; row < 3; row++) {
    for (let column = row; column < 3; column++) {
      const value = load<f64>(values + 8 * next++);
      store<f64>(tensor + 8 * (3 * row + column), value);
      store<f64>(tensor + 8 * (3 * column + row), value);
    }
  }
  symmetricEigen(tensor, results, results + 24, 3);
}

/** The eigen system of each tensor; 0 outside the mask. */
export function computeTensorEigenSystemWASM(tensors: usize, mask: usize, _debug: i32): usize {
  const input = new ImageBlock(tensors);
  if (input.volumes !== 6) throw new Error("A tensor image has six frames.");
  return eachVoxel(input, maskOnGrid(mask, input), 12, eigenSystemOf).address;
}

function readEigenSystem(block: usize): ImageBlock {
  const image = new ImageBlock(block);
  if (image.volumes !== 12) throw new Error("An eigen system has twelve frames.");
  return image;
}

/** Eigenvalues that noise has made negative count as 0. */
function invariantOf(values: usize, result: usize, mode: f64): void {
  const a = max(0, load<f64>(values));
  const b = max(0, load<f64>(values, 8));
  const c = max(0, load<f64>(values, 16));
  const mean = (a + b + c) / 3;
  const spread = (a - mean) * (a - mean) + (b - mean) * (b - mean) + (c - mean) * (c - mean);
  const size = mode === 0 ? (a * a + b * b + c * c) / 1.5 : 3 * mean * mean;
  store<f64>(result, mode === 2 ? mean : size > 0 ? Math.sqrt(spread / size) : 0);
}

/**
 * Sums up in one number how water moves in each voxel; 0 outside the mask.
 * `mode` 0: fractional anisotropy; 1: relative anisotropy; 2: mean diffusivity.
 */
export function computeDTITensorInvariantsWASM(
  eigenSystem: usize,
  mask: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const input = readEigenSystem(eigenSystem);
  const mode = new Parameters(parameters).integer("mode", 0);
  if (mode < 0 || mode > 2) throw new Error("The mode of an invariant is 0, 1 or 2.");
  return eachVoxel(input, maskOnGrid(mask, input), 1, invariantOf, mode).address;
}

/**
 * The direction of the largest eigenvalue as a colour. Opposite directions have the same colour.
 */
function colourOf(values: usize, result: usize, brightness: f64): void {
  if (!(load<f64>(values) > 0)) return;
  for (let axis: usize = 0; axis < 24; axis += 8) {
    store<f64>(result + axis, brightness * Math.abs(load<f64>(values + axis, 24)));
  }
}

/**
 * Shows the main direction of each voxel as a colour: frames of bytes for red (x), green (y) and
 * blue (z). They are multiplied by the magnitude image, for example the fractional anisotropy, and
 * by `scaling` (1). 0 outside the mask.
 */
export function computeDTIColorMapImageWASM(
  eigenSystem: usize,
  mask: usize,
  magnitude: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const input = readEigenSystem(eigenSystem);
  const brightness = 255 * new Parameters(parameters).number("scaling", 1);
  const colours = eachVoxel(input, maskOnGrid(mask, input), 3, colourOf, brightness);
  if (magnitude !== 0) multiplyFrames(colours, imageOnGrid(magnitude, input));
  const output = createLike(colours, UINT8);
  writeFloats(UINT8, colours.data, output.data, colours.length);
  return output.address;
}

function multiplyFrames(image: ImageBlock, factors: ImageBlock): void {
  const line = allocate(4 * image.volume);
  readFloats(factors.type, factors.data, line, image.volume);
  for (let n: u32 = 0; n < image.length; n++) {
    const factor = load<f32>(line + 4 * (n % image.volume));
    store<f32>(image.at(n), load<f32>(image.at(n)) * factor);
  }
}
