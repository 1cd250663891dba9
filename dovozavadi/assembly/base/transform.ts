/**
 * Transformations take a point in millimetres of a reference image to millimetres of a target
 * image. Voxel (i, j, k) of an image lies at (i, j, k) times its spacing.
 */
import { Grid } from "./grid";
import { SampleLine, SourceVolume } from "./interpolate";

/** A chain of matrices and grids. */
export class Transformation {
  /** Appends what a block holds: a linear, grid or combo transformation, or a collection. */
  addBlock(address: usize): void {
    throw new Error("not built yet");
  }

  /** Appends a 4 × 4 matrix of doubles, row by row; it is copied. It acts after what is there. */
  addMatrix(matrix: usize): void {
    throw new Error("not built yet");
  }

  addGrid(grid: Grid): void {
    throw new Error("not built yet");
  }

  /** Whether it is a single matrix. */
  get isLinear(): bool {
    throw new Error("not built yet");
  }

  /** Copies the 4 × 4 matrix of a linear transformation to an address. */
  copyMatrix(to: usize): void {
    throw new Error("not built yet");
  }

  /** Maps the point of three doubles at an address in place. */
  mapPoint(point: usize): void {
    throw new Error("not built yet");
  }
}

/** Where the voxels of a reference grid lie in a target image, row by row along x. */
export class VoxelMap {
  /** `nx` voxels in a row, reference spacing sx, sy, sz, target spacing tx, ty, tz. */
  constructor(
    transformation: Transformation,
    nx: i32,
    sx: f64,
    sy: f64,
    sz: f64,
    tx: f64,
    ty: f64,
    tz: f64,
  ) {
    throw new Error("not built yet");
  }

  /**
   * Voxel coordinates of a row in the target as doubles: a line of nx for x, one for y, one for z,
   * one after the other. They lie there until the next row.
   */
  row(j: i32, k: i32): usize {
    throw new Error("not built yet");
  }

  /** Prepares `samples` for reading the target `source` at the voxels of a row. */
  locate(j: i32, k: i32, source: SourceVolume, samples: SampleLine): void {
    throw new Error("not built yet");
  }
}
