import { ImageBlock } from "../base/image";
import { LabelField } from "./labelfield";

/** Costs that differ by less are equal. */
const EQUAL: f64 = 1e-6;

/** Below this smoothness the neighbours don't count. */
const ROUGH: f64 = 0.001;

/**
 * Labels that were painted. It costs 1 to differ from what was painted at a voxel, and `smoothness`
 * to differ from all its neighbours. Only what was painted around a voxel can become its label.
 */
export class ObjectmapField extends LabelField {
  private readonly candidates: StaticArray<i32> = new StaticArray<i32>(27);

  constructor(
    image: ImageBlock,
    /** The 16-bit labels of the first volume as they were painted. */
    private readonly painted: usize,
    private readonly smoothness: f64,
  ) {
    super(image);
    memory.copy(this.labels, painted, 2 * <usize>image.volume);
  }

  protected choose(at: usize): i32 {
    const own: i32 = load<i16>(this.before + 2 * at);
    if (this.isAllOver(this.painted, at, own)) return own;
    const candidates = this.candidates;
    candidates[0] = own;
    let count = 1;
    for (let n = 0; n < this.steps.length; n++) {
      const label: i32 = load<i16>(this.painted + 2 * (at + this.steps[n]));
      let known = 0;
      while (known < count && candidates[known] !== label) known++;
      if (known === count) candidates[count++] = label;
    }
    let best = own;
    let lowest = this.costOf(own, at);
    for (let n = 1; n < count; n++) {
      const cost = this.costOf(candidates[n], at);
      if (cost - lowest >= EQUAL) continue;
      lowest = cost;
      best = candidates[n];
    }
    return best;
  }

  private costOf(label: i32, at: usize): f64 {
    let others: f64 = 0;
    for (let n = 0; n < this.steps.length && this.smoothness > ROUGH; n++) {
      if (load<i16>(this.before + 2 * (at + this.steps[n])) !== label) others += this.weights[n];
    }
    return this.smoothness * others + (load<i16>(this.painted + 2 * at) !== label ? 1 : 0);
  }
}
