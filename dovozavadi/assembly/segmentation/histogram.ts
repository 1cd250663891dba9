import { ImageBlock } from "../base/image";

/**
 * For each edge between two bins, three sums over the values below it: their number, their
 * distances from the lowest value, and the squares of these distances.
 */
const FIELDS: i32 = 3;

/** Weights of neighbouring bins in a smoothed histogram. */
const SMOOTH: StaticArray<f64> = [1 / 16, 4 / 16, 6 / 16, 4 / 16, 1 / 16];

/** An empty background takes up at least this share of the voxels. */
const BACKGROUND: f64 = 0.3;

/** The voxels of a clear level differ by less than this part of the distance to the next one. */
const NARROW: f64 = 0.25;

/**
 * An empty background ends this many deviations above its mean. It ends farther away when half of
 * its noise is missing, since many scanners store nothing below 0. That is the case when the share
 * `LOWEST_OF_HALF` of it has the lowest intensity.
 */
const FAR: f64 = 3.3;
const FAR_OF_HALF: f64 = 4.2;
const LOWEST_OF_HALF: f64 = 0.3;

/**
 * Dark places of an object can be told from the empty background. They lie at least `FAINT` of the
 * brightness above it, and the background deviates by less than `APART` of this distance, or
 * `APART_FROM_HALF` when half of its noise is missing.
 */
const FAINT: f64 = 0.05;
const APART: f64 = 0.25;
const APART_FROM_HALF: f64 = 0.14;

/** The voxels of some neighbouring bins. */
export class Piece {
  constructor(
    readonly count: f64,
    readonly mean: f64,
    readonly deviation: f64,
  ) {}

  /**
   * Whether this piece and a brighter one are clearly separate levels. The tissues of a brain lie
   * closer together.
   */
  standsApartFrom(brighter: Piece): bool {
    const widest = max(this.deviation, brighter.deviation);
    return widest < NARROW * (brighter.mean - this.mean);
  }

  joinedWith(other: Piece): Piece {
    const count = this.count + other.count;
    const share = other.count / count;
    const gap = other.mean - this.mean;
    const within = (1 - share) * this.deviation ** 2 + share * other.deviation ** 2;
    const deviation = Math.sqrt(within + share * (1 - share) * gap * gap);
    return new Piece(count, this.mean + share * gap, deviation);
  }
}

/**
 * How unlikely the voxels' intensities are if those of each piece are normally distributed. Lower
 * values mean a better model.
 */
export function surprise(pieces: Piece[]): f64 {
  let sum: f64 = 0;
  for (let n = 0; n < pieces.length; n++) {
    const piece = pieces[n];
    sum += piece.count * Math.log(piece.deviation / piece.count);
  }
  return sum;
}

export class Histogram {
  /**
   * The sums below each edge: of the voxels as they are, and of the smoothed histogram that decides
   * where to cut.
   */
  private readonly upTo: StaticArray<f64>;
  private readonly guide: StaticArray<f64>;
  /** Intensities that differ by less count as equal. */
  private readonly least: f64;

  /**
   * Counts the voxels from `low` to `high` of a volume of floats. `smooth` affects only where the
   * histogram is cut.
   */
  constructor(
    volume: ImageBlock,
    private readonly low: f64,
    private readonly high: f64,
    private readonly bins: i32,
    smooth: bool,
  ) {
    const sums = new StaticArray<f64>(FIELDS * bins);
    const scale = high > low ? bins / (high - low) : 0;
    for (let n: usize = 0; n < volume.volume; n++) {
      const value = <f64>load<f32>(volume.data + (n << 2));
      if (!(value >= low && value <= high)) continue;
      const above = value - low;
      const at = FIELDS * min(<i32>(above * scale), bins - 1);
      unchecked((sums[at] += 1));
      unchecked((sums[at + 1] += above));
      unchecked((sums[at + 2] += above * above));
    }
    this.least = 1e-6 * (high - low);
    const upTo = addedUp(sums);
    this.upTo = upTo;
    this.guide = smooth ? addedUp(smoothed(sums, (high - low) / bins)) : upTo;
  }

  /** The intensity at which a bin begins. */
  edge(bin: i32): f64 {
    return this.low + (bin * (this.high - this.low)) / this.bins;
  }

  /** The piece that consists of the bins from `first` to before `end`. */
  piece(first: i32, end: i32): Piece {
    const count = this.upTo[FIELDS * end] - this.upTo[FIELDS * first];
    const sum = this.upTo[FIELDS * end + 1] - this.upTo[FIELDS * first + 1];
    if (!(count > 0)) return new Piece(0, this.edge(first), 0);
    const deviation = Math.sqrt(spread(this.upTo, first, end) / count);
    return new Piece(count, this.low + sum / count, max(deviation, this.least));
  }

  /**
   * Cuts the histogram into pieces whose voxels differ least from their means. There are fewer than
   * `most` where there is nothing to cut.
   */
  pieces(most: i32): Piece[] {
    const edges = this.cut(most);
    const pieces: Piece[] = [];
    let last = -Infinity;
    for (let n = 0; n < most; n++) {
      const piece = this.piece(edges[n], edges[n + 1]);
      if (piece.count === 0 || piece.mean - last <= this.least) continue;
      pieces.push(piece);
      last = piece.mean;
    }
    return pieces;
  }

  /** How many bins an empty background takes up; 0 when there is none. */
  get background(): i32 {
    const middle = this.cut(2)[1];
    const dark = this.piece(0, middle);
    const bright = this.piece(middle, this.bins);
    const isWide = !(dark.deviation < NARROW * (bright.mean - dark.mean));
    const least = BACKGROUND * (dark.count + bright.count);
    if (isWide || dark.count < least) return 0;
    let edge = middle;
    let end = middle;
    do {
      edge = end;
      end = this.emptyPart(edge, least, FAINT * (bright.mean - this.low));
    } while (end < edge);

    // With each round, fewer dark places of the object are left in it, and the background gets
    // narrower.
    const far = this.isHalf(edge) ? FAR_OF_HALF : FAR;
    const width = (this.high - this.low) / this.bins;
    do {
      edge = end;
      const rest = this.piece(0, edge);
      const furthest = rest.mean + far * rest.deviation;
      end = min(edge, 1 + <i32>((furthest - this.low) / width));
    } while (end < edge);
    return end;
  }

  /** Whether half of the noise before an edge is missing. */
  private isHalf(edge: i32): bool {
    return this.piece(0, 1).count > LOWEST_OF_HALF * this.piece(0, edge).count;
  }

  /**
   * The bin where the empty part before an edge ends. That is the edge itself, or the beginning of
   * a dark part of the object.
   */
  private emptyPart(edge: i32, least: f64, faint: f64): i32 {
    const middle = this.cut(2, edge)[1];
    const empty = this.piece(0, middle);
    const gap = this.piece(middle, edge).mean - empty.mean;
    const most = (this.isHalf(edge) ? APART_FROM_HALF : APART) * gap;
    return empty.count >= least && gap > faint && empty.deviation < most ? middle : edge;
  }

  /**
   * The edges of the pieces whose voxels differ least from their means. The first is 0, the last
   * `bins`.
   */
  private cut(pieces: i32, bins: i32 = this.bins): StaticArray<i32> {
    const guide = this.guide;
    // For each edge, the least spread of the bins before it in n pieces, and where the last of
    // these pieces begins.
    let least = new StaticArray<f64>(bins + 1);
    const begins = new StaticArray<i32>(pieces * (bins + 1));
    for (let end = 1; end <= bins; end++) least[end] = spread(guide, 0, end);
    for (let n = 1; n < pieces; n++) {
      const more = new StaticArray<f64>(bins + 1);
      for (let end = 1; end <= bins; end++) {
        let lowest = Infinity;
        let begin = 0;
        for (let first = 0; first < end; first++) {
          const total = unchecked(least[first]) + spread(guide, first, end);
          if (total >= lowest) continue;
          lowest = total;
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
}

/** The sum of the squared distances from the mean of the bins from `first` to before `end`. */
function spread(upTo: StaticArray<f64>, first: i32, end: i32): f64 {
  const from = FIELDS * first;
  const to = FIELDS * end;
  const count = unchecked(upTo[to] - upTo[from]);
  if (count <= 0) return 0;
  const sum = unchecked(upTo[to + 1] - upTo[from + 1]);
  const squares = unchecked(upTo[to + 2] - upTo[from + 2]);
  return max(squares - (sum * sum) / count, 0);
}

function addedUp(sums: StaticArray<f64>): StaticArray<f64> {
  const upTo = new StaticArray<f64>(sums.length + FIELDS);
  for (let n = 0; n < sums.length; n++) upTo[n + FIELDS] = upTo[n] + sums[n];
  return upTo;
}

/**
 * Smooths a histogram: distributes the voxels of each bin over its neighbours and shifts their
 * intensities with them.
 */
function smoothed(sums: StaticArray<f64>, width: f64): StaticArray<f64> {
  const result = new StaticArray<f64>(sums.length);
  for (let n = 0; n < sums.length; n += FIELDS) {
    for (let tap = -2; tap <= 2; tap++) {
      const to = n + FIELDS * tap;
      // Voxels that would leave the histogram stay in their bin.
      const isInside = to >= 0 && to < sums.length;
      const at = isInside ? to : n;
      const shift = isInside ? tap * width : 0;
      const share = SMOOTH[tap + 2];
      result[at] += share * sums[n];
      result[at + 1] += share * (sums[n + 1] + shift * sums[n]);
      result[at + 2] += share * (sums[n + 2] + shift * (2 * sums[n + 1] + shift * sums[n]));
    }
  }
  return result;
}
