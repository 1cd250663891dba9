import { Piece } from "./histogram";

/** A large or wide class takes intensities away from its neighbours, but never quite their means. */
const REACH: f64 = 0.9;

/** From the darkest to the brightest class. The intensities of each are distributed normally. */
export class Classes {
  readonly count: i32;
  private readonly means: StaticArray<f64>;
  /** The squared distance from a class's mean costs so much. */
  private readonly factors: StaticArray<f64>;
  /** What each class costs more than the next one because it is wider or smaller. */
  private readonly leads: StaticArray<f64>;

  /**
   * The deviation of the noise adds to that of every class, and none is below `leastRatio` times
   * the largest.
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
   * How much more an intensity costs in a class than in the next brighter one. Beyond their means
   * this stays the same: else the darkest voxels could belong to a bright class that is wide.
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

  /** The class of a voxel of which only the intensity is known. */
  likeliest(value: f64): i32 {
    let n = 0;
    while (n < this.count - 1 && this.step(n, value) > 0) n++;
    return n;
  }
}
