/** Classes of intensities: those whose members differ least from the mean of their class. */
import { ImageBlock } from "../base/image";

/** Of values up to an edge between two bins: their number, their sum and that of their squares. */
const FIELDS: i32 = 3;

/** Weights of neighbouring bins in a smoothed histogram. */
const SMOOTH: StaticArray<f64> = [1 / 16, 4 / 16, 6 / 16, 4 / 16, 1 / 16];

/**
 * A background is empty when it has at least this share of the voxels, and they differ by no more
 * than this part of the distance to what it surrounds. It ends so many deviations from its mean.
 */
const BACKGROUND: f64 = 0.3;
const NARROW: f64 = 0.3;
const FAR: f64 = 3;

export class Histogram {
  private readonly upTo: StaticArray<f64>;

  /** Counts the voxels from `low` to `high` of a volume of floats. */
  constructor(
    volume: ImageBlock,
    low: f64,
    high: f64,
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
  readonly deviations: StaticArray<f64>;
  private readonly shares: StaticArray<f64>;

  /** The best of all ways to cut the histogram into `count` pieces. */
  constructor(
    histogram: Histogram,
    readonly count: i32,
  ) {
    const edges = cut(histogram, count);
    const all = max(histogram.count(0, histogram.bins), 1);
    this.means = new StaticArray<f64>(count);
    this.deviations = new StaticArray<f64>(count);
    this.shares = new StaticArray<f64>(count);
    for (let n = 0; n < count; n++) {
      const members = histogram.count(edges[n], edges[n + 1]);
      this.means[n] = histogram.mean(edges[n], edges[n + 1]);
      this.shares[n] = members / all;
      const variance = histogram.spread(edges[n], edges[n + 1]) / max(members, 1);
      this.deviations[n] = Math.sqrt(variance);
    }
  }

  /** Where the darkest class ends if it is an empty background, else -Infinity. */
  get endOfBackground(): f64 {
    const gap = this.means[1] - this.means[0];
    const deviation = this.deviations[0];
    if (this.shares[0] < BACKGROUND || deviation > NARROW * gap) return -Infinity;
    return this.means[0] + min(FAR * deviation, 0.5 * gap);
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
