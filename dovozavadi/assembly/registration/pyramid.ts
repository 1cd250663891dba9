/** An image at several resolutions: registration looks at it from the coarsest to the finest. */
import { ImageBlock } from "../base/image";
import { IntensityRange, RobustRange } from "../base/range";
import { WILD } from "./limits";
import { Options } from "./options";
import { reduce } from "./reduce";

/** Share of the voxels that normalisation makes equally dark; as many become equally bright. */
const EXTREME: f64 = 0.01;

/**
 * Air in Hounsfield units, and how much around that it can be. CT scanners fill what lies outside
 * their round view with still lower numbers: beside these, air would look like something.
 */
const AIR: f64 = -1000;
const ABOUT_AIR: f64 = 50;

/** An image with a larger share of such voxels is a CT scan, as of a head on its table. */
const LEAST_AIR: f64 = 0.05;

/**
 * Deviation of the smoothing, in voxels of the reduced image, for each unit of the option. With twice
 * as much, thick slices can't be placed exactly, nor a child's head
 * (`template < head-t1-reshaped`, smaller).
 */
const BLUR: f64 = 0.5;

/**
 * Voxels along the longest side of the coarsest level: the fewer, the farther away the right place
 * can be felt; but a brain has to be told from the scalp around it, also in a few slices.
 */
const VOXELS: f64 = 50;

/** With fewer along its longest side an image shows nothing, however coarse it is to be. */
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
 * Both images are looked at with the same voxels, which are no finer than either has, and small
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

/** Where a volume of floats has its intensities, but for a few wild ones. */
function usualRange(image: ImageBlock): IntensityRange {
  const range = new RobustRange(image, EXTREME, 1 - EXTREME);
  // Vessels or spots in the dark can be fewer than the brightest that are usually left out: these
  // would become as bright as the noise around them.
  const rare = new RobustRange(image, EXTREME, 1 - WILD);
  range.high += max(0, rare.high - range.high - (range.high - range.low));
  if (range.low < AIR - ABOUT_AIR && range.high > AIR && showsAir(image)) range.low = AIR;
  return range.high > range.low ? range : new IntensityRange(image);
}

/** Brings the intensities of a volume of floats to 0 to `top`. */
export function scaleIntensities(image: ImageBlock, normalise: bool, top: f32 = 1): void {
  const range = normalise ? usualRange(image) : new IntensityRange(image);
  const low = <f32>range.low;
  const span = <f32>(range.high - range.low);
  const scale = span > 0 ? top / span : 0;
  for (let at = image.data, end = at + ((<usize>image.volume) << 2); at < end; at += 4) {
    store<f32>(at, min(max(scale * (load<f32>(at) - low), 0), top));
  }
}

/** Where nothing can be seen any place would do, and the result would look like one. */
function refuseEmpty(image: ImageBlock): void {
  const range = new IntensityRange(image);
  // Smoothing rounds.
  if (range.high - range.low > 1e-5 * max(Math.abs(range.low), Math.abs(range.high))) return;
  throw new Error("An image to register has the same intensity everywhere.");
}

/** How much further apart voxels can lie on an axis without making it flat. */
function factorOf(image: ImageBlock, axis: i32, spacing: f64): f64 {
  return max(min(spacing / image.spacing(axis), <f64>(image.dimension(axis) - 1)), 1);
}

/**
 * A copy with voxels of about `spacing`, smoothed by `sigma`, both in millimetres. Along axes with
 * voxels as long as that and longer it is smoothed by `least` of them: what jumps from one thick
 * slice to the next can't be followed between them.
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

/** A copy of the coarsest level's size, for searches from far away. */
export function overview(image: ImageBlock): ImageBlock {
  const finest = finestSpacing(image);
  const spacing = max(finest, longestSide(image) / VOXELS);
  return coarsen(image, spacing, BLUR * Math.sqrt(spacing * spacing - finest * finest));
}

/** A copy of the first volume for the finest level, with voxels of about `spacing`. */
export function prepare(image: ImageBlock, spacing: f64, options: Options): ImageBlock {
  const blur = BLUR * options.smoothing;
  const copy = coarsen(image, spacing, blur * spacing, blur, options.normalise);
  refuseEmpty(copy);
  scaleIntensities(copy, options.normalise);
  return copy;
}

/** A prepared copy and ever coarser ones. */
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
