/**
 * Prepares images for registration, which compares them at several resolutions, the coarsest first.
 */
import { ImageBlock } from "../base/image";
import { IntensityRange, RobustRange } from "../base/range";
import { WILD } from "./limits";
import { Options } from "./options";
import { reduce } from "./reduce";

/** Normalisation makes this share of the voxels equally dark, and as many equally bright. */
const EXTREME: f64 = 0.01;

/**
 * Air in Hounsfield units, and by how much its voxels vary. CT scanners fill the area outside their
 * round field of view with even lower numbers, beside which air would look like tissue.
 */
const AIR: f64 = -1000;
const ABOUT_AIR: f64 = 50;

/** An image with a larger share of voxels like air is a CT scan, as of a head on its table. */
const LEAST_AIR: f64 = 0.05;

/**
 * The standard deviation of the smoothing, in voxels of the reduced image, when the option is 1.
 * With twice as much, thick slices can't be placed exactly, and neither can a child's head
 * (`template < head-t1-reshaped`, smaller).
 */
const BLUR: f64 = 0.5;

/**
 * How many voxels the coarsest level has along the image's longest side. With fewer, a search finds
 * the right place from farther away. But a brain must still be told from the scalp around it, also
 * in a few slices.
 */
const VOXELS: f64 = 50;

/** With fewer voxels than this along its longest side, an image shows nothing. */
export const LEAST: f64 = 20;

function finestSpacing(image: ImageBlock): f64 {
  const inPlane = min(image.sx, image.sy);
  return image.nz > 1 ? min(inPlane, image.sz) : inPlane;
}

export function longestSide(image: ImageBlock): f64 {
  const inPlane = max(<f64>image.sx * image.nx, <f64>image.sy * image.ny);
  return max(inPlane, <f64>image.sz * image.nz);
}

/**
 * The spacing at which both images are compared. It is no finer than either image's own, and fine
 * enough to show something.
 */
export function workingSpacing(a: ImageBlock, b: ImageBlock, resolution: f64): f64 {
  if (min(min(a.nx, a.ny), min(b.nx, b.ny)) < 2) {
    throw new Error("Images to register need at least two voxels along x and y.");
  }
  const wanted = resolution * min(finestSpacing(a), finestSpacing(b));
  const most = min(longestSide(a), longestSide(b)) / LEAST;
  return max(min(wanted, most), max(finestSpacing(a), finestSpacing(b)));
}

function showsAir(image: ImageBlock): bool {
  let air: f64 = 0;
  for (let at = image.data, end = at + ((<usize>image.volume) << 2); at < end; at += 4) {
    if (Math.abs(load<f32>(at) - AIR) < ABOUT_AIR) air++;
  }
  return air > LEAST_AIR * image.volume;
}

/** The range of a volume's intensities, apart from outliers. */
function usualRange(image: ImageBlock): IntensityRange {
  const range = new RobustRange(image, EXTREME, 1 - EXTREME);
  // Vessels, or spots in the dark, can be fewer than the brightest voxels that are usually left
  // out. Without this they would be as bright as the noise around them.
  const rare = new RobustRange(image, EXTREME, 1 - WILD);
  range.high += max(0, rare.high - range.high - (range.high - range.low));
  if (range.low < AIR - ABOUT_AIR && range.high > AIR && showsAir(image)) range.low = AIR;
  return range.high > range.low ? range : new IntensityRange(image);
}

/** Scales the intensities of a volume of floats to 0 to `top`. */
export function scaleIntensities(image: ImageBlock, normalise: bool, top: f32 = 1): void {
  const range = normalise ? usualRange(image) : new IntensityRange(image);
  const low = <f32>range.low;
  const span = <f32>(range.high - range.low);
  const scale = span > 0 ? top / span : 0;
  for (let at = image.data, end = at + ((<usize>image.volume) << 2); at < end; at += 4) {
    store<f32>(at, min(max(scale * (load<f32>(at) - low), 0), top));
  }
}

/**
 * Refuses an image without any content. Every place would fit it, and one would be returned as the
 * result.
 */
function refuseEmpty(image: ImageBlock): void {
  const range = new IntensityRange(image);
  // Smoothing leaves rounding errors.
  if (range.high - range.low > 1e-5 * max(Math.abs(range.low), Math.abs(range.high))) return;
  throw new Error("An image to register has the same intensity everywhere.");
}

/** How much the voxels on an axis can be enlarged without leaving only one. */
function factorOf(image: ImageBlock, axis: i32, spacing: f64): f64 {
  return max(min(spacing / image.spacing(axis), <f64>(image.dimension(axis) - 1)), 1);
}

/**
 * Makes a copy with voxels of about `spacing`, smoothed by `sigma`; both are in millimetres. Axes
 * whose voxels are at least that long are smoothed by `least` voxels. Without that, no search could
 * follow the jumps between thick slices.
 */
function coarsen(
  image: ImageBlock,
  spacing: f64,
  sigma: f64,
  least: f64 = 0,
  tame: bool = false,
): ImageBlock {
  return reduce(
    image,
    0,
    factorOf(image, 0, spacing),
    factorOf(image, 1, spacing),
    factorOf(image, 2, spacing),
    max(sigma / image.sx, least),
    max(sigma / image.sy, least),
    max(sigma / image.sz, least),
    tame,
  );
}

/** Makes a copy of the coarsest level's size, for searches from far away. */
export function overview(image: ImageBlock): ImageBlock {
  const finest = finestSpacing(image);
  const spacing = max(finest, longestSide(image) / VOXELS);
  return coarsen(image, spacing, BLUR * Math.sqrt(spacing * spacing - finest * finest));
}

/** Prepares the first volume for the finest level, with voxels of about `spacing`. */
export function prepare(image: ImageBlock, spacing: f64, options: Options): ImageBlock {
  const blur = BLUR * options.smoothing;
  const copy = coarsen(image, spacing, blur * spacing, blur, options.normalise);
  refuseEmpty(copy);
  scaleIntensities(copy, options.normalise);
  return copy;
}

/** Makes the copies for all levels, from fine to coarse. */
export function buildPyramid(image: ImageBlock, spacing: f64, options: Options): ImageBlock[] {
  const coarsest = max(spacing, longestSide(image) / VOXELS);
  const levels = [prepare(image, spacing, options)];
  for (let n = 1; n < options.levels; n++) {
    const next = min(2 * spacing, coarsest);
    const sigma = BLUR * max(options.smoothing, 1) * Math.sqrt(next * next - spacing * spacing);
    levels.push(coarsen(levels[n - 1], next, sigma));
    spacing = next;
  }
  return levels;
}
