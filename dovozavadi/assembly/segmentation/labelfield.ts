/**
 * A Markov random field: voxels choose their labels by those of their neighbours, sweep after
 * sweep. All voxels of a sweep see the labels of the sweep before.
 */
import { ImageBlock } from "../base/image";
import { allocate } from "../base/memory";

/**
 * `THREE` masks three neighbouring labels in a 64-bit number; `EACH` times a label repeats it three
 * times.
 */
const THREE: u64 = 0xffffffffffff;
const EACH: u64 = 0x000100010001;

export abstract class LabelField {
  /** The labels as they were before the running sweep. */
  protected readonly before: usize;
  /** The distance in memory from a voxel to each neighbour: 26 in a volume, 8 in a single slice. */
  protected readonly steps: StaticArray<i32>;
  /** The weight of each neighbour, larger for nearer ones. They add up to 1. */
  protected readonly weights: StaticArray<f64>;
  private readonly bytes: usize;
  /** For each voxel, the last sweep that has to look at it. */
  private readonly due: usize;
  private sweeps: u16 = 0;

  constructor(
    /** An image of 16-bit labels. Sweeps change its first volume. */
    private readonly image: ImageBlock,
  ) {
    const depth = image.nz > 1 ? 1 : 0;
    const steps = new StaticArray<i32>(depth === 1 ? 26 : 8);
    const weights = new StaticArray<f64>(steps.length);
    let at = 0;
    let sum: f64 = 0;
    for (let k = -depth; k <= depth; k++) {
      for (let j = -1; j <= 1; j++) {
        for (let i = -1; i <= 1; i++) {
          if (i === 0 && j === 0 && k === 0) continue;
          const x = <f64>image.sx * i;
          const y = <f64>image.sy * j;
          const z = <f64>image.sz * k;
          weights[at] = 1 / Math.sqrt(x * x + y * y + z * z);
          sum += weights[at];
          steps[at++] = i + image.nx * (j + image.ny * k);
        }
      }
    }
    for (let n = 0; n < weights.length; n++) weights[n] /= sum;
    this.steps = steps;
    this.weights = weights;
    this.bytes = 2 * <usize>image.volume;
    this.before = allocate(this.bytes);
    this.due = allocate(this.bytes);
    for (let n: usize = 0; n < this.bytes; n += 2) store<u16>(this.due + n, 1);
  }

  /** The best label for the voxel at an index. */
  protected abstract choose(at: usize): i32;

  /** Whether a voxel and all its neighbours have this label. */
  protected isAllOver(labels: usize, at: usize, label: i32): bool {
    const three = EACH * <u64>(<u16>label);
    const row: usize = this.image.nx << 1;
    const slice = row * this.image.ny;
    const isFlat = this.image.nz === 1;
    const middle = labels + 2 * (at - 1);
    const first = isFlat ? middle : middle - slice;
    const last = isFlat ? middle : middle + slice;
    for (let from = first; from <= last; from += slice) {
      const above = load<u64>(from - row) ^ three;
      const here = load<u64>(from) ^ three;
      const below = load<u64>(from + row) ^ three;
      if (((above | here | below) & THREE) !== 0) return false;
    }
    return true;
  }

  /** Lets all voxels but the outermost choose their labels. Returns the percentage that changed. */
  sweep(): f64 {
    const image = this.image;
    const depth = image.nz > 1 ? 1 : 0;
    const sweep = ++this.sweeps;
    const labels = image.data;
    memory.copy(this.before, labels, this.bytes);
    let seen: f64 = 0;
    let changes: f64 = 0;
    for (let k = depth; k < image.nz - depth; k++) {
      for (let j = 1; j < image.ny - 1; j++) {
        const row: usize = image.nx * (j + image.ny * k);
        const end = row + image.nx - 1;
        for (let at = row + 1; at < end; at++) {
          if (load<u16>(this.due + 2 * at) < sweep) continue;
          const label = this.choose(at);
          if (label === load<i16>(this.before + 2 * at)) continue;
          store<i16>(labels + 2 * at, <i16>label);
          changes++;
          store<u16>(this.due + 2 * at, sweep + 1);
          for (let n = 0; n < this.steps.length; n++) {
            store<u16>(this.due + 2 * (at + unchecked(this.steps[n])), sweep + 1);
          }
        }
        seen += image.nx - 2;
      }
    }
    return seen > 0 ? (100 * changes) / seen : 0;
  }
}
