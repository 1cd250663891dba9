/** Segments images by their intensities, and smooths labels. */
import { CHUNK, Chunks } from "../base/chunks";
import { FLOAT32, INT16, readFloats } from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { release } from "../base/memory";
import { Parameters } from "../base/parameters";
import { IntensityRange, RobustRange } from "../base/range";
import { Classes } from "../segmentation/classes";
import { Histogram, Piece, surprise } from "../segmentation/histogram";
import { IntensityField } from "../segmentation/intensityfield";
import { LabelField } from "../segmentation/labelfield";
import { takeBack, withMargin } from "../segmentation/margin";
import { ObjectmapField } from "../segmentation/objectmapfield";

/** A robust range leaves out this share of the voxels at each end. */
const OUTLIERS: f64 = 0.001;

/** Smooths the labels until an iteration changes fewer than `convergence` percent of them. */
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

/**
 * Cuts the histogram into a piece for each class. If there is one piece more than `count`, the
 * first one is an empty background, which forms the darkest class together with the second.
 */
function findPieces(volume: ImageBlock, count: i32, options: Parameters): Piece[] {
  const bins = options.integer("numbins", 256);
  if (count < 2 || count > 100 || bins < count || bins > 4096) {
    throw new Error("Choose 2 to 100 classes, and at least as many bins, up to 4096.");
  }
  const whole = new IntensityRange(volume);
  let low = whole.low;
  let high = whole.high;
  if (options.boolean("robust", true)) {
    const usual = new RobustRange(volume, OUTLIERS, 1 - OUTLIERS);
    low = usual.low;
    high = min(usual.high + usual.binWidth, high);
  }
  const smooth = options.boolean("smoothhisto", true);
  const histogram = new Histogram(volume, low, high, bins, smooth);
  const levels = histogram.pieces(count);
  const end = count > 2 && !areClear(levels, count) ? histogram.background : 0;
  if (end === 0) return levels;
  const background = [histogram.piece(0, end)];
  const rest = new Histogram(volume, histogram.edge(end), high, bins, smooth);
  const alone = background.concat(rest.pieces(count - 1));
  const joined = background.concat(rest.pieces(count));
  const isAlone = alone.length === count;
  if (joined.length > count && !(isAlone && standsAlone(alone, joined))) return joined;
  return isAlone ? alone : levels;
}

/** Whether there are as many levels as wanted, with hardly any voxels between them. */
function areClear(levels: Piece[], count: i32): bool {
  for (let n = 1; n < levels.length; n++) {
    if (!levels[n - 1].standsApartFrom(levels[n])) return false;
  }
  return levels.length === count;
}

/**
 * Whether an empty background gets a class of its own. With three classes it never does, as it
 * would take one away from the three tissues of a brain. With more classes it does, unless the
 * noise that it leaves over would then form another class.
 */
function standsAlone(alone: Piece[], joined: Piece[]): bool {
  const darkest = joined[0].joinedWith(joined[1]);
  return alone.length > 3 && surprise(alone) < surprise([darkest].concat(joined.slice(2)));
}

export function segmentImageWASM(image: usize, parameters: usize, debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const index = input.volumeIndex(options.integer("frame", 0), options.integer("component", 0));
  const volume = createLike(input, FLOAT32, 1, 1);
  readFloats(input.type, input.volumeData(index), volume.data, input.volume);

  const count = options.integer("numclasses", 3);
  const pieces = findPieces(volume, count, options);
  for (let n = 0; debug > 0 && n < pieces.length; n++) {
    console.log(`A class of ${pieces[n].count} voxels around ${pieces[n].mean}`);
  }
  const leastRatio = options.number("maxsigmaratio", 0.2);
  const classes = new Classes(pieces, leastRatio, options.number("noisesigma2", 0));
  const labels = createLike(input, INT16, 1, 1);
  for (let at: usize = 0; at < volume.volume; at++) {
    let value = load<f32>(volume.data + 4 * at);
    // NaN counts as dark.
    if (value !== value) store<f32>(volume.data + 4 * at, (value = -Infinity));
    store<i16>(labels.data + 2 * at, <i16>classes.likeliest(value));
  }

  const smoothness = options.number("smoothness", 0);
  if (smoothness > 0 && classes.count > 1) {
    const wide = withMargin(labels, classes.count);
    const field = new IntensityField(wide, withMargin(volume, 0).data, classes, smoothness);
    release(volume.address);
    const iterations = options.integer("mrfiterations", 8);
    const sweeps = options.integer("internaliterations", 4);
    settle(field, iterations, sweeps, options.number("mrfconvergence", 0.2), debug);
    takeBack(labels, wide);
  }
  if (pieces.length > count) {
    for (let at: usize = 0; at < labels.dataBytes; at += 2) {
      store<i16>(labels.data + at, <i16>max(load<i16>(labels.data + at) - 1, 0));
    }
  }
  return labels.address;
}

export function regularizeObjectmapWASM(image: usize, parameters: usize, debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const range = new IntensityRange(input);
  if (range.high > 32767 || range.low < -32768) {
    const labels = `${<i64>range.low} to ${<i64>range.high}`;
    throw new Error(`Labels must not be above 32767; this objectmap has ${labels}.`);
  }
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
  const field = new ObjectmapField(result, options.number("smoothness", 2));
  const iterations = options.integer("iterations", 8);
  const sweeps = options.integer("internaliterations", 4);
  settle(field, iterations, sweeps, options.number("convergence", 0.2), debug);
  return result.address;
}
