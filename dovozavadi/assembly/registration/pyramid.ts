/** An image at several resolutions: registration looks at it from the coarsest to the finest. */
import { ImageBlock } from "../base/image";
import { IntensityRange, RobustRange } from "../base/range";
import { Options } from "./options";
import { reduce } from "./reduce";

/** Shares of the voxels that normalisation makes equally dark and equally bright. */
const DARKEST: f64 = 0.01;
const BRIGHTEST: f64 = 0.99;

/** Deviation of the smoothing, in voxels of the reduced image, for each unit of the option. */
const BLUR: f64 = 0.5;

/** Voxels along the longest side that the coarsest copy should keep. */
const LEAST: f64 = 20;

function finestSpacing(image: ImageBlock): f64 {
  const inPlane = min(image.sx, image.sy);
  return image.nz > 1 ? min(inPlane, image.sz) : inPlane;
}

/** Both images are looked at with the same voxels, which are no finer than either has. */
export function workingSpacing(a: ImageBlock, b: ImageBlock, resolution: f64): f64 {
  const finer = min(finestSpacing(a), finestSpacing(b));
  return max(resolution * finer, max(finestSpacing(a), finestSpacing(b)));
}

function longestSide(image: ImageBlock): f64 {
  const inPlane = max(<f64>image.sx * image.nx, <f64>image.sy * image.ny);
  return max(inPlane, <f64>image.sz * image.nz);
}

/** Brings the intensities to 0 to 1. */
export function scaleIntensities(image: ImageBlock, normalise: bool): void {
  let range = new IntensityRange(image);
  if (normalise) {
    const robust = new RobustRange(image, DARKEST, BRIGHTEST);
    if (robust.high > robust.low) range = robust;
  }
  const low = f32x4.splat(<f32>range.low);
  const scale = f32x4.splat(range.high > range.low ? <f32>(1 / (range.high - range.low)) : 0);
  const zero = f32x4.splat(0);
  const one = f32x4.splat(1);
  for (let at = image.data, end = at + ((<usize>image.volume) << 2); at < end; at += 16) {
    const four = f32x4.mul(scale, f32x4.sub(v128.load(at), low));
    v128.store(at, f32x4.pmin(one, f32x4.pmax(zero, four)));
  }
}

/** A copy with voxels of about `spacing`, smoothed by `sigma`, both in millimetres. */
function coarsen(image: ImageBlock, volume: i32, spacing: f64, sigma: f64): ImageBlock {
  return reduce(
    image,
    volume,
    max(1, spacing / image.sx),
    max(1, spacing / image.sy),
    max(1, spacing / image.sz),
    sigma / image.sx,
    sigma / image.sy,
    sigma / image.sz,
  );
}

/** Copies of one volume, the finest first. */
export class Pyramid {
  readonly levels: ImageBlock[] = [];

  constructor(image: ImageBlock, volume: i32, spacing: f64, options: Options) {
    const coarsest = max(spacing, longestSide(image) / LEAST);
    const blur = BLUR * options.smoothing;
    let last = coarsen(image, volume, spacing, blur * spacing);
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
