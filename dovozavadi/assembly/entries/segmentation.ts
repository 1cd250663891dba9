/** Labels for the voxels of an image by their intensities, and smoother labels. */
import { CHUNK, Chunks } from "../base/chunks";
import { FLOAT32, INT16, readFloats } from "../base/elements";
import { ImageBlock, createImage, createLike } from "../base/image";
import { Parameters } from "../base/parameters";
import { IntensityRange, RobustRange } from "../base/range";
import { Classes, Histogram } from "../segmentation/classes";
import { IntensityField } from "../segmentation/intensityfield";
import { LabelField } from "../segmentation/labelfield";
import { ObjectmapField } from "../segmentation/objectmapfield";

/** A robust range leaves out this share of the voxels at either end. */
const OUTLIERS: f64 = 0.001;

/** Sweeps over the labels until an iteration changes fewer than `convergence` percent of them. */
function settle(
  field: LabelField,
  iterations: i32,
  sweeps: i32,
  convergence: f64,
  debug: i32,
): void {
  for (let n = 1; n <= min(iterations, 1000); n++) {
    let changed: f64 = 0;
    for (let sweep = 0; sweep < min(sweeps, 50); sweep++) changed += field.sweep();
    if (debug > 0) console.log(`Iteration ${n} changed ${changed} % of the labels.`);
    if (changed < convergence) return;
  }
}

/** The chosen volume as an image of its own. */
function createVolume(image: ImageBlock, type: u32): ImageBlock {
  return createImage(type, image.nx, image.ny, image.nz, 1, 1, image.sx, image.sy, image.sz);
}

export function segmentImageWASM(image: usize, parameters: usize, debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const count = options.integer("numclasses", 3);
  const bins = options.integer("numbins", 256);
  if (count < 2 || count > 100 || bins < count || bins > 4096) {
    throw new Error("Takes 2 to 100 classes, and as many bins or more, up to 4096.");
  }
  const volume = createVolume(input, FLOAT32);
  const index = input.volumeIndex(options.integer("frame", 0), options.integer("component", 0));
  readFloats(input.type, input.volumeData(index), volume.data, input.volume);

  const range = options.boolean("robust", true)
    ? new RobustRange(volume, OUTLIERS, 1 - OUTLIERS)
    : new IntensityRange(volume);
  let end = -Infinity;
  if (count > 2) {
    end = new Histogram(volume, range.low, range.high, bins, false).endOfBackground;
  }
  const low = max(range.low, end);
  const smooth = options.boolean("smoothhisto", true);
  const histogram = new Histogram(volume, low, range.high, bins, smooth);
  const classes = new Classes(histogram, count);
  if (debug > 0) console.log(`Means of the classes: ${classes.means.join(", ")}`);

  // While labels are smoothed, an empty background has its own, below that of the darkest class.
  const first = end > -Infinity ? 1 : 0;
  const smoothness = options.number("smoothness", 0);
  const field = new IntensityField(volume, first + count, smoothness);
  for (let at: usize = 0; at < volume.volume; at++) {
    const value = load<f32>(volume.data + 4 * at);
    const label = value > end ? first + classes.nearest(value) : 0;
    store<i16>(field.labels + 2 * at, <i16>label);
  }
  if (smoothness > 0) {
    field.learn(options.number("maxsigmaratio", 0.2), options.number("noisesigma2", 0));
    const iterations = options.integer("mrfiterations", 8);
    const sweeps = options.integer("internaliterations", 4);
    settle(field, iterations, sweeps, options.number("mrfconvergence", 0.2), debug);
  }
  const result = createVolume(input, INT16);
  for (let at: usize = 0; at < 2 * <usize>volume.volume; at += 2) {
    store<i16>(result.data + at, <i16>max(load<i16>(field.labels + at) - first, 0));
  }
  return result.address;
}

export function regularizeObjectmapWASM(image: usize, parameters: usize, debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const result = createLike(input, INT16);
  const chunks = new Chunks<f64>(input);
  for (let start: u32 = 0; start < input.length; start += CHUNK) {
    const count = min(CHUNK, input.length - start);
    const from = chunks.read(start, count);
    for (let n: u32 = 0; n < count; n++) {
      const label = min(max(load<f64>(from + 8 * n), -32768), 32767);
      store<i16>(result.at(start + n), <i16>label);
    }
  }
  const field = new ObjectmapField(result, result.data, options.number("smoothness", 2));
  const iterations = options.integer("iterations", 8);
  const sweeps = options.integer("internaliterations", 4);
  settle(field, iterations, sweeps, options.number("convergence", 0.2), debug);
  memory.copy(result.data, field.labels, 2 * result.volume);
  return result.address;
}
