/**
 * Evaluates a cubic B-spline displacement field at the points of a regular grid. Also does the
 * reverse: sums up pulls on the points as pulls on the control points around them. Both work axis
 * by axis.
 */
import { Grid, SPLINE } from "../base/grid";
import { ImageBlock } from "../base/image";
import { storeWeights } from "../base/interpolate";
import { halfway } from "../base/linear";
import { allocate, release } from "../base/memory";
import { Content } from "./content";
import { Points, sumLanes } from "./points";

/** The weights of the four control points around a position, as floats. */
export function storeSplineWeights(to: usize, fraction: f64): void {
  const doubles = allocate(32);
  storeWeights(doubles, fraction, SPLINE);
  for (let n = 0; n < 4; n++) store<f32>(to + 4 * n, <f32>load<f64>(doubles + 8 * n));
  release(doubles);
}

/** The control points that act on points along one axis. */
class AxisWeights {
  private readonly firsts: usize;
  readonly weights: usize;

  /**
   * The points lie `step` apart and begin at 0. The `size` control points lie `spacing` apart and
   * begin at `origin`.
   */
  constructor(count: i32, step: f64, size: i32, spacing: f64, origin: f64) {
    this.firsts = allocate(4 * count);
    this.weights = allocate(16 * count);
    for (let n = 0; n < count; n++) {
      const position = (n * step - origin) / spacing;
      const below = min(max(<i32>Math.floor(position), 1), size - 3);
      store<i32>(this.firsts + 4 * n, below - 1);
      storeSplineWeights(this.weights + 16 * n, position - below);
    }
  }

  /** The first of four control points that act on point n. */
  first(n: i32): i32 {
    return load<i32>(this.firsts + 4 * n);
  }

  weight(n: i32, tap: i32): f32 {
    return load<f32>(this.weights + 16 * n + 4 * tap);
  }
}

/** Adds `factor` times one line of floats to another. */
function addScaled(from: usize, factor: f32, to: usize, bytes: usize): void {
  const factors = f32x4.splat(factor);
  let at: usize = 0;
  for (; at + 16 <= bytes; at += 16) {
    const four = f32x4.mul(factors, v128.load(from + at));
    v128.store(to + at, f32x4.add(v128.load(to + at), four));
  }
  for (; at < bytes; at += 4) {
    store<f32>(to + at, load<f32>(to + at) + factor * load<f32>(from + at));
  }
}

export class SplineField {
  readonly nx: i32;
  readonly ny: i32;
  readonly nz: i32;
  /** The first point of each row, and the one after its last. */
  private readonly spans: usize;
  private readonly x: AxisWeights;
  private readonly y: AxisWeights;
  private readonly z: AxisWeights;
  private readonly rowBytes: usize;
  private readonly planeBytes: usize;
  private readonly volumeBytes: usize;
  /** Weighted sums of control points for one z, and of these for one y. */
  private readonly plane: usize;
  private readonly row: usize;

  /** The points lie all over the image, `step` millimetres apart. */
  constructor(
    grid: Grid,
    image: ImageBlock,
    readonly step: f64,
  ) {
    const nx = 1 + <i32>((2 * halfway(image, 0)) / step);
    const ny = 1 + <i32>((2 * halfway(image, 1)) / step);
    const nz = 1 + <i32>((2 * halfway(image, 2)) / step);
    this.nx = nx;
    this.ny = ny;
    this.nz = nz;
    const spans = allocate(8 * ny * nz);
    this.spans = spans;
    for (let row = 0; row < ny * nz; row++) {
      store<i32>(spans + 8 * row, 0);
      store<i32>(spans + 8 * row, nx, 4);
    }
    this.x = new AxisWeights(nx, step, grid.nx, grid.sx, grid.ox);
    this.y = new AxisWeights(ny, step, grid.ny, grid.sy, grid.oy);
    this.z = new AxisWeights(nz, step, grid.nz, grid.sz, grid.oz);
    this.rowBytes = grid.nx << 2;
    this.planeBytes = this.rowBytes * grid.ny;
    this.volumeBytes = this.planeBytes * grid.nz;
    this.plane = allocate(3 * this.planeBytes);
    this.row = allocate(3 * this.rowBytes);
  }

  /** Shortens each row to the points where an image shows something. */
  narrow(content: Content): void {
    for (let k = 0; k < this.nz; k++) {
      for (let j = 0; j < this.ny; j++) {
        const y = j * this.step;
        const z = k * this.step;
        let start = 0;
        let end = this.nx;
        while (start < end && !content.isShown(start * this.step, y, z)) start++;
        while (start < end && !content.isShown((end - 1) * this.step, y, z)) end--;
        const span = this.spans + 8 * (j + this.ny * k);
        store<i32>(span, start);
        store<i32>(span, end, 4);
      }
    }
  }

  /** The number of points. */
  get count(): i32 {
    let count = 0;
    for (let row = 0; row < this.ny * this.nz; row++) count += this.end(row) - this.start(row);
    return count;
  }

  private start(row: i32): i32 {
    return load<i32>(this.spans + 8 * row);
  }

  private end(row: i32): i32 {
    return load<i32>(this.spans + 8 * row, 4);
  }

  /** Sets the points' positions, displaced by a field with the grid's layout. */
  displace(field: usize, points: Points): void {
    let to: usize = 0;
    for (let k = 0; k < this.nz; k++) to = this.displaceSlice(field, k, points, to);
  }

  /**
   * Sets the displaced positions of one slice's points. They are stored `to` bytes into the lines
   * of `points`. Returns where the next slice begins.
   */
  displaceSlice(field: usize, k: i32, points: Points, to: usize): usize {
    const step = this.step;
    memory.fill(this.plane, 0, 3 * this.planeBytes);
    for (let n: usize = 0; n < 3; n++) {
      const from = field + n * this.volumeBytes + this.z.first(k) * this.planeBytes;
      const plane = this.plane + n * this.planeBytes;
      for (let tap = 0; tap < 4; tap++) {
        addScaled(from + tap * this.planeBytes, this.z.weight(k, tap), plane, this.planeBytes);
      }
    }
    for (let j = 0; j < this.ny; j++) {
      const start = this.start(j + this.ny * k);
      const end = this.end(j + this.ny * k);
      if (start === end) continue;
      memory.fill(this.row, 0, 3 * this.rowBytes);
      for (let n: usize = 0; n < 3; n++) {
        const from = this.plane + n * this.planeBytes + this.y.first(j) * this.rowBytes;
        const row = this.row + n * this.rowBytes;
        for (let tap = 0; tap < 4; tap++) {
          addScaled(from + tap * this.rowBytes, this.y.weight(j, tap), row, this.rowBytes);
        }
      }
      for (let i = start; i < end; i++) {
        const weights = v128.load(this.x.weights + 16 * i);
        const from = this.row + 4 * this.x.first(i);
        const dx = f32x4.mul(weights, v128.load(from));
        const dy = f32x4.mul(weights, v128.load(from + this.rowBytes));
        const dz = f32x4.mul(weights, v128.load(from + 2 * this.rowBytes));
        store<f32>(points.x + to, <f32>(i * step) + sumLanes(dx));
        store<f32>(points.y + to, <f32>(j * step) + sumLanes(dy));
        store<f32>(points.z + to, <f32>(k * step) + sumLanes(dz));
        to += 4;
      }
    }
    return to;
  }

  /** Sets a field with the grid's layout to the sums of pull · slope · weight over the points. */
  gather(points: Points, field: usize): void {
    memory.fill(field, 0, 3 * this.volumeBytes);
    let at: usize = 0;
    for (let k = 0; k < this.nz; k++) {
      memory.fill(this.plane, 0, 3 * this.planeBytes);
      for (let j = 0; j < this.ny; j++) {
        const start = this.start(j + this.ny * k);
        const end = this.end(j + this.ny * k);
        if (start === end) continue;
        memory.fill(this.row, 0, 3 * this.rowBytes);
        for (let i = start; i < end; i++) {
          const pull = f32x4.splat(load<f32>(points.pull + at));
          const weights = f32x4.mul(pull, v128.load(this.x.weights + 16 * i));
          const to = this.row + 4 * this.x.first(i);
          addFour(weights, load<f32>(points.slopeX + at), to);
          addFour(weights, load<f32>(points.slopeY + at), to + this.rowBytes);
          addFour(weights, load<f32>(points.slopeZ + at), to + 2 * this.rowBytes);
          at += 4;
        }
        for (let n: usize = 0; n < 3; n++) {
          const row = this.row + n * this.rowBytes;
          const to = this.plane + n * this.planeBytes + this.y.first(j) * this.rowBytes;
          for (let tap = 0; tap < 4; tap++) {
            addScaled(row, this.y.weight(j, tap), to + tap * this.rowBytes, this.rowBytes);
          }
        }
      }
      for (let n: usize = 0; n < 3; n++) {
        const plane = this.plane + n * this.planeBytes;
        const to = field + n * this.volumeBytes + this.z.first(k) * this.planeBytes;
        for (let tap = 0; tap < 4; tap++) {
          addScaled(plane, this.z.weight(k, tap), to + tap * this.planeBytes, this.planeBytes);
        }
      }
    }
  }
}

function addFour(weights: v128, factor: f32, to: usize): void {
  v128.store(to, f32x4.add(v128.load(to), f32x4.mul(weights, f32x4.splat(factor))));
}
