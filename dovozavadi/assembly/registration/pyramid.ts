/** An image at several resolutions: registration looks at it from the coarsest to the finest. */
import { ImageBlock } from "../base/image";
import { IntensityRange, RobustRange } from "../base/range";
import { Options } from "./options";
import { reduce } from "./reduce";

/** Shares of the voxels that normalisation makes equally dark and equally bright. */
const DARKEST: f64 = 0.01;
const BRIGHTEST: f64 = 0.99;

/** Fewer voxels than the rest are no part of what an image shows, however bright they are. */
const RAREST: f64 = 0.999;

/**
 * Air in Hounsfield units, and how much around that it can be. CT scanners fill what lies outside
 * their round view with still lower numbers: beside these, air would look like something.
 */
const AIR: f64 = -1000;
const ABOUT_AIR: f64 = 50;

/** An image with a larger share of such voxels is a CT scan, as of a head on its table. */
const LEAST_AIR: f64 = 0.05;

/** Deviation of the smoothing, in voxels of the reduced image, for each unit of the option. */
const BLUR: f64 = 0.5;

/** Voxels that even the coarsest copy should have along the longest side, and along any. */
const LEAST: f64 = 20;
const LEAST_ACROSS: f64 = 4;

function finestSpacing(image: ImageBlock): f64 {
  const inPlane = min(image.sx, image.sy);
  return image.nz > 1 ? min(inPlane, image.sz) : inPlane;
}

function longestSide(image: ImageBlock): f64 {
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
  const range = new RobustRange(image, DARKEST, BRIGHTEST);
  // Vessels or spots in the dark can be fewer than the brightest that are usually left out: these
  // would become as bright as the noise around them.
  const rare = new RobustRange(image, DARKEST, RAREST);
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
  const most = <f64>(image.dimension(axis) - 1) / (LEAST_ACROSS - 1);
  return max(min(spacing / image.spacing(axis), most), 1);
}

/**
 * A copy with voxels of about `spacing`, smoothed by `sigma`, both in millimetres. Along axes with
 * voxels as long as that and longer it is smoothed by `least` of them: what jumps from one thick
 * slice to the next can't be followed between them.
 */
function coarsen(
  image: ImageBlock,
  volume: i32,
  spacing: f64,
  sigma: f64,
  least: f64 = 0,
  tame: bool = false,
): ImageBlock {
  return reduce(
    image,
    volume,
    factorOf(image, 0, spacing),
    factorOf(image, 1, spacing),
    factorOf(image, 2, spacing),
    max(sigma / image.sx, least),
    max(sigma / image.sy, least),
    max(sigma / image.sz, least),
    tame,
  );
}

/** A copy with about `voxels` along the longest side, or as many as the image has. */
export function overview(image: ImageBlock, voxels: f64): ImageBlock {
  const finest = finestSpacing(image);
  const spacing = max(finest, longestSide(image) / voxels);
  return coarsen(image, 0, spacing, BLUR * Math.sqrt(spacing * spacing - finest * finest));
}

/** Copies of one volume, the finest first. */
export class Pyramid {
  readonly levels: ImageBlock[] = [];

  /** Even the coarsest copy has about `least` voxels along its longest side, if the image has. */
  constructor(image: ImageBlock, volume: i32, spacing: f64, options: Options, least: f64 = LEAST) {
    const coarsest = max(spacing, longestSide(image) / least);
    const blur = BLUR * options.smoothing;
    let last = coarsen(image, volume, spacing, blur * spacing, blur, options.normalise);
    refuseEmpty(last);
    scaleIntensities(last, options.normalise);
    this.levels.push(last);
    for (let n = 1; n < options.levels; n++) {
      const next = min(2 * spacing, coarsest);
      const sigma = max(blur, BLUR) * Math.sqrt(next * next - spacing * spacing);
      last = coarsen(last, 0, next, sigma);
      this.levels.push(last);
      spacing = next;
    }
  }
}
