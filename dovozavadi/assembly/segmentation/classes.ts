/** Classes of intensities: those whose members differ least from the mean of their class. */
import { ImageBlock } from "../base/image";

/** Of values up to an edge between two bins: their number, their sum and that of their squares. */
const FIELDS: i32 = 3;

/** Weights of neighbouring bins in a smoothed histogram. */
const SMOOTH: StaticArray<f64> = [1 / 16, 4 / 16, 6 / 16, 4 / 16, 1 / 16];

/**
 * An empty background takes up at least this share of the voxels, and they differ by less than this
 * part of the distance to what it surrounds.
 */
const BACKGROUND: f64 = 0.3;
const NARROW: f64 = 0.25;

/**
 * It ends so many deviations above its mean; further away where half of its noise is missing, since
 * many scanners store nothing below 0. Then this share of it has the lowest intensity.
 */
const FAR: f64 = 4;
const FAR_OF_HALF: f64 = 5;
const LOWEST_OF_HALF: f64 = 0.3;

export class Histogram {
  private readonly upTo: StaticArray<f64>;

  /** Counts the voxels from `low` to `high` of a volume of floats. */
  constructor(
    volume: ImageBlock,
    private readonly low: f64,
    private readonly high: f64,
    readonly bins: i32,
    smooth: bool,
  ) {
    let sums = new StaticArray<f64>(FIELDS * bins);
    const scale = high > low ? bins / (high - low) : 0;
    for (let n: usize = 0; n < volume.volume; n++) {
      const value = <f64>load<f32>(volume.data + (n << 2));
      if (!(value >= low && value <= high)) continue;
      const at = FIELDS * min(<i32>((value - low) * scale), bins - 1);
      unchecked((sums[at] += 1));
      unchecked((sums[at + 1] += value));
      unchecked((sums[at + 2] += value * value));
    }
    if (smooth) sums = smoothed(sums);
    this.upTo = new StaticArray<f64>(FIELDS * (bins + 1));
    for (let n = 0; n < sums.length; n++) this.upTo[n + FIELDS] = this.upTo[n] + sums[n];
  }

  count(first: i32, end: i32): f64 {
    return this.upTo[FIELDS * end] - this.upTo[FIELDS * first];
  }

  mean(first: i32, end: i32): f64 {
    const count = this.count(first, end);
    const sum = this.upTo[FIELDS * end + 1] - this.upTo[FIELDS * first + 1];
    return count > 0 ? sum / count : 0;
  }

  /** Where an empty background around something brighter ends; -Infinity when there is none. */
  get endOfBackground(): f64 {
    const middle = cut(this, 2)[1];
    const gap = this.mean(middle, this.bins) - this.mean(0, middle);
    const isWide = this.deviation(0, middle) > NARROW * gap;
    if (isWide || this.count(0, middle) < BACKGROUND * this.count(0, this.bins)) return -Infinity;
    // Without the dark places of the object, which are not many, it gets narrower and narrower.
    const isHalf = this.count(0, 1) > LOWEST_OF_HALF * this.count(0, middle);
    const far = isHalf ? FAR_OF_HALF : FAR;
    const width = (this.high - this.low) / this.bins;
    let edge = middle;
    let end = middle;
    do {
      edge = end;
      const furthest = this.mean(0, edge) + far * this.deviation(0, edge);
      end = min(edge, 1 + <i32>((furthest - this.low) / width));
    } while (end < edge);
    return this.low + end * width;
  }

  deviation(first: i32, end: i32): f64 {
    return Math.sqrt(this.spread(first, end) / max(this.count(first, end), 1));
  }

  /** The sum of the squared distances from the mean of the bins from `first` to before `end`. */
  spread(first: i32, end: i32): f64 {
    const upTo = this.upTo;
    const from = FIELDS * first;
    const to = FIELDS * end;
    const count = unchecked(upTo[to] - upTo[from]);
    if (count <= 0) return 0;
    const sum = unchecked(upTo[to + 1] - upTo[from + 1]);
    const squares = unchecked(upTo[to + 2] - upTo[from + 2]);
    return max(squares - (sum * sum) / count, 0);
  }
}

function smoothed(sums: StaticArray<f64>): StaticArray<f64> {
  const result = new StaticArray<f64>(sums.length);
  for (let n = 0; n < sums.length; n++) {
    for (let tap = -2; tap <= 2; tap++) {
      const to = n + FIELDS * tap;
      // What would leave the histogram stays where it is.
      result[to >= 0 && to < sums.length ? to : n] += SMOOTH[tap + 2] * sums[n];
    }
  }
  return result;
}

/** From the darkest to the brightest. */
export class Classes {
  readonly means: StaticArray<f64>;

  /** The best of all ways to cut the histogram into `count` pieces. */
  constructor(
    histogram: Histogram,
    readonly count: i32,
  ) {
    const edges = cut(histogram, count);
    this.means = new StaticArray<f64>(count);
    for (let n = 0; n < count; n++) this.means[n] = histogram.mean(edges[n], edges[n + 1]);
  }

  /** The class whose mean is nearest. */
  nearest(value: f64): i32 {
    let best = 0;
    while (best < this.count - 1 && 2 * value > this.means[best] + this.means[best + 1]) best++;
    return best;
  }
}

/** The edges between the pieces, 0 and the number of bins included. */
function cut(histogram: Histogram, pieces: i32): StaticArray<i32> {
  const bins = histogram.bins;
  // The least spread of the bins before each edge in n pieces, and where the last piece begins.
  let least = new StaticArray<f64>(bins + 1);
  const begins = new StaticArray<i32>(pieces * (bins + 1));
  for (let end = 1; end <= bins; end++) least[end] = histogram.spread(0, end);
  for (let n = 1; n < pieces; n++) {
    const more = new StaticArray<f64>(bins + 1);
    for (let end = 1; end <= bins; end++) {
      let lowest = Infinity;
      let begin = 0;
      for (let first = 0; first < end; first++) {
        const spread = unchecked(least[first]) + histogram.spread(first, end);
        if (spread >= lowest) continue;
        lowest = spread;
        begin = first;
      }
      more[end] = lowest;
      begins[n * (bins + 1) + end] = begin;
    }
    least = more;
  }
  const edges = new StaticArray<i32>(pieces + 1);
  edges[pieces] = bins;
  for (let n = pieces - 1; n > 0; n--) edges[n] = begins[n * (bins + 1) + edges[n + 1]];
  return edges;
}
