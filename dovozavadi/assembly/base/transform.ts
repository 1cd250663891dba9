/**
 * A transformation maps millimetres of a reference image to millimetres of a target image. Voxel
 * (i, j, k) of an image lies at (i, j, k) times its spacing.
 *
 * Many points are mapped at once. They lie in three lines of doubles for x, y and z, `bytes` apart.
 */
import { COLLECTION, COMBO, GRID, MATRIX } from "./block";
import { elementBytes, readDoubles } from "./elements";
import { Grid, Lattice, LatticeRows } from "./grid";
import { MATRIX_BYTES } from "./linear";
import { allocate, blockBytes } from "./memory";
import { SampleLine, SourceVolume } from "./sampling";

/** Combos and collections have this many bytes before their parts. */
const COMPOUND_HEAD: usize = 20;

/** One step of a transformation: a matrix, or if that is 0 a lattice. */
class Step {
  constructor(
    readonly matrix: usize,
    readonly lattice: Lattice | null,
  ) {}

  apply(points: usize, bytes: usize, count: i32): void {
    const lattice = this.lattice;
    if (lattice) lattice.displace(points, bytes, count);
    else multiplyPoints(this.matrix, points, bytes, count);
  }
}

function multiplyPoints(matrix: usize, points: usize, bytes: usize, count: i32): void {
  for (let i = 0; i < count; i += 2) {
    const isPair = i + 1 < count;
    const x = loadPair(points, isPair);
    const y = loadPair(points + bytes, isPair);
    const z = loadPair(points + 2 * bytes, isPair);
    storePair(points, multiplyRow(matrix, x, y, z), isPair);
    storePair(points + bytes, multiplyRow(matrix + 32, x, y, z), isPair);
    storePair(points + 2 * bytes, multiplyRow(matrix + 64, x, y, z), isPair);
    points += 16;
  }
}

/** Loads two doubles, or the last one twice when there is no second. */
function loadPair(from: usize, isPair: bool): v128 {
  return isPair ? v128.load(from) : v128.load64_splat(from);
}

function storePair(to: usize, pair: v128, isPair: bool): void {
  if (isPair) v128.store(to, pair);
  else v128.store64_lane(to, pair, 0);
}

function multiplyRow(row: usize, x: v128, y: v128, z: v128): v128 {
  const xy = f64x2.add(
    f64x2.mul(v128.load64_splat(row), x),
    f64x2.mul(v128.load64_splat(row, 8), y),
  );
  const z0 = f64x2.add(f64x2.mul(v128.load64_splat(row, 16), z), v128.load64_splat(row, 24));
  return f64x2.add(xy, z0);
}

export abstract class Mapping {
  /** Maps points in place. One point of three doubles has lines that are 8 bytes apart. */
  abstract map(points: usize, bytes: usize, count: i32): void;
}

/**
 * A chain of matrices and grids. The first acts first. Neighbouring matrices are joined into one.
 */
export class Transformation extends Mapping {
  readonly steps: Step[] = [];

  /** Appends the linear, grid or combo transformation or the collection that a block holds. */
  addBlock(address: usize): void {
    const room = blockBytes(address);
    if (room === 0) throw new Error("There is no block at this address.");
    this.addPart(address, address + room);
  }

  /** Appends a 4 × 4 matrix of doubles, row by row; its last row counts as 0 0 0 1. */
  addMatrix(matrix: usize): void {
    let sum: f64 = 0;
    for (let n = 0; n < 12; n++) sum += Math.abs(load<f64>(matrix + 8 * n));
    if (!isFinite(sum)) throw new Error("A matrix holds a value that is not a number.");
    const copy = allocate(MATRIX_BYTES);
    const last = this.steps.length - 1;
    if (last >= 0 && this.steps[last].matrix !== 0) {
      multiplyAffine(matrix, this.steps[last].matrix, copy);
      this.steps.pop();
    } else {
      memory.copy(copy, matrix, MATRIX_BYTES);
    }
    for (let n = 12; n < 16; n++) store<f64>(copy + 8 * n, n === 15 ? 1 : 0);
    this.steps.push(new Step(copy, null));
  }

  /** Appends a copy of a grid. */
  addGrid(grid: Grid): void {
    this.steps.push(new Step(0, new Lattice(grid)));
  }

  /** Appends the steps of another transformation. */
  add(other: Transformation): void {
    for (let n = 0; n < other.steps.length; n++) {
      const step = other.steps[n];
      if (step.matrix !== 0) this.addMatrix(step.matrix);
      else this.steps.push(step);
    }
  }

  /** Whether it holds no grid. */
  get isLinear(): bool {
    return this.steps.length === 0 || (this.steps.length === 1 && this.steps[0].matrix !== 0);
  }

  override map(points: usize, bytes: usize, count: i32): void {
    for (let n = 0; n < this.steps.length; n++) this.steps[n].apply(points, bytes, count);
  }

  /** The product of the matrices without the grids: 4 × 4 doubles, row by row. */
  linearPart(): usize {
    const matrices = new Transformation();
    matrices.addMatrix(scaling(1, 1, 1));
    for (let n = 0; n < this.steps.length; n++) {
      if (this.steps[n].matrix !== 0) matrices.addMatrix(this.steps[n].matrix);
    }
    return matrices.steps[0].matrix;
  }

  /** Appends a block, or a part of a compound block. Returns the address behind it. */
  private addPart(address: usize, end: usize): usize {
    if (address + COMPOUND_HEAD > end) throw new Error("A transformation is shorter than it says.");
    const kind = load<u32>(address);
    if (kind === MATRIX) return this.addMatrixBlock(address, end);
    if (kind === GRID) {
      const grid = new Grid(address, end);
      this.addGrid(grid);
      return address + grid.bytes;
    }
    if (kind === COMBO) return this.addCombo(address, end);
    if (kind !== COLLECTION) throw new Error("This block is not a transformation.");
    const parts = load<u32>(address, 16);
    let at = address + COMPOUND_HEAD;
    for (let n: u32 = 0; n < parts; n++) at = this.addPart(at, end);
    return at;
  }

  /** The matrix of a linear transformation, alone or followed by its parameters and its mode. */
  private addMatrixBlock(address: usize, end: usize): usize {
    const type = load<u32>(address, 4);
    const values = address + 16 + load<u32>(address, 8);
    const bytes = load<u32>(address, 12);
    const count = bytes / elementBytes(type);
    const isSquare = load<i32>(address, 16) === 4 && load<i32>(address, 20) === 4;
    if (load<u32>(address, 8) !== 8 || !((count === 16 && isSquare) || count === 29)) {
      throw new Error("This matrix is not a linear transformation.");
    }
    if (values > end || bytes > <u32>(end - values)) {
      throw new Error("A transformation is shorter than it says.");
    }
    const matrix = allocate(MATRIX_BYTES);
    readDoubles(type, values, matrix, 16);
    this.addMatrix(matrix);
    return values + bytes;
  }

  /** The linear part stands first in the block, but acts after all grids; the last grid acts first. */
  private addCombo(address: usize, end: usize): usize {
    const count = load<u32>(address, 16);
    const linear = new Transformation();
    let at = linear.addPart(address + COMPOUND_HEAD, end);
    const grids: Grid[] = [];
    for (let n: u32 = 0; n < count; n++) {
      const grid = new Grid(at, end);
      grids.push(grid);
      at += grid.bytes;
    }
    while (grids.length > 0) this.addGrid(grids.pop());
    this.add(linear);
    return at;
  }
}

/** `result` = `a` times `b`, rows 0 to 2 only. */
function multiplyAffine(a: usize, b: usize, result: usize): void {
  for (let row = 0; row < 3; row++) {
    for (let column = 0; column < 4; column++) {
      let sum = column === 3 ? load<f64>(a + 8 * (4 * row + 3)) : 0;
      for (let n = 0; n < 3; n++) {
        sum += load<f64>(a + 8 * (4 * row + n)) * load<f64>(b + 8 * (4 * n + column));
      }
      store<f64>(result + 8 * (4 * row + column), sum);
    }
  }
}

/** A 4 × 4 matrix that scales the axes. */
function scaling(x: f64, y: f64, z: f64): usize {
  const matrix = allocate(MATRIX_BYTES);
  memory.fill(matrix, 0, MATRIX_BYTES);
  store<f64>(matrix, x);
  store<f64>(matrix, y, 40);
  store<f64>(matrix, z, 80);
  store<f64>(matrix, 1, 120);
  return matrix;
}

/** Maps the voxels of a reference grid into a target image, row by row along x. */
export class VoxelMap {
  /** The target's voxel coordinates for the last row: lines for x, y and z, `bytes` apart. */
  readonly points: usize;
  readonly bytes: usize;
  private readonly steps: Step[];
  /** The four corners of a band of rows, for `fetch`. */
  private readonly corners: usize = allocate(3 * 32);
  /** Replaces the first two steps when the first grid is parallel to the image's axes. */
  private rows: LatticeRows | null = null;

  /** Rows have `nx` voxels. The reference has the spacing (sx, sy, sz), the target (tx, ty, tz). */
  constructor(
    transformation: Transformation,
    readonly nx: i32,
    sx: f64,
    sy: f64,
    sz: f64,
    tx: f64 = 1,
    ty: f64 = 1,
    tz: f64 = 1,
  ) {
    const chain = new Transformation();
    chain.addMatrix(scaling(sx, sy, sz));
    chain.add(transformation);
    if (tx !== 1 || ty !== 1 || tz !== 1) {
      if (chain.steps[chain.steps.length - 1].matrix === 0)
        chain.steps.push(new Step(scaling(1, 1, 1), null));
      // Dividing gives whole numbers for equal spacings; multiplying by 1 / t would not.
      const last = chain.steps[chain.steps.length - 1].matrix;
      for (let n = 0; n < 4; n++) {
        store<f64>(last + 8 * n, load<f64>(last + 8 * n) / tx);
        store<f64>(last + 8 * n, load<f64>(last + 8 * n, 32) / ty, 32);
        store<f64>(last + 8 * n, load<f64>(last + 8 * n, 64) / tz, 64);
      }
    }
    this.steps = chain.steps;
    this.bytes = nx * 8;
    this.points = allocate(3 * this.bytes);
    if (this.steps.length > 1 && isAlongAxes(this.steps[0].matrix)) {
      const first = this.steps[0].matrix;
      const lattice = this.steps[1].lattice!;
      this.rows = new LatticeRows(lattice, nx, load<f64>(first, 24), load<f64>(first));
    }
  }

  /** Whether each row is mapped to a straight line with even steps. */
  get isLinear(): bool {
    return this.steps.length === 1;
  }

  /** Maps a row into `points`. */
  row(j: i32, k: i32): void {
    const matrix = this.steps[0].matrix;
    const points = this.points;
    const bytes = this.bytes;
    let next = 1;
    const rows = this.rows;
    if (rows) {
      const y = load<f64>(matrix, 40) * j + load<f64>(matrix, 56);
      const z = load<f64>(matrix, 80) * k + load<f64>(matrix, 88);
      rows.displace(y, z, points, bytes);
      next = 2;
    } else {
      for (let axis = 0; axis < 3; axis++) {
        const line = points + <usize>axis * bytes;
        const start = this.startOfRow(axis, j, k);
        const step = load<f64>(matrix + 32 * axis);
        for (let i = 0; i < this.nx; i++) store<f64>(line + 8 * i, start + i * step);
      }
    }
    for (; next < this.steps.length; next++) this.steps[next].apply(points, bytes, this.nx);
  }

  /** Sets `line` to the places of a row's voxels in the target, which `source` holds. */
  locate(j: i32, k: i32, source: SourceVolume, line: SampleLine): void {
    if (!this.isLinear) {
      this.row(j, k);
      return line.atPoints(source, this.nx, this.points, this.bytes);
    }
    const matrix = this.steps[0].matrix;
    line.alongLine(
      source,
      this.nx,
      this.startOfRow(0, j, k),
      this.startOfRow(1, j, k),
      this.startOfRow(2, j, k),
      load<f64>(matrix),
      load<f64>(matrix, 32),
      load<f64>(matrix, 64),
    );
  }

  /**
   * Brings into the cache what the rows from j to j + `count` of slice k will read. When the
   * transformation rotates, voxels are needed in scattered order, and the processor would wait for
   * each. Read in storage order, they arrive in one stream.
   */
  fetch(j: i32, k: i32, count: i32, source: SourceVolume): void {
    // What the slice before needed is still in the cache.
    this.mapCorners(j, k - 1, count);
    const lowBefore = k > 0 ? this.lowest(2, source.nz) : 0;
    const highBefore = k > 0 ? this.highest(2, source.nz) : 0;
    this.mapCorners(j, k, count);
    const first = this.lowest(1, source.ny);
    const end = this.highest(1, source.ny);
    const high = this.highest(2, source.nz);
    for (let slice = this.lowest(2, source.nz); slice < high; slice++) {
      if (slice < lowBefore || slice >= highBefore) source.fetch(slice, first, end);
    }
  }

  /**
   * Maps the corners of some rows of a slice into the target. With grids this is only approximate.
   */
  private mapCorners(j: i32, k: i32, count: i32): void {
    const corners = this.corners;
    for (let n = 0; n < 4; n++) {
      store<f64>(corners + 8 * n, n & 1 ? this.nx : 0);
      store<f64>(corners + 8 * n, n & 2 ? j + count : j, 32);
      store<f64>(corners + 8 * n, k, 64);
    }
    for (let n = 0; n < this.steps.length; n++) this.steps[n].apply(corners, 32, 4);
  }

  /** The first index on an axis of the target that these rows need. */
  private lowest(axis: i32, size: i32): i32 {
    let value: f64 = size;
    for (let n = 0; n < 4; n++) value = min(value, load<f64>(this.corners + 32 * axis + 8 * n));
    return <i32>max(0, Math.floor(value));
  }

  /** The index after the last one on an axis of the target that these rows need. */
  private highest(axis: i32, size: i32): i32 {
    let value: f64 = -2;
    for (let n = 0; n < 4; n++) value = max(value, load<f64>(this.corners + 32 * axis + 8 * n));
    return <i32>min(<f64>size, Math.floor(value) + 2);
  }

  private startOfRow(axis: i32, j: i32, k: i32): f64 {
    const matrix = this.steps[0].matrix + 32 * axis;
    return load<f64>(matrix, 8) * j + load<f64>(matrix, 16) * k + load<f64>(matrix, 24);
  }
}

/** Whether a matrix only moves and scales, without rotation or shear. */
function isAlongAxes(matrix: usize): bool {
  for (let row = 0; row < 3; row++) {
    for (let column = 0; column < 3; column++) {
      if (row !== column && load<f64>(matrix + 32 * row + 8 * column) !== 0) return false;
    }
  }
  return true;
}
