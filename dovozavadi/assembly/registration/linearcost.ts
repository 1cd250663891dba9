/** The cost of a linear transformation between two images. */
import { invert, multiply } from "../base/algebra";
import { ImageBlock } from "../base/image";
import { MATRIX_BYTES, halfway } from "../base/linear";
import { allocate } from "../base/memory";
import { setMatrix, strain, unknownsOf } from "./linearmodel";
import { Objective } from "./optimiser";
import { Points, readTarget, sumLanes } from "./points";
import { Similarity, WORST } from "./similarity";

/** Each unknown is changed by this much to both sides to see how the matrix changes. */
const DIFFERENCE: f64 = 1e-3;

/**
 * Leads from a fit to the whole mapping. The fit acts about the reference's centre. From there, a
 * given mapping leads on to the target.
 */
export class Placement {
  readonly centre: usize = allocate(24);
  readonly onward: usize = allocate(MATRIX_BYTES);
  private readonly whole: usize = allocate(MATRIX_BYTES);

  /**
   * `initial` is a 4 × 4 matrix. With `recentre` it is moved so that it maps the reference's centre
   * to the target's. With `isBackward`, points of the target are looked up in the reference.
   * `reversed` has a bit for each axis that is reversed about the reference's centre.
   */
  constructor(
    reference: ImageBlock,
    target: ImageBlock,
    initial: usize,
    recentre: bool,
    readonly isBackward: bool,
    reversed: i32 = 0,
  ) {
    memory.copy(this.onward, initial, MATRIX_BYTES);
    for (let n = 0; n < 3; n++) store<f64>(this.centre + 8 * n, halfway(reference, n));
    for (let n = 0; n < 3; n++) {
      const row = this.onward + 32 * n;
      const there = turnedPart(row, this.centre) + load<f64>(row, 24);
      const to = recentre ? halfway(target, n) : there;
      for (let axis = 0; axis < 3; axis++) {
        const element = row + 8 * axis;
        if ((reversed >> axis) & 1) store<f64>(element, -load<f64>(element));
      }
      store<f64>(row, to - turnedPart(row, this.centre), 24);
    }
  }

  /**
   * Stores the whole mapping for a fit's unknowns, a 4 × 4 matrix. Afterwards `fit` holds its first
   * part.
   */
  store(mode: i32, unknowns: usize, fit: usize, to: usize): void {
    setMatrix(mode, unknowns, fit);
    for (let row = 0; row < 3; row++) {
      const at = fit + 32 * row;
      const from = load<f64>(this.centre + 8 * row) - turnedPart(at, this.centre);
      store<f64>(at, load<f64>(at, 24) + from, 24);
    }
    multiply(this.onward, fit, to, 4, 4, 4);
  }

  /** Stores the mapping from the image that has the points to the one where they are looked up. */
  storeForPoints(mode: i32, unknowns: usize, fit: usize, to: usize): void {
    if (!this.isBackward) return this.store(mode, unknowns, fit, to);
    this.store(mode, unknowns, fit, this.whole);
    invert(this.whole, to, 4);
  }
}

/** The product of a point with a matrix row's first three elements. */
export function turnedPart(row: usize, point: usize): f64 {
  return (
    load<f64>(row) * load<f64>(point) +
    load<f64>(row, 8) * load<f64>(point, 8) +
    load<f64>(row, 16) * load<f64>(point, 16)
  );
}

/** The cost of moves away from a start. A move by 1 displaces the points by 1 mm on average. */
export class LinearObjective extends Objective {
  /** The whole mapping and the unknowns of the last evaluation. */
  readonly matrix: usize = allocate(4 * MATRIX_BYTES);
  readonly values: usize;
  private readonly above: usize = this.matrix + MATRIX_BYTES;
  private readonly below: usize = this.above + MATRIX_BYTES;
  private readonly fit: usize = this.below + MATRIX_BYTES;
  private readonly pulls: usize = allocate(96);
  /** How the matrix changes with each move: twelve doubles for each. */
  private readonly changes: usize;
  /** How the unknowns change with each move. */
  private readonly scales: usize;

  /**
   * `start` holds the unknowns with which the moves begin. `stiffness` times the fit's strain is
   * added to the cost.
   */
  constructor(
    private readonly mode: i32,
    private readonly placement: Placement,
    private readonly start: usize,
    private readonly points: Points,
    private readonly target: ImageBlock,
    private readonly similarity: Similarity,
    private readonly stiffness: f64 = 0,
  ) {
    super(unknownsOf(mode));
    this.changes = allocate(96 * this.unknowns);
    this.values = allocate(8 * this.unknowns);
    this.scales = allocate(8 * this.unknowns);
    memory.copy(this.values, start, 8 * this.unknowns);
    for (let n = 0; n < this.unknowns; n++) store<f64>(this.scales + 8 * n, 1);
    this.setChanges();
    for (let n = 0; n < this.unknowns; n++) {
      store<f64>(this.scales + 8 * n, 1 / this.displacement(this.changes + 96 * n));
    }
  }

  /** How far a change of the matrix displaces the points: the root mean square. */
  private displacement(change: usize): f64 {
    let sum: f64 = 0;
    const points = this.points;
    for (let i: usize = 0; i < points.bytes; i += 64) {
      const x = load<f32>(points.x + i);
      const y = load<f32>(points.y + i);
      const z = load<f32>(points.z + i);
      for (let row = change; row < change + 96; row += 32) {
        const turned = load<f64>(row) * x + load<f64>(row, 8) * y + load<f64>(row, 16) * z;
        const moved = turned + load<f64>(row, 24);
        sum += moved * moved;
      }
    }
    return Math.sqrt((16 * sum) / points.count);
  }

  private setChanges(): void {
    for (let n = 0; n < this.unknowns; n++) {
      const at = this.values + 8 * n;
      const value = load<f64>(at);
      store<f64>(at, value + DIFFERENCE);
      this.placement.storeForPoints(this.mode, this.values, this.fit, this.above);
      store<f64>(at, value - DIFFERENCE);
      this.placement.storeForPoints(this.mode, this.values, this.fit, this.below);
      store<f64>(at, value);
      const scale = load<f64>(this.scales + 8 * n) / (2 * DIFFERENCE);
      for (let i: usize = 0; i < 96; i += 8) {
        const change = load<f64>(this.above + i) - load<f64>(this.below + i);
        store<f64>(this.changes + 96 * n + i, change * scale);
      }
    }
  }

  /**
   * Moves the points and reads the target there. From now on, the points that lie inside the target
   * count.
   */
  settle(point: usize): void {
    this.points.isSettled = false;
    this.look(point);
    this.points.isSettled = true;
  }

  private look(point: usize, withSlopes: bool = false): void {
    for (let n: usize = 0, end: usize = this.unknowns << 3; n < end; n += 8) {
      const move = load<f64>(point + n) * load<f64>(this.scales + n);
      store<f64>(this.values + n, load<f64>(this.start + n) + move);
    }
    this.placement.storeForPoints(this.mode, this.values, this.fit, this.matrix);
    readTarget(this.points, this.target, this.matrix, withSlopes);
  }

  evaluate(point: usize, slopes: usize): f64 {
    this.look(point, slopes !== 0);
    const likeness = this.similarity.compare(this.points);
    if (likeness === WORST) {
      if (slopes !== 0) memory.fill(slopes, 0, 8 * this.unknowns);
      return WORST;
    }
    const cost =
      likeness + (this.stiffness > 0 ? this.stiffness * strain(this.mode, this.values) : 0);
    if (slopes === 0) return cost;
    this.similarity.pull(this.points);
    sumPulls(this.points, this.points.slopeX, this.pulls);
    sumPulls(this.points, this.points.slopeY, this.pulls + 32);
    sumPulls(this.points, this.points.slopeZ, this.pulls + 64);
    this.setChanges();
    for (let n = 0; n < this.unknowns; n++) {
      const change = this.changes + 96 * n;
      let sum: f64 = 0;
      for (let i: usize = 0; i < 96; i += 8) {
        sum += load<f64>(this.pulls + i) * load<f64>(change + i);
      }
      if (this.stiffness > 0) sum += this.stiffness * this.strainSlope(n);
      store<f64>(slopes + 8 * n, sum);
    }
    return cost;
  }

  private strainSlope(n: i32): f64 {
    const at = this.values + 8 * n;
    const value = load<f64>(at);
    store<f64>(at, value + DIFFERENCE);
    const above = strain(this.mode, this.values);
    store<f64>(at, value - DIFFERENCE);
    const below = strain(this.mode, this.values);
    store<f64>(at, value);
    return (load<f64>(this.scales + 8 * n) * (above - below)) / (2 * DIFFERENCE);
  }
}

/** How the cost changes with one row of the matrix that maps the points. */
function sumPulls(points: Points, slopes: usize, to: usize): void {
  memory.fill(to, 0, 32);
  // Floats lose digits in long sums.
  for (let start: usize = 0, last = points.bytes; start < last; start += 4096) {
    const end = min(last, start + 4096);
    let x = f32x4.splat(0);
    let y = f32x4.splat(0);
    let z = f32x4.splat(0);
    let one = f32x4.splat(0);
    for (let at = start; at < end; at += 16) {
      const pull = f32x4.mul(v128.load(points.pull + at), v128.load(slopes + at));
      x = f32x4.add(x, f32x4.mul(pull, v128.load(points.x + at)));
      y = f32x4.add(y, f32x4.mul(pull, v128.load(points.y + at)));
      z = f32x4.add(z, f32x4.mul(pull, v128.load(points.z + at)));
      one = f32x4.add(one, pull);
    }
    store<f64>(to, load<f64>(to) + sumLanes(x));
    store<f64>(to, load<f64>(to, 8) + sumLanes(y), 8);
    store<f64>(to, load<f64>(to, 16) + sumLanes(z), 16);
    store<f64>(to, load<f64>(to, 24) + sumLanes(one), 24);
  }
}
