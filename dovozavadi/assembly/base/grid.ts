import { addMultiple } from "./algebra";
import { GRID, createBlock } from "./block";
import { FLOAT32 } from "./elements";
import { LINEAR, combine, storeWeights } from "./interpolate";
import { allocate } from "./memory";
import { SampleLine, SourceVolume } from "./sampling";

const HEADER_BYTES: u32 = 40;

/**
 * The cubic B-spline as polynomials that give the weights of four control points; for their order
 * see interpolate.ts.
 */
export const SPLINE = memory.data<f64>([
  0.16666666666666666, 0.6666666666666666, 0.16666666666666666, 0, -0.5, 0, 0.5, 0, 0.5, -1, 0.5, 0,
  -0.16666666666666666, 0.5, -0.5, 0.16666666666666666,
]);

/**
 * A displacement field on a lattice of control points, in millimetres. At `data` lie floats: all x
 * displacements, then all y, then all z. Between the control points the field is a cubic B-spline,
 * or trilinear.
 */
export class Grid {
  readonly isSpline: bool;
  readonly nx: i32;
  readonly ny: i32;
  readonly nz: i32;
  readonly sx: f64;
  readonly sy: f64;
  readonly sz: f64;
  /** Position of the first control point. */
  readonly ox: f64;
  readonly oy: f64;
  readonly oz: f64;
  /** The number of control points. */
  readonly points: u32;
  readonly data: usize;

  /** Reads the grid block at an address. `end` is where the memory around it ends. */
  constructor(
    readonly address: usize,
    end: usize,
  ) {
    this.data = address + 16 + HEADER_BYTES;
    if (
      this.data > end ||
      load<u32>(address) !== GRID ||
      load<u32>(address, 4) !== FLOAT32 ||
      load<u32>(address, 8) !== HEADER_BYTES
    ) {
      throw new Error("This block is not a grid transformation.");
    }
    this.isSpline = load<i32>(address, 16) !== 0;
    this.nx = load<i32>(address, 20);
    this.ny = load<i32>(address, 24);
    this.nz = load<i32>(address, 28);
    this.sx = load<f32>(address, 32);
    this.sy = load<f32>(address, 36);
    this.sz = load<f32>(address, 40);
    this.ox = load<f32>(address, 44);
    this.oy = load<f32>(address, 48);
    this.oz = load<f32>(address, 52);
    const points = <f64>this.nx * <f64>this.ny * <f64>this.nz;
    const bytes = 12 * points;
    if (min(this.nx, min(this.ny, this.nz)) < 1 || bytes !== <f64>load<u32>(address, 12)) {
      throw new Error("A grid has more or fewer displacements than its dimensions say.");
    }
    if (bytes > <f64>(end - this.data)) throw new Error("A grid is shorter than it says.");
    if (
      !isFinite(this.ox + this.oy + this.oz) ||
      !isFinite(1 / this.sx + 1 / this.sy + 1 / this.sz)
    ) {
      throw new Error("A grid needs a finite origin and spacings other than 0.");
    }
    this.points = <u32>points;
  }

  /** Bytes of the whole block. */
  get bytes(): usize {
    return 16 + HEADER_BYTES + 12 * <usize>this.points;
  }
}

/** Makes a grid without displacements. Its `address` is a block that an entry can return. */
export function createGrid(
  nx: i32,
  ny: i32,
  nz: i32,
  sx: f64,
  sy: f64,
  sz: f64,
  ox: f64,
  oy: f64,
  oz: f64,
  isSpline: bool = true,
): Grid {
  const bytes = 12 * <u64>nx * <u64>ny * <u64>nz;
  const address = createBlock(GRID, FLOAT32, HEADER_BYTES, bytes);
  store<i32>(address, isSpline ? 1 : 0, 16);
  store<i32>(address, nx, 20);
  store<i32>(address, ny, 24);
  store<i32>(address, nz, 28);
  store<f32>(address, <f32>sx, 32);
  store<f32>(address, <f32>sy, 36);
  store<f32>(address, <f32>sz, 40);
  store<f32>(address, <f32>ox, 44);
  store<f32>(address, <f32>oy, 48);
  store<f32>(address, <f32>oz, 52);
  memory.fill(address + 56, 0, <usize>bytes);
  return new Grid(address, address + 56 + <usize>bytes);
}

/** How many points are mapped at once. */
const GROUP: i32 = 256;

/** A copy of a grid's displacements, prepared for mapping many points. */
export class Lattice {
  readonly factors: usize;
  readonly x: SourceVolume;
  readonly y: SourceVolume;
  readonly z: SourceVolume;
  private readonly line: SampleLine = new SampleLine(GROUP);
  private readonly values: usize = allocate((GROUP + 4) * 4);

  constructor(readonly grid: Grid) {
    this.factors = grid.isSpline ? SPLINE : LINEAR;
    const bytes: usize = grid.points << 2;
    this.x = new SourceVolume(FLOAT32, grid.nx, grid.ny, grid.nz);
    this.y = new SourceVolume(FLOAT32, grid.nx, grid.ny, grid.nz);
    this.z = new SourceVolume(FLOAT32, grid.nx, grid.ny, grid.nz);
    this.x.fill(grid.data);
    this.y.fill(grid.data + bytes);
    this.z.fill(grid.data + 2 * bytes);
  }

  /** Displaces points in place. Their x, y and z are three lines of doubles, `bytes` apart. */
  displace(points: usize, bytes: usize, count: i32): void {
    for (let start = 0; start < count; start += GROUP) {
      this.displaceGroup(points + ((<usize>start) << 3), bytes, min(count - start, GROUP));
    }
  }

  private displaceGroup(points: usize, bytes: usize, count: i32): void {
    const grid = this.grid;
    const line = this.line;
    for (let i = 0; i < count; i++) {
      const point = points + ((<usize>i) << 3);
      const x = (load<f64>(point) - grid.ox) / grid.sx;
      const y = (load<f64>(point + bytes) - grid.oy) / grid.sy;
      const z = (load<f64>(point + 2 * bytes) - grid.oz) / grid.sz;
      const bx = this.cell(x, grid.nx);
      const by = this.cell(y, grid.ny);
      const bz = this.cell(z, grid.nz);
      line.place(this.x, i, bx, by, bz, x - Math.trunc(x), y - Math.trunc(y), z - Math.trunc(z));
    }
    line.end = count;
    this.add(this.x, points, count);
    this.add(this.y, points + bytes, count);
    this.add(this.z, points + 2 * bytes, count);
  }

  private add(displacements: SourceVolume, to: usize, count: i32): void {
    combine(displacements, this.line, this.values, this.factors);
    for (let i = 0; i < count; i++) {
      const at = to + ((<usize>i) << 3);
      store<f64>(at, load<f64>(at) + load<f32>(this.values + ((<usize>i) << 2)));
    }
  }

  /**
   * Index of the control point below a position, which is given in control points. Beyond the
   * lattice a spline keeps the fraction of the position, so that the mapping ripples there; a
   * trilinear grid is flat.
   */
  cell(position: f64, size: i32): i32 {
    const lowest = this.grid.isSpline ? 0 : -1;
    if (position >= size) return size - 1;
    return position > lowest ? <i32>position : lowest;
  }
}

/**
 * Displaces the voxels of a regular grid row by row. The neighbours along z are summed once for
 * each slice, and those along y once for each row. So a point takes 4 products for each of x, y and
 * z, not 64.
 */
export class LatticeRows {
  /** For each point of a row, the control point below it. */
  private readonly cells: usize;
  private readonly weights: usize;
  private readonly weightsAcross: usize = allocate(32);
  /** The sums for the current slice and row: doubles for x, y and z, margins included. */
  private readonly slice: usize;
  private readonly sliceBytes: usize;
  private readonly row: usize;
  private readonly rowBytes: usize;
  /** The z for which `slice` holds the sums. */
  private z: f64 = NaN;

  /** Point i of a row lies at x = start + i · step. */
  constructor(
    private readonly lattice: Lattice,
    private readonly count: i32,
    private readonly start: f64,
    private readonly step: f64,
  ) {
    const grid = lattice.grid;
    this.cells = allocate(count * 4);
    this.weights = allocate(count * 32);
    // One more, as vectors of two may reach past the end.
    this.sliceBytes = (lattice.x.slice + 1) * 8;
    this.slice = allocate(3 * this.sliceBytes);
    this.rowBytes = (lattice.x.row + 1) * 8;
    this.row = allocate(3 * this.rowBytes);
    for (let i = 0; i < count; i++) {
      const x = (start + i * step - grid.ox) / grid.sx;
      store<i32>(this.cells + 4 * i, lattice.cell(x, grid.nx));
      storeWeights(this.weights + 32 * i, x - Math.trunc(x), lattice.factors);
    }
  }

  /**
   * Stores where the points of the row at (y, z) are displaced to: three lines of doubles for x, y
   * and z, `bytes` apart.
   */
  displace(y: f64, z: f64, points: usize, bytes: usize): void {
    if (z !== this.z) this.combineSlices(z);
    this.combineRows(y);
    const row = this.row;
    const rowBytes = this.rowBytes;
    const start = this.start;
    const step = this.step;
    let cell = this.cells;
    let weights = this.weights;
    for (let i = 0, count = this.count; i < count; i++) {
      const low = v128.load(weights);
      const high = v128.load(weights, 16);
      // The first of the four neighbours lies one before the control point, and the margin is two
      // wide.
      const from = row + 8 * (load<i32>(cell) + 1);
      store<f64>(points, start + i * step + sumProducts(from, low, high));
      store<f64>(points + bytes, y + sumProducts(from + rowBytes, low, high));
      store<f64>(points + 2 * bytes, z + sumProducts(from + 2 * rowBytes, low, high));
      cell += 4;
      weights += 32;
      points += 8;
    }
  }

  private combineSlices(z: f64): void {
    const lattice = this.lattice;
    const grid = lattice.grid;
    const position = (z - grid.oz) / grid.sz;
    storeWeights(this.weightsAcross, position - Math.trunc(position), lattice.factors);
    // From here on lie the first of the four neighbouring slices and its margins.
    const step = lattice.x.slice;
    const corner = 4 * ((lattice.cell(position, grid.nz) - 1) * step - 2 * lattice.x.row - 2);
    memory.fill(this.slice, 0, 3 * this.sliceBytes);
    for (let n = 0; n < 4; n++) {
      const weight = load<f64>(this.weightsAcross + 8 * n);
      const from = corner + 4 * n * step;
      addFloats(lattice.x.data + from, weight, this.slice, step);
      addFloats(lattice.y.data + from, weight, this.slice + this.sliceBytes, step);
      addFloats(lattice.z.data + from, weight, this.slice + 2 * this.sliceBytes, step);
    }
    this.z = z;
  }

  private combineRows(y: f64): void {
    const lattice = this.lattice;
    const grid = lattice.grid;
    const position = (y - grid.oy) / grid.sy;
    storeWeights(this.weightsAcross, position - Math.trunc(position), lattice.factors);
    const length = lattice.x.row;
    const corner = this.slice + 8 * (lattice.cell(position, grid.ny) + 1) * length;
    memory.fill(this.row, 0, 3 * this.rowBytes);
    for (let n = 0; n < 4; n++) {
      const weight = load<f64>(this.weightsAcross + 8 * n);
      for (let axis = 0; axis < 3; axis++) {
        const from = corner + 8 * n * length + <usize>axis * this.sliceBytes;
        addMultiple(from, weight, this.row + <usize>axis * this.rowBytes, length);
      }
    }
  }
}

/**
 * Adds `factor` times a line of floats to a line of doubles. If `count` is odd, one more is
 * written.
 */
function addFloats(line: usize, factor: f64, to: usize, count: i32): void {
  const factors = f64x2.splat(factor);
  for (let i = 0; i < count; i += 2) {
    const two = f64x2.promote_low_f32x4(v128.load64_zero(line));
    v128.store(to, f64x2.add(v128.load(to), f64x2.mul(two, factors)));
    line += 8;
    to += 16;
  }
}

function sumProducts(from: usize, low: v128, high: v128): f64 {
  const sums = f64x2.add(f64x2.mul(low, v128.load(from)), f64x2.mul(high, v128.load(from, 16)));
  return f64x2.extract_lane(sums, 0) + f64x2.extract_lane(sums, 1);
}
