/**
 * Separable filters. Every axis has its own kernel. Beyond the image's edge its last voxel is
 * repeated. Every pass is a weighted sum of rows.
 */
import { FLOAT32, elementBytes, readFloats } from "./elements";
import { allocate, allocateZeroed, release } from "./memory";

/**
 * How many voxels of a slice are filtered across the slices at once, so that they stay in the
 * cache.
 */
const WIDTH: i32 = 8192;

/** A kernel: weights for the offsets from -`reach` to `reach`. */
export class Kernel {
  readonly weights: usize;

  constructor(readonly reach: i32) {
    this.weights = allocateZeroed((2 * reach + 1) * 4);
  }

  get taps(): i32 {
    return 2 * this.reach + 1;
  }

  /**
   * Whether the filter leaves every voxel as it is. A kernel without weights doesn't: it makes the
   * slope across a single slice 0.
   */
  get changesNothing(): bool {
    return this.reach === 0 && this.weight(0) !== 0;
  }

  add(offset: i32, weight: f64): void {
    const place = this.weights + 4 * (offset + this.reach);
    store<f32>(place, this.weight(offset) + <f32>weight);
  }

  /**
   * This kernel, shortened for lines of `length` voxels. Weights that always reach past the line
   * meet the repeated edge, so they are added to the outermost ones.
   */
  fitTo(length: i32): Kernel {
    const reach = min(this.reach, length - 1);
    if (reach === this.reach) return this;
    const kernel = new Kernel(reach);
    kernel.add(0, this.weight(0));
    for (let offset = 1; offset <= this.reach; offset++) {
      // Adding in pairs makes the weights of a slope cancel out exactly across a single slice.
      kernel.add(min(offset, reach), this.weight(offset));
      kernel.add(-min(offset, reach), this.weight(-offset));
    }
    return kernel;
  }

  private weight(offset: i32): f32 {
    return load<f32>(this.weights + 4 * (offset + this.reach));
  }
}

function radiusOf(sigma: f64, radiusFactor: f64): i32 {
  const reach = sigma * (radiusFactor > 0 ? radiusFactor : 1.5);
  // Floats hold a voxel size of 1.2 mm as a little more. That must not turn a radius of 5 voxels
  // into 4.
  const radius = Math.max(1, Math.floor(reach + 0.0001));
  if (!(sigma >= 0 && radius < 1e6)) throw new Error("A smoothing kernel can't have this size.");
  return <i32>radius;
}

function gaussian(offset: i32, sigma: f64): f64 {
  return Math.exp((-0.5 * offset * offset) / (sigma * sigma));
}

/**
 * A Gaussian kernel. `sigma` is in voxels. The kernel ends `radiusFactor` deviations from its
 * centre, but no nearer than one voxel. With a deviation of 0 it changes nothing.
 */
export function gaussianKernel(sigma: f64, radiusFactor: f64): Kernel {
  const kernel = new Kernel(sigma === 0 ? 0 : radiusOf(sigma, radiusFactor));
  let sum: f64 = 1;
  for (let offset = 1; offset <= kernel.reach; offset++) sum += 2 * gaussian(offset, sigma);
  kernel.add(0, 1 / sum);
  for (let offset = 1; offset <= kernel.reach; offset++) {
    const weight = gaussian(offset, sigma) / sum;
    kernel.add(offset, weight);
    kernel.add(-offset, weight);
  }
  return kernel;
}

/**
 * The derivative of a Gaussian, for voxels that lie `step` apart; it gives the slope of a ramp
 * exactly. With a deviation of 0 it compares the two neighbours.
 */
export function derivativeKernel(sigma: f64, radiusFactor: f64, step: f64): Kernel {
  const kernel = new Kernel(sigma === 0 ? 1 : radiusOf(sigma, radiusFactor));
  const width = sigma === 0 ? 1 : sigma;
  let slope: f64 = 0;
  for (let offset = 1; offset <= kernel.reach; offset++) {
    slope += 2 * offset * offset * gaussian(offset, width);
  }
  for (let offset = 1; offset <= kernel.reach; offset++) {
    const weight = (offset * gaussian(offset, width)) / (slope * step);
    kernel.add(offset, weight);
    kernel.add(-offset, -weight);
  }
  return kernel;
}

/** Adds up rows of floats, each with its weight. `rows` is a table of their addresses. */
export function sumRows(rows: usize, weights: usize, taps: i32, to: usize, count: i32): void {
  let i = 0;
  for (; i + 16 <= count; i += 16) {
    let a = f32x4.splat(0);
    let b = f32x4.splat(0);
    let c = f32x4.splat(0);
    let d = f32x4.splat(0);
    for (let tap = 0; tap < taps; tap++) {
      const row = load<usize>(rows + 4 * tap) + 4 * i;
      const weight = v128.load32_splat(weights + 4 * tap);
      a = f32x4.add(a, f32x4.mul(weight, v128.load(row)));
      b = f32x4.add(b, f32x4.mul(weight, v128.load(row, 16)));
      c = f32x4.add(c, f32x4.mul(weight, v128.load(row, 32)));
      d = f32x4.add(d, f32x4.mul(weight, v128.load(row, 48)));
    }
    v128.store(to + 4 * i, a);
    v128.store(to + 4 * i, b, 16);
    v128.store(to + 4 * i, c, 32);
    v128.store(to + 4 * i, d, 48);
  }
  for (; i < count; i++) {
    let sum: f32 = 0;
    for (let tap = 0; tap < taps; tap++) {
      sum += load<f32>(weights + 4 * tap) * load<f32>(load<usize>(rows + 4 * tap) + 4 * i);
    }
    store<f32>(to + 4 * i, sum);
  }
}

/** Filters along the rows. Reads elements of any type and stores floats, which may replace them. */
function filterAlong(
  type: u32,
  from: usize,
  to: usize,
  count: i32,
  length: i32,
  kernel: Kernel,
): void {
  const line = allocate(4 * (length + 2 * kernel.reach));
  const rows = allocate(4 * kernel.taps);
  for (let tap = 0; tap < kernel.taps; tap++) store<usize>(rows + 4 * tap, line + 4 * tap);
  const first = line + 4 * kernel.reach;
  const last = first + 4 * (length - 1);
  const step = length * elementBytes(type);
  for (let n = 0; n < count; n++) {
    readFloats(type, from + n * step, first, length);
    for (let beyond = 1; beyond <= kernel.reach; beyond++) {
      store<f32>(first - 4 * beyond, load<f32>(first));
      store<f32>(last + 4 * beyond, load<f32>(last));
    }
    sumRows(rows, kernel.weights, kernel.taps, to + 4 * <usize>n * length, length);
  }
  release(rows);
  release(line);
}

/**
 * Filters in place across rows of `length` floats that lie `step` bytes apart. Rows that are
 * overwritten but still needed are copied aside.
 */
function filterAcross(data: usize, count: i32, length: i32, step: usize, kernel: Kernel): void {
  const kept = kernel.reach + 1;
  const aside = allocate(4 * kept * length);
  const rows = allocate(4 * kernel.taps);
  for (let n = 0; n < count; n++) {
    const row = data + n * step;
    readFloats(FLOAT32, row, aside + 4 * (n % kept) * length, length);
    for (let tap = 0; tap < kernel.taps; tap++) {
      const source = max(0, min(n + tap - kernel.reach, count - 1));
      const place = source < n ? aside + 4 * (source % kept) * length : data + source * step;
      store<usize>(rows + 4 * tap, place);
    }
    sumRows(rows, kernel.weights, kernel.taps, row, length);
  }
  release(rows);
  release(aside);
}

/**
 * Filters a volume of any type into floats, with a kernel for each axis. If the volume holds
 * floats, `to` may be `from`.
 */
export function filterVolume(
  type: u32,
  from: usize,
  to: usize,
  nx: i32,
  ny: i32,
  nz: i32,
  x: Kernel,
  y: Kernel,
  z: Kernel,
): void {
  const alongX = x.fitTo(nx);
  const alongY = y.fitTo(ny);
  const alongZ = z.fitTo(nz);
  const area = nx * ny;
  for (let k = 0; k < nz; k++) {
    const slice = <usize>k * area;
    filterAlong(type, from + slice * elementBytes(type), to + 4 * slice, ny, nx, alongX);
    if (!alongY.changesNothing) filterAcross(to + 4 * slice, ny, nx, 4 * nx, alongY);
  }
  if (alongZ.changesNothing) return;
  for (let start = 0; start < area; start += WIDTH) {
    filterAcross(to + 4 * start, nz, min(WIDTH, area - start), 4 * area, alongZ);
  }
}
