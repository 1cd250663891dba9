/** Fits a grid to displacements that are known at scattered points. */
import { bendingEnergy } from "../base/bending";
import { FLOAT32, readDoubles, writeDoubles } from "../base/elements";
import { Grid, createGrid } from "../base/grid";
import { allocate, allocateZeroed, release } from "../base/memory";
import { Objective, minimise } from "./optimiser";
import { FitOptions } from "./options";
import { sumLanes } from "./points";
import { storeSplineWeights } from "./splinefield";

/** Each point has six floats: its position, then its displacement. */
const POINT_BYTES: usize = 24;

/** Each point has twelve floats: the weights of four control points on each axis. */
const WEIGHT_BYTES: usize = 48;

/**
 * Chosen so that with a smoothness of 1, details the size of a few control points lose about a
 * hundredth.
 */
const SMOOTHNESS: f64 = 0.01;

/** Points in millimetres, with their displacements. */
export class Displacements {
  readonly data: usize;
  count: i32 = 0;
  /** The box around the points. */
  readonly low: StaticArray<f64> = [Infinity, Infinity, Infinity];
  readonly high: StaticArray<f64> = [-Infinity, -Infinity, -Infinity];

  constructor(capacity: i32) {
    this.data = allocate(<usize>capacity * POINT_BYTES);
  }

  /** Adds a point. Points with infinite or missing numbers are left out. */
  add(x: f64, y: f64, z: f64, dx: f64, dy: f64, dz: f64): void {
    if (!isFinite(x + y + z + dx + dy + dz)) return;
    const to = this.data + <usize>this.count * POINT_BYTES;
    this.count++;
    store<f32>(to, <f32>x);
    store<f32>(to, <f32>y, 4);
    store<f32>(to, <f32>z, 8);
    store<f32>(to, <f32>dx, 12);
    store<f32>(to, <f32>dy, 16);
    store<f32>(to, <f32>dz, 20);
    for (let axis = 0; axis < 3; axis++) {
      const position = <f64>load<f32>(to + 4 * axis);
      this.low[axis] = min(this.low[axis], position);
      this.high[axis] = max(this.high[axis], position);
    }
  }

  /** Makes a grid without displacements that covers all points. */
  layGrid(spacing: f64): Grid {
    return layGrid(this.low, this.high, spacing);
  }
}

/**
 * Makes a grid that covers a box. Every place in the box has four control points on each axis,
 * `spacing` apart.
 */
export function layGrid(low: StaticArray<f64>, high: StaticArray<f64>, spacing: f64): Grid {
  const sizes = new StaticArray<i32>(3);
  const origin = new StaticArray<f64>(3);
  for (let axis = 0; axis < 3; axis++) {
    const cells = Math.floor((high[axis] - low[axis]) / spacing) + 1;
    if (!(cells <= 997)) throw new Error("A grid can't be that large.");
    sizes[axis] = <i32>cells + 3;
    origin[axis] = 0.5 * (low[axis] + high[axis] - spacing * (cells + 2));
  }
  return createGrid(
    sizes[0],
    sizes[1],
    sizes[2],
    spacing,
    spacing,
    spacing,
    origin[0],
    origin[1],
    origin[2],
  );
}

/**
 * The cost of a grid: the mean square of the remaining displacements, plus how strongly the grid is
 * bent.
 */
class FieldObjective extends Objective {
  /** The number of points that the grid covers. */
  private count: i32 = 0;
  /**
   * For each point, the first control point that acts on it, the weights, and the wanted
   * displacement.
   */
  private readonly firsts: usize;
  private readonly weights: usize;
  private readonly wanted: usize;
  private readonly floats: usize;
  private readonly sums: usize;
  private readonly row: usize;
  private readonly slice: usize;
  private readonly volume: usize;

  constructor(
    private readonly grid: Grid,
    displacements: Displacements,
    private readonly smoothness: f64,
  ) {
    super(3 * grid.points);
    const most = <usize>displacements.count;
    this.firsts = allocate(most * 4);
    this.weights = allocate(most * WEIGHT_BYTES);
    this.wanted = allocate(most * 12);
    this.floats = allocate(4 * this.unknowns);
    this.sums = allocate(4 * this.unknowns);
    this.row = grid.nx << 2;
    this.slice = this.row * grid.ny;
    this.volume = this.slice * grid.nz;
    for (let n: usize = 0; n < most; n++) this.add(displacements.data + n * POINT_BYTES);
    if (this.count === 0) throw new Error("The grid reaches no point of the displacement field.");
  }

  private add(point: usize): void {
    const grid = this.grid;
    const x = (load<f32>(point) - grid.ox) / grid.sx;
    const y = (load<f32>(point, 4) - grid.oy) / grid.sy;
    const z = (load<f32>(point, 8) - grid.oz) / grid.sz;
    const i = Math.floor(x);
    const j = Math.floor(y);
    const k = Math.floor(z);
    const isReached =
      i >= 1 && j >= 1 && k >= 1 && i < grid.nx - 2 && j < grid.ny - 2 && k < grid.nz - 2;
    if (!isReached) return;
    const weights = this.weights + this.count * WEIGHT_BYTES;
    storeSplineWeights(weights, x - i);
    storeSplineWeights(weights + 16, y - j);
    storeSplineWeights(weights + 32, z - k);
    const first = <i32>i - 1 + grid.nx * (<i32>j - 1 + grid.ny * (<i32>k - 1));
    store<i32>(this.firsts + 4 * this.count, first);
    memory.copy(this.wanted + 12 * this.count, point + 12, 12);
    this.count++;
  }

  /**
   * Stores, for each control point, the mean displacement around it as a first estimate. `window`
   * is the size of this neighbourhood in control points, from 1 to 2.
   */
  estimate(window: f64, unknowns: usize): void {
    const outer = <f32>min(max(window - 1, 0), 1);
    const taper = f32x4(outer, 1, 1, outer);
    const own = allocate(WEIGHT_BYTES);
    const counts = allocateZeroed(this.volume);
    memory.fill(this.sums, 0, 4 * this.unknowns);
    for (let n = 0; n < this.count; n++) {
      const first: usize = load<i32>(this.firsts + 4 * n) << 2;
      for (let at: usize = 0; at < WEIGHT_BYTES; at += 16) {
        const weights = v128.load(this.weights + n * WEIGHT_BYTES + at);
        v128.store(own + at, f32x4.mul(taper, weights));
      }
      this.spread(1, own, counts + first);
      for (let axis: usize = 0; axis < 3; axis++) {
        const wanted = load<f32>(this.wanted + 12 * n + 4 * axis);
        this.spread(wanted, own, this.sums + first + axis * this.volume);
      }
    }
    for (let n = 0; n < this.unknowns; n++) {
      const count = load<f32>(counts + ((4 * n) % this.volume));
      const sum = load<f32>(this.sums + 4 * n);
      store<f64>(unknowns + 8 * n, count > 0 ? sum / count : 0);
    }
    release(counts);
    release(own);
  }

  evaluate(unknowns: usize, slopes: usize): f64 {
    for (let n = 0; n < this.unknowns; n++) {
      store<f32>(this.floats + 4 * n, <f32>load<f64>(unknowns + 8 * n));
    }
    memory.fill(this.sums, 0, 4 * this.unknowns);
    let cost: f64 = 0;
    for (let n = 0; n < this.count; n++) {
      const weights = this.weights + n * WEIGHT_BYTES;
      const first: usize = load<i32>(this.firsts + 4 * n) << 2;
      for (let axis: usize = 0; axis < 3; axis++) {
        const at = first + axis * this.volume;
        const rest =
          this.combine(this.floats + at, weights) - load<f32>(this.wanted + 12 * n + 4 * axis);
        cost += <f64>rest * rest;
        if (slopes !== 0) this.spread(rest, weights, this.sums + at);
      }
    }
    const share = 1 / <f64>this.count;
    for (let n = 0; n < this.unknowns && slopes !== 0; n++) {
      store<f64>(slopes + 8 * n, 2 * share * load<f32>(this.sums + 4 * n));
    }
    const square = this.grid.sx * this.grid.sx;
    const weight = SMOOTHNESS * this.smoothness * square * square;
    return share * cost + weight * bendingEnergy(this.grid, unknowns, slopes, weight);
  }

  /** The weighted sum of 4 × 4 × 4 control points. */
  private combine(from: usize, weights: usize): f32 {
    let sum = f32x4.splat(0);
    for (let k: usize = 0; k < 4; k++) {
      for (let j: usize = 0; j < 4; j++) {
        const weight = load<f32>(weights + 4 * j, 16) * load<f32>(weights + 4 * k, 32);
        const four = v128.load(from + j * this.row + k * this.slice);
        sum = f32x4.add(sum, f32x4.mul(f32x4.splat(weight), four));
      }
    }
    return sumLanes(f32x4.mul(sum, v128.load(weights)));
  }

  /** Adds a value to 4 × 4 × 4 control points, each time multiplied by its weight. */
  private spread(value: f32, weights: usize, to: usize): void {
    const own = f32x4.mul(f32x4.splat(value), v128.load(weights));
    for (let k: usize = 0; k < 4; k++) {
      for (let j: usize = 0; j < 4; j++) {
        const weight = load<f32>(weights + 4 * j, 16) * load<f32>(weights + 4 * k, 32);
        const at = to + j * this.row + k * this.slice;
        v128.store(at, f32x4.add(v128.load(at), f32x4.mul(f32x4.splat(weight), own)));
      }
    }
  }
}

/**
 * Fits a grid to known displacements. With `fromGrid` the search begins with the grid's own
 * displacements.
 */
export function fitGrid(
  grid: Grid,
  displacements: Displacements,
  options: FitOptions,
  fromGrid: bool = false,
): void {
  const objective = new FieldObjective(grid, displacements, options.smoothness);
  const unknowns = allocate(8 * objective.unknowns);
  if (fromGrid) readDoubles(FLOAT32, grid.data, unknowns, objective.unknowns);
  else objective.estimate(options.window, unknowns);
  // A step moves all control points at once, so its length grows with the root of their number.
  const size = Math.sqrt(objective.unknowns);
  for (let n = 0, step = options.step; n < options.steps; n++, step *= 0.5) {
    const tolerance = options.tolerance * size;
    minimise(options.method, objective, unknowns, step * size, options.iterations, tolerance);
  }
  writeDoubles(FLOAT32, unknowns, grid.data, objective.unknowns);
  release(unknowns);
}
