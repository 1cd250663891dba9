import { ImageBlock } from "../base/image";
import { allocate } from "../base/memory";
import { LabelField } from "./labelfield";

/** Costs that differ by less count as equal. */
const EQUAL: f64 = 1e-6;

/** Below this smoothness the neighbours don't count. */
const ROUGH: f64 = 0.001;

/**
 * Smooths painted labels. A label that differs from the painted one costs 1. One that differs from
 * all its neighbours costs `smoothness`. A voxel can only get a label that was painted around it.
 */
export class ObjectmapField extends LabelField {
  /**
   * For each 16-bit label, the total weight of the neighbours that have it. Reset to 0 after each
   * voxel.
   */
  private readonly shares: StaticArray<f64> = new StaticArray<f64>(65536);
  /** For each 16-bit label, the last choice for which it was a candidate. */
  private readonly judged: StaticArray<u32> = new StaticArray<u32>(65536);
  private choices: u32 = 0;
  private readonly smoothness: f64;
  /** The labels as they were painted. */
  private readonly painted: usize;

  constructor(image: ImageBlock, smoothness: f64) {
    super(image);
    this.smoothness = smoothness > ROUGH ? smoothness : 0;
    const bytes = 2 * <usize>image.volume;
    this.painted = allocate(bytes);
    memory.copy(this.painted, image.data, bytes);
  }

  protected choose(at: usize): i32 {
    const own: i32 = load<i16>(this.before + 2 * at);
    if (this.isAllOver(this.painted, at, own)) return own;
    const steps = this.steps;
    const weights = this.weights;
    const shares = this.shares;
    const judged = this.judged;
    const before = this.before + 2 * at;
    const painted = this.painted + 2 * at;
    for (let n = 0; n < steps.length; n++) {
      const label = load<u16>(before + 2 * unchecked(steps[n]));
      unchecked((shares[label] += weights[n]));
    }
    const choice = ++this.choices;
    unchecked((judged[<u16>own] = choice));
    let best = own;
    let lowest = this.costOf(own, painted);
    for (let n = 0; n < steps.length; n++) {
      const label: i32 = load<i16>(painted + 2 * unchecked(steps[n]));
      if (unchecked(judged[<u16>label]) === choice) continue;
      unchecked((judged[<u16>label] = choice));
      const cost = this.costOf(label, painted);
      if (cost - lowest >= EQUAL) continue;
      lowest = cost;
      best = label;
    }
    for (let n = 0; n < steps.length; n++) {
      unchecked((shares[load<u16>(before + 2 * unchecked(steps[n]))] = 0));
    }
    return best;
  }

  /**
   * The cost of a label for the voxel whose neighbours are in `shares`. `painted` is the address of
   * the voxel's painted label.
   */
  private costOf(label: i32, painted: usize): f64 {
    const others = 1 - unchecked(this.shares[<u16>label]);
    return this.smoothness * others + (load<i16>(painted) !== label ? 1 : 0);
  }
}
