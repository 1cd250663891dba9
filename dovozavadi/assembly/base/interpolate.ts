/**
 * Reading an image between its voxels. A volume is copied once into a `SourceVolume`; a
 * `SampleLine` says where the points of a line lie in it; `nearest`, `linear` and `cubic` give the
 * values there, as often as the volume changes.
 */

/** A volume as floats, its border voxels repeated around it: no neighbour needs a bounds test. */
export class SourceVolume {
  constructor(
    readonly nx: i32,
    readonly ny: i32,
    readonly nz: i32,
  ) {
    throw new Error("not built yet");
  }

  /** Copies the voxels of an element type from an address. */
  fill(type: u32, voxels: usize): void {
    throw new Error("not built yet");
  }
}

/** The places of up to `capacity` points in a source volume. */
export class SampleLine {
  /** Points before `first` and from `end` on lie outside the volume. */
  first: i32;
  end: i32;

  constructor(readonly capacity: i32) {
    throw new Error("not built yet");
  }

  /** Points at voxel coordinates (x, y, z) + i · (dx, dy, dz). */
  alongLine(
    source: SourceVolume,
    count: i32,
    x: f64,
    y: f64,
    z: f64,
    dx: f64,
    dy: f64,
    dz: f64,
  ): void {
    throw new Error("not built yet");
  }

  /** Points whose voxel coordinates are three lines of `count` doubles, as `VoxelMap.row` gives. */
  atPoints(source: SourceVolume, count: i32, points: usize): void {
    throw new Error("not built yet");
  }
}

/** Values at the points, as floats, from the address `to` on; `outside` where a point is outside. */
export function nearest(source: SourceVolume, line: SampleLine, to: usize, outside: f32): void {
  throw new Error("not built yet");
}

export function linear(source: SourceVolume, line: SampleLine, to: usize, outside: f32): void {
  throw new Error("not built yet");
}

export function cubic(source: SourceVolume, line: SampleLine, to: usize, outside: f32): void {
  throw new Error("not built yet");
}
