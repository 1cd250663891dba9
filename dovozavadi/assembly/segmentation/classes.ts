import { Piece } from "./histogram";

/** From the darkest to the brightest class. The intensities of each are distributed normally. */
export class Classes {
  readonly count: i32;
  private readonly means: StaticArray<f64>;
  /** The cost of an intensity in a class is (intensity - mean)² · factor + offset. */
  private readonly factors: StaticArray<f64>;
  private readonly offsets: StaticArray<f64>;

  /**
   * The deviation of the noise adds to that of every class, and none is below `leastRatio` times
   * the largest.
   */
  constructor(pieces: Piece[], leastRatio: f64, noise: f64) {
    const count = pieces.length;
    this.means = new StaticArray<f64>(count);
    this.factors = new StaticArray<f64>(count);
    this.offsets = new StaticArray<f64>(count);
    this.count = count;
    let largest: f64 = 0;
    for (let n = 0; n < count; n++) largest = max(largest, pieces[n].deviation);
    for (let n = 0; n < count; n++) {
      const deviation = Math.hypot(max(pieces[n].deviation, leastRatio * largest), noise);
      this.means[n] = pieces[n].mean;
      this.factors[n] = 0.5 / (deviation * deviation);
      this.offsets[n] = Math.log(deviation / pieces[n].count);
    }
  }

  /**
   * How much more an intensity costs in a class than in the next brighter one. Beyond their means
   * this stays the same: else the darkest voxels could belong to a bright class that is wide.
   */
  step(n: i32, value: f64): f64 {
    const between = min(max(value, unchecked(this.means[n])), unchecked(this.means[n + 1]));
    return this.cost(n, between) - this.cost(n + 1, between);
  }

  /** The class of a voxel of which only the intensity is known. */
  likeliest(value: f64): i32 {
    let best = 0;
    let gain: f64 = 0;
    for (let n = 1; n < this.count; n++) {
      gain += this.step(n - 1, value);
      if (gain <= 0) continue;
      best = n;
      gain = 0;
    }
    return best;
  }

  private cost(n: i32, value: f64): f64 {
    const distance = value - unchecked(this.means[n]);
    return distance * distance * unchecked(this.factors[n]) + unchecked(this.offsets[n]);
  }
}
