/**
 * Projects volumes along an axis onto flat images, and flat images back onto volumes. The axes of a
 * flat image are those of a slice across the rays.
 */
import {
  FLOAT32,
  elementBytes,
  fitsFloats,
  readDoubles,
  readFloats,
  writeDoubles,
  writeFloats,
} from "../base/elements";
import { maskOnGrid } from "../base/frames";
import { ImageBlock, createImage, createLike } from "../base/image";
import { linear } from "../base/interpolate";
import { allocate, allocateNumbers, release } from "../base/memory";
import { Parameters } from "../base/parameters";
import { SampleLine, SourceVolume } from "../base/sampling";
import { filterVolume, gaussianKernel } from "../base/smooth";

/** Smoothing reaches this many standard deviations. */
const RADIUS_FACTOR: f64 = 2;

/** Parallel rays through the voxels of an image, one for each pixel of a slice across them. */
class Rays {
  /** Axes of the slice. */
  readonly across: i32;
  readonly down: i32;
  /** Pixels of the slice. */
  readonly nx: i32;
  readonly ny: i32;
  /** The number of voxels on a ray, and the distance in memory from one to the next. */
  readonly length: i32;
  readonly step: i32;

  constructor(
    readonly image: ImageBlock,
    readonly axis: i32,
    readonly isIncreasing: bool,
  ) {
    this.across = axis === 0 ? 1 : 0;
    this.down = axis === 2 ? 1 : 2;
    this.nx = image.dimension(this.across);
    this.ny = image.dimension(this.down);
    this.length = image.dimension(axis);
    this.step = isIncreasing ? this.stepAlong(axis) : -this.stepAlong(axis);
  }

  stepAlong(axis: i32): i32 {
    if (axis === 0) return 1;
    return axis === 1 ? this.image.nx : this.image.nx * this.image.ny;
  }

  /** Index of the voxel where the ray of a pixel begins. */
  start(x: i32, y: i32): i32 {
    const lowest = x * this.stepAlong(this.across) + y * this.stepAlong(this.down);
    return this.isIncreasing ? lowest : lowest + (this.length - 1) * this.stepAlong(this.axis);
  }

  /**
   * How many voxels of a ray lie before the object. The object consists of the marked voxels, or
   * without marks of those above the threshold.
   */
  before(start: i32, voxels: usize, threshold: f32, object: usize): i32 {
    let at = start;
    for (let n = 0; n < this.length; n++) {
      const isObject =
        object !== 0 ? load<u8>(object + at) !== 0 : load<f32>(voxels + 4 * at) > threshold;
      if (isObject) return n;
      at += this.step;
    }
    return this.length;
  }

  /**
   * How much the surface at a voxel faces the rays: 1 when it is perpendicular to them, 0 when it
   * is parallel.
   */
  facing(voxel: i32, smooth: usize): f64 {
    let square: f64 = 0;
    let along: f64 = 0;
    for (let axis = 0; axis < 3; axis++) {
      const step = this.stepAlong(axis);
      const size = this.image.dimension(axis);
      const index = (voxel / step) % size;
      const below = index > 0 ? 1 : 0;
      const above = index < size - 1 ? 1 : 0;
      if (below + above === 0) continue;
      const low = load<f32>(smooth + 4 * (voxel - below * step));
      const high = load<f32>(smooth + 4 * (voxel + above * step));
      const slope = <f64>(high - low) / (<f64>(below + above) * this.image.spacing(axis));
      square += slope * slope;
      if (axis === this.axis) along = Math.abs(slope);
    }
    return square > 0 ? along / Math.sqrt(square) : 1;
  }
}

function readAxis(options: Parameters, automatic: i32): i32 {
  const axis = options.integer("axis", -1);
  if (axis < -1 || axis > 2) throw new Error("An axis is 0, 1, 2, or -1 for a fitting one.");
  return axis === -1 ? automatic : axis;
}

/** Reads whether rays run towards higher indices. */
function readDirection(options: Parameters, axis: i32): bool {
  // With `lps` the caller has inverted `flip`, as x and y run the other way. That must not affect
  // z.
  const isInverted = options.boolean("lps", false) && axis === 2;
  return options.boolean("flip", false) !== isInverted;
}

function readWindow(options: Parameters): i32 {
  const window = options.integer("window", options.integer("windowsize", 5));
  if (window < 1) throw new Error("The window must hold at least one voxel.");
  return window;
}

/** The axis along which an image is shortest, in millimetres. */
function thinnestAxis(image: ImageBlock): i32 {
  let thinnest = 0;
  for (let axis = 1; axis < 3; axis++) {
    const extent = <f32>image.dimension(axis) * image.spacing(axis);
    if (extent < <f32>image.dimension(thinnest) * image.spacing(thinnest)) thinnest = axis;
  }
  return thinnest;
}

/** A volume as floats, smoothed with a standard deviation in voxels. */
function floatsOf(image: ImageBlock, volume: i32, sigma: f64 = 0): usize {
  const result = allocateNumbers(image.volume, 4);
  const kernel = gaussianKernel(max(0, sigma), RADIUS_FACTOR);
  const from = image.volumeData(volume);
  filterVolume(image.type, from, result, image.nx, image.ny, image.nz, kernel, kernel, kernel);
  return result;
}

/**
 * Projects an image along an axis. Each pixel is the highest value on its ray, or the mean of the
 * first voxels of the object, darker where its surface turns away.
 * `domip` true: take the highest value; ignored with a mask.
 * `axis` -1: the axis of the rays; -1 stands for the thinnest one.
 * `flip` false: whether rays run towards higher indices.
 * `sigma` 1: smoothing before the projection, in voxels.
 * `gradsigma` 1: smoothing for the shading, in voxels; 0 turns shading off.
 * `threshold` 0.05: voxels above it belong to the object.
 * `window` or `windowsize` 5: how many voxels are averaged.
 * `lps` false: whether the caller has inverted `flip` because x and y run the other way.
 */
export function projectImageWASM(image: usize, mask: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const axis = readAxis(options, thinnestAxis(input));
  const rays = new Rays(input, axis, readDirection(options, axis));
  const output = createImage(
    input.type,
    rays.nx,
    rays.ny,
    1,
    input.frames,
    input.components,
    input.spacing(rays.across),
    input.spacing(rays.down),
    input.spacing(axis),
  );
  if (mask === 0 && options.boolean("domip", true)) {
    projectHighest(rays, options.number("sigma", 1), output);
  } else {
    projectSurface(rays, maskOnGrid(mask, input), options, output);
  }
  return output.address;
}

function projectHighest(rays: Rays, sigma: f64, output: ImageBlock): void {
  const input = rays.image;
  for (let volume = 0; volume < input.volumes; volume++) {
    // Without smoothing no copy is made, as there may be no room for it.
    const smooth = sigma > 0 ? floatsOf(input, volume, sigma) : 0;
    const type = smooth !== 0 ? FLOAT32 : input.type;
    const voxels = smooth !== 0 ? smooth : input.volumeData(volume);
    const to = output.volumeData(volume);
    if (fitsFloats(type)) storeHighest<f32>(rays, type, voxels, output.type, to);
    else storeHighest<f64>(rays, type, voxels, output.type, to);
    release(smooth);
  }
}

/**
 * Stores the highest value on each ray. Reads the voxels in storage order, as numbers of type T.
 */
function storeHighest<T>(rays: Rays, type: u32, voxels: usize, toType: u32, to: usize): void {
  const nx = rays.image.nx;
  const ny = rays.image.ny;
  const count = rays.nx * rays.ny;
  const pixels = allocate(sizeof<T>() * count);
  for (let n = 0; n < count; n++) store<T>(pixels + sizeof<T>() * n, <T>-Infinity);
  const line = allocate(sizeof<T>() * nx);
  for (let row = 0; row < ny * rays.image.nz; row++) {
    const from = voxels + <usize>row * nx * elementBytes(type);
    if (sizeof<T>() === 4) readFloats(type, from, line, nx);
    else readDoubles(type, from, line, nx);
    // A ray along x passes through a whole row, other rays through one voxel of it.
    const step = rays.axis === 0 ? 0 : sizeof<T>();
    const first = rays.axis === 0 ? row : nx * (rays.axis === 1 ? row / ny : row % ny);
    let pixel = pixels + sizeof<T>() * first;
    for (let i = 0; i < nx; i++) {
      store<T>(pixel, max(load<T>(pixel), load<T>(line + sizeof<T>() * i)));
      pixel += step;
    }
  }
  if (sizeof<T>() === 4) writeFloats(toType, pixels, to, count);
  else writeDoubles(toType, pixels, to, count);
  release(line);
  release(pixels);
}

/**
 * Projects the surface of the object: the voxels marked in `object`, or without marks those above
 * the threshold.
 */
function projectSurface(rays: Rays, object: usize, options: Parameters, output: ImageBlock): void {
  const input = rays.image;
  const sigma = options.number("sigma", 1);
  const shadingSigma = options.number("gradsigma", 1);
  const threshold = <f32>options.number("threshold", 0.05);
  const window = readWindow(options);
  const line = allocate(4 * rays.nx);
  for (let volume = 0; volume < input.volumes; volume++) {
    const voxels = floatsOf(input, volume, sigma);
    const smooth = shadingSigma > 0 ? floatsOf(input, volume, shadingSigma) : 0;
    for (let y = 0; y < rays.ny; y++) {
      for (let x = 0; x < rays.nx; x++) {
        const start = rays.start(x, y);
        const before = rays.before(start, voxels, threshold, object);
        const first = start + before * rays.step;
        let value = mean(voxels, first, rays.step, min(window, rays.length - before));
        if (smooth !== 0 && before < rays.length) value *= rays.facing(first, smooth);
        store<f32>(line + 4 * x, <f32>value);
      }
      writeFloats(output.type, line, output.at((volume * rays.ny + y) * rays.nx), rays.nx);
    }
    release(voxels);
    release(smooth);
  }
}

/** The mean of some voxels of a ray; 0 for no voxels. */
function mean(voxels: usize, start: i32, step: i32, count: i32): f64 {
  let sum: f64 = 0;
  for (let n = 0; n < count; n++) sum += load<f32>(voxels + 4 * (start + n * step));
  return count > 0 ? sum / count : 0;
}

/** Finds the axis across which the slices of an image have the size of a flat image. */
function axisAcross(flat: ImageBlock, image: ImageBlock): i32 {
  for (let axis = 0; axis < 3; axis++) {
    const isFitting =
      image.dimension(axis === 0 ? 1 : 0) === flat.nx &&
      image.dimension(axis === 2 ? 1 : 2) === flat.ny;
    if (isFitting) return axis;
  }
  return 0;
}

/**
 * Projects a flat image back onto the surface of the object in a volume. Each ray copies its pixel
 * into the first voxels of the object; all others are 0. Both images begin at the same corner.
 * `axis` -1: the axis of the rays; -1 stands for the one across which slices have the flat image's
 * size.
 * `flip` false: whether rays run towards higher indices.
 * `flipy` false: whether the flat image is upside down.
 * `threshold` 0.05: voxels above it belong to the object.
 * `window` or `windowsize` 5: how many voxels are filled.
 * `lps` false: as in `projectImageWASM`.
 */
export function backProjectImageWASM(
  image: usize,
  picture: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const input = new ImageBlock(image);
  const flat = new ImageBlock(picture);
  if (flat.nz !== 1) throw new Error("The second image must be a single slice.");
  const options = new Parameters(parameters);
  const axis = readAxis(options, axisAcross(flat, input));
  const rays = new Rays(input, axis, readDirection(options, axis));
  const isUpsideDown = options.boolean("flipy", false);
  const threshold = <f32>options.number("threshold", 0.05);
  const window = readWindow(options);

  const pixels = new SourceVolume(FLOAT32, flat.nx, flat.ny, 1);
  pixels.fill(floatsOf(flat, 0));
  const places = new SampleLine(rays.nx);
  const line = allocate(4 * (rays.nx + 4));
  const voxels = floatsOf(input, 0);
  const filled = allocateNumbers(input.volume, 4);
  memory.fill(filled, 0, 4 * input.volume);
  for (let y = 0; y < rays.ny; y++) {
    const height = (<f64>y * input.spacing(rays.down)) / flat.sy;
    const row = isUpsideDown ? flat.ny - 1 - height : height;
    const step = <f64>input.spacing(rays.across) / flat.sx;
    places.alongLine(pixels, rays.nx, 0, row, 0, step, 0, 0);
    linear(pixels, places, line, 0);
    for (let x = 0; x < rays.nx; x++) {
      const start = rays.start(x, y);
      const before = rays.before(start, voxels, threshold, 0);
      const end = before + min(window, rays.length - before);
      for (let n = before; n < end; n++) {
        store<f32>(filled + 4 * (start + n * rays.step), load<f32>(line + 4 * x));
      }
    }
  }

  const output = createLike(input, flat.type, 1, 1);
  writeFloats(output.type, filled, output.data, output.volume);
  return output.address;
}
