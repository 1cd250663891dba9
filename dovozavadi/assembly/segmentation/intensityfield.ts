import { ImageBlock } from "../base/image";
import { LabelField } from "./labelfield";

/**
 * Labels stand for classes of intensities. A voxel's cost for a class grows with the distance from
 * its mean, and falls with the neighbours that belong to it.
 */
export class IntensityField extends LabelField {
  private readonly shares: StaticArray<f64>;
  /** The cost of an intensity for a class is (intensity - mean)² · factor + offset. */
  private readonly means: StaticArray<f64>;
  private readonly factors: StaticArray<f64>;
  private readonly offsets: StaticArray<f64>;

  constructor(
    /** A volume of floats. */
    volume: ImageBlock,
    private readonly classes: i32,
    private readonly smoothness: f64,
  ) {
    super(volume);
    this.shares = new StaticArray<f64>(classes);
    this.means = new StaticArray<f64>(classes);
    this.factors = new StaticArray<f64>(classes);
    this.offsets = new StaticArray<f64>(classes);
  }

  /**
   * Takes the means and deviations of the classes from their present members. No deviation is
   * below `leastRatio` times the largest; that of the noise adds to all.
   */
  learn(leastRatio: f64, noise: f64): void {
    const counts = new StaticArray<f64>(this.classes);
    const variances = new StaticArray<f64>(this.classes);
    for (let at: usize = 0; at < this.image.volume; at++) {
      const value = <f64>load<f32>(this.image.data + 4 * at);
      if (!isFinite(value)) continue;
      const label = load<i16>(this.labels + 2 * at);
      unchecked((counts[label] += 1));
      unchecked((this.means[label] += value));
      unchecked((variances[label] += value * value));
    }
    let largest: f64 = 0;
    for (let n = 0; n < this.classes; n++) {
      const members = max(counts[n], 1);
      const mean = this.means[n] / members;
      this.means[n] = mean;
      variances[n] = max(variances[n] / members - mean * mean, 0) + noise * noise;
      largest = max(largest, variances[n]);
    }
    for (let n = 0; n < this.classes; n++) {
      const variance = max(variances[n], max(leastRatio * leastRatio * largest, 1e-12));
      this.factors[n] = 0.5 / variance;
      this.offsets[n] = 0.5 * Math.log(variance);
    }
  }

  protected choose(at: usize): i32 {
    const shares = this.shares;
    const own = load<i16>(this.before + 2 * at);
    for (let n = 0; n < this.classes; n++) unchecked((shares[n] = 0));
    if (this.isAllOver(this.before, at, own)) {
      unchecked((shares[own] = 1));
    } else {
      for (let n = 0; n < this.steps.length; n++) {
        const label = load<i16>(this.before + 2 * (at + unchecked(this.steps[n])));
        unchecked((shares[label] += this.weights[n]));
      }
    }
    const value = <f64>load<f32>(this.image.data + 4 * at);
    let best: i32 = own;
    let lowest = Infinity;
    for (let n = 0; n < this.classes; n++) {
      const distance = value - unchecked(this.means[n]);
      const evidence =
        distance * distance * unchecked(this.factors[n]) + unchecked(this.offsets[n]);
      const cost = evidence - this.smoothness * unchecked(shares[n]);
      if (cost >= lowest) continue;
      lowest = cost;
      best = n;
    }
    return best;
  }
}
