/**
 * Finds where an image shows something. Around a head lies air, and around a brain that was cut out
 * of its head lies nothing at all. Beyond a narrow margin, neither helps to register two images.
 */
import { ImageBlock } from "../base/image";
import { allocate, release } from "../base/memory";

/**
 * Darker voxels, relative to the brightest, are empty. It is above 0 because air contains noise,
 * and smoothing spreads bright voxels (`template < head-t1-reshaped`, smaller).
 */
export const DARK: f32 = 0.08;

/**
 * The margin around the content, in millimetres. It shows where the content ends
 * (`head-t2 < head-t1`, smaller). Linear fits use a smaller margin for heads that are smaller than
 * human ones.
 */
export const MARGIN: f64 = 4;

const EMPTY: u8 = 0;
const UNKNOWN: u8 = 1;
const SHOWN: u8 = 2;

export class Content {
  /** A byte for each voxel: 0 in the empty surroundings. */
  private readonly voxels: usize;
  /** The content with its margin, in cubic millimetres and as a share of the image. */
  readonly size: f64;
  readonly share: f64;
  /** Corners of the box around the content, in millimetres. */
  readonly low: StaticArray<f64> = [Infinity, Infinity, Infinity];
  readonly high: StaticArray<f64> = [-Infinity, -Infinity, -Infinity];
  private readonly row: i32;
  private readonly slice: i32;

  /**
   * `image` holds floats from 0 to 1. `margin` is in millimetres. If it is negative, the content
   * shrinks by that much.
   */
  constructor(
    private readonly image: ImageBlock,
    margin: f64,
  ) {
    this.row = image.nx;
    this.slice = image.nx * image.ny;
    this.voxels = allocate(image.volume);
    memory.fill(this.voxels, UNKNOWN, image.volume);
    this.empty();
    // An image that is dark all over has no surroundings.
    if (!this.hasContent()) memory.fill(this.voxels, SHOWN, image.volume);
    const voxel = <f64>min(image.sx, image.sy);
    const layer: u8 = margin < 0 ? EMPTY : SHOWN;
    for (let n = <i32>Math.round(Math.abs(margin) / voxel); n > 0; n--) this.spread(layer);
    let count: f64 = 0;
    for (let n: i32 = 0; n < <i32>image.volume; n++) {
      if (load<u8>(this.voxels + n) === EMPTY) continue;
      count++;
      this.include(0, <f64>(n % this.row) * image.sx);
      this.include(1, <f64>((n % this.slice) / this.row) * image.sy);
      this.include(2, <f64>(n / this.slice) * image.sz);
    }
    this.size = count * image.sx * image.sy * image.sz;
    this.share = count / image.volume;
  }

  private hasContent(): bool {
    for (let at = this.voxels, end = at + this.image.volume; at < end; at++) {
      if (load<u8>(at) !== EMPTY) return true;
    }
    return false;
  }

  private include(axis: i32, position: f64): void {
    this.low[axis] = min(this.low[axis], position);
    this.high[axis] = max(this.high[axis], position);
  }

  /** Marks the dark surroundings as empty, from the image's edges inwards. */
  private empty(): void {
    const image = this.image;
    const lastX = image.nx - 1;
    const lastY = image.ny - 1;
    const lastZ = image.nz - 1;
    const queue = allocate(4 * image.volume);
    let count: usize = 0;
    for (let k = 0; k <= lastZ; k++) {
      for (let j = 0; j <= lastY; j++) {
        const isSide = (lastZ > 0 && (k === 0 || k === lastZ)) || j === 0 || j === lastY;
        const step = isSide ? 1 : max(lastX, 1);
        for (let i = 0; i <= lastX; i += step) count = this.visit(i, j, k, queue, count);
      }
    }
    for (let n: usize = 0; n < count; n++) {
      const voxel = load<i32>(queue + 4 * n);
      const i = voxel % this.row;
      const j = (voxel % this.slice) / this.row;
      const k = voxel / this.slice;
      if (i > 0) count = this.visit(i - 1, j, k, queue, count);
      if (i < lastX) count = this.visit(i + 1, j, k, queue, count);
      if (j > 0) count = this.visit(i, j - 1, k, queue, count);
      if (j < lastY) count = this.visit(i, j + 1, k, queue, count);
      if (k > 0) count = this.visit(i, j, k - 1, queue, count);
      if (k < lastZ) count = this.visit(i, j, k + 1, queue, count);
    }
    release(queue);
  }

  private visit(i: i32, j: i32, k: i32, queue: usize, count: usize): usize {
    const voxel = i + j * this.row + k * this.slice;
    const at = this.voxels + voxel;
    if (load<u8>(at) !== UNKNOWN) return count;
    const isDark = !(load<f32>(this.image.data + 4 * voxel) >= DARK);
    store<u8>(at, isDark ? EMPTY : SHOWN);
    if (!isDark) return count;
    store<i32>(queue + 4 * count, voxel);
    return count + 1;
  }

  /** Grows the empty or the shown part by one voxel. */
  private spread(kind: u8): void {
    const image = this.image;
    const before = allocate(image.volume);
    for (let n: usize = 0; n < image.volume; n++) {
      store<u8>(before + n, <u8>((load<u8>(this.voxels + n) === EMPTY) === (kind === EMPTY)));
    }
    let at: usize = 0;
    for (let k = 0; k < image.nz; k++) {
      for (let j = 0; j < image.ny; j++) {
        for (let i = 0; i < image.nx; i++, at++) {
          const isNear =
            (i > 0 && load<u8>(before + at - 1) === 1) ||
            (i < image.nx - 1 && load<u8>(before + at + 1) === 1) ||
            (j > 0 && load<u8>(before + at - this.row) === 1) ||
            (j < image.ny - 1 && load<u8>(before + at + this.row) === 1) ||
            (k > 0 && load<u8>(before + at - this.slice) === 1) ||
            (k < image.nz - 1 && load<u8>(before + at + this.slice) === 1);
          if (isNear) store<u8>(this.voxels + at, kind);
        }
      }
    }
    release(before);
  }

  /** Fills the surroundings with the content's mean intensity, so that no outline is left. */
  fillSurroundings(): void {
    const data = this.image.data;
    let sum: f64 = 0;
    let count: f64 = 0;
    for (let n: usize = 0; n < this.image.volume; n++) {
      if (load<u8>(this.voxels + n) === EMPTY) continue;
      sum += load<f32>(data + 4 * n);
      count++;
    }
    const mean = <f32>(sum / count);
    for (let n: usize = 0; n < this.image.volume; n++) {
      if (load<u8>(this.voxels + n) === EMPTY) store<f32>(data + 4 * n, mean);
    }
  }

  /**
   * Whether the image shows something at a place in millimetres. The place must lie inside the
   * image, or inside a finer copy of it.
   */
  isShown(x: f64, y: f64, z: f64): bool {
    const image = this.image;
    const i = min(<i32>(x / image.sx + 0.5), image.nx - 1);
    const j = min(<i32>(y / image.sy + 0.5), image.ny - 1);
    const k = min(<i32>(z / image.sz + 0.5), image.nz - 1);
    return load<u8>(this.voxels + i + j * this.row + k * this.slice) !== EMPTY;
  }
}
