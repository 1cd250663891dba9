import { ImageBlock } from "../base/image";
import { Classes } from "./classes";
import { LabelField } from "./labelfield";

/**
 * Chooses classes of intensities as labels. The cost of a class for a voxel is that of its
 * intensity, minus `smoothness` times the share of the neighbours in this class.
 */
export class IntensityField extends LabelField {
  private readonly shares: StaticArray<f64>;

  constructor(
    /** Voxels that must not count as neighbours have the number of classes as their label. */
    labels: ImageBlock,
    /** The address of the intensities, as floats. */
    private readonly intensities: usize,
    private readonly classes: Classes,
    private readonly smoothness: f64,
  ) {
    super(labels);
    this.shares = new StaticArray<f64>(classes.count + 1);
  }

  protected choose(at: usize): i32 {
    const shares = this.shares;
    const own = load<i16>(this.before + 2 * at);
    for (let n = 0; n < shares.length; n++) unchecked((shares[n] = 0));
    if (this.isAllOver(this.before, at, own)) {
      unchecked((shares[own] = 1));
    } else {
      for (let n = 0; n < this.steps.length; n++) {
        const label = load<i16>(this.before + 2 * (at + unchecked(this.steps[n])));
        unchecked((shares[label] += this.weights[n]));
      }
    }
    const value = <f64>load<f32>(this.intensities + 4 * at);
    let best = 0;
    let lowest = -this.smoothness * shares[0];
    let evidence: f64 = 0;
    for (let n = 1; n < this.classes.count; n++) {
      evidence -= this.classes.step(n - 1, value);
      const cost = evidence - this.smoothness * unchecked(shares[n]);
      if (cost >= lowest) continue;
      lowest = cost;
      best = n;
    }
    return best;
  }
}
