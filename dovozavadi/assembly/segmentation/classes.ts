import { Piece } from "./histogram";

/**
 * A large or wide class takes over intensities of its neighbours, but never quite up to their
 * means: this is the largest share of the squared distance.
 */
const REACH: f64 = 0.9;

/** The classes, from dark to bright. The intensities of each are normally distributed. */
export class Classes {
  readonly count: i32;
  private readonly means: StaticArray<f64>;
  /** The cost of the squared distance from a class's mean. */
  private readonly factors: StaticArray<f64>;
  /** How much more each class costs than the next one, because it is wider or smaller. */
  private readonly leads: StaticArray<f64>;

  /**
   * `noise` is a deviation that is added to that of every class. No deviation is below `leastRatio`
   * times the largest.
   */
  constructor(pieces: Piece[], leastRatio: f64, noise: f64) {
    const count = pieces.length;
    const means = new StaticArray<f64>(count);
    const factors = new StaticArray<f64>(count);
    const leads = new StaticArray<f64>(count);
    let largest: f64 = 0;
    for (let n = 0; n < count; n++) largest = max(largest, pieces[n].deviation);
    let before: f64 = 0;
    for (let n = 0; n < count; n++) {
      const deviation = Math.hypot(max(pieces[n].deviation, leastRatio * largest), noise);
      means[n] = pieces[n].mean;
      factors[n] = 0.5 / (deviation * deviation);
      const rarity = Math.log(deviation / pieces[n].count);
      if (n > 0) {
        const gap = means[n] - means[n - 1];
        const most = REACH * gap * gap;
        leads[n - 1] = min(max(before - rarity, -most * factors[n - 1]), most * factors[n]);
      }
      before = rarity;
    }
    this.count = count;
    this.means = means;
    this.factors = factors;
    this.leads = leads;
  }

  /**
   * How much more an intensity costs in class n than in the next brighter one. Outside their means
   * this stays constant. Otherwise the darkest voxels could belong to a bright class, if that is
   * wide.
   */
  step(n: i32, value: f64): f64 {
    const low = unchecked(this.means[n]);
    const high = unchecked(this.means[n + 1]);
    const between = min(max(value, low), high);
    const above = between - low;
    const below = high - between;
    const costs = above * above * unchecked(this.factors[n]);
    return costs - below * below * unchecked(this.factors[n + 1]) + unchecked(this.leads[n]);
  }

  /** The class of a voxel, judged by its intensity alone. */
  likeliest(value: f64): i32 {
    let n = 0;
    while (n < this.count - 1 && this.step(n, value) > 0) n++;
    return n;
  }
}
