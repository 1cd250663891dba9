/**
 * A displacement field on a lattice of control points, in millimetres: all x displacements, then
 * all y, then all z, as floats at `data`. Between the points it is a cubic B-spline, or trilinear.
 */
export class Grid {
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
  readonly isSpline: bool;
  /** The number of control points. */
  readonly points: u32;
  /** Address of the first float. */
  readonly data: usize;

  /** Reads the grid block at an address; `end` is where the memory ends that it may use. */
  constructor(
    readonly address: usize,
    end: usize,
  ) {
    throw new Error("not built yet");
  }

  /** Displaces the point of three doubles at an address. */
  displace(point: usize): void {
    throw new Error("not built yet");
  }
}

/** A new grid without displacements, as a block of its own: `address` can be an entry's result. */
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
  throw new Error("not built yet");
}
