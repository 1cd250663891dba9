import { Grid } from "../base/grid";
import { ImageBlock } from "../base/image";
import { Points } from "./points";
import { LEAST, longestSide } from "./pyramid";
import { SplineField } from "./splinefield";

/**
 * Folds are looked for in small cells: `DENSITY` of them from one control point to the next. Each
 * cell must keep at least the share `LEAST_VOLUME` of its volume. With less, the grid could fold
 * inside a cell unnoticed.
 */
const DENSITY: f64 = 3;
const LEAST_VOLUME: f32 = 0.3;

/** Tells whether a grid folds space anywhere in an image. */
export class Folds {
  private readonly spline: SplineField;
  /** The points of two neighbouring slices. */
  private readonly points: Points;

  constructor(grid: Grid, image: ImageBlock) {
    const spline = new SplineField(grid, image, min(grid.sx / DENSITY, longestSide(image) / LEAST));
    this.spline = spline;
    this.points = new Points(2 * spline.nx * spline.ny);
  }

  /**
   * Whether a field folds, that is, whether a cell has lost too much of its volume. `field` has the
   * grid's layout.
   */
  has(field: usize): bool {
    const spline = this.spline;
    const slice: usize = (spline.nx * spline.ny) << 2;
    spline.displaceSlice(field, 0, this.points, 0);
    if (spline.nz === 1) return this.hasBetween(0, 0);
    for (let k = 1; k < spline.nz; k++) {
      const to = (k & 1) * slice;
      spline.displaceSlice(field, k, this.points, to);
      if (this.hasBetween(slice - to, to)) return true;
    }
    return false;
  }

  /** Whether there is a fold between one slice of points and the next, or within a single slice. */
  private hasBetween(slice: usize, next: usize): bool {
    const points = this.points;
    const step = <f32>this.spline.step;
    const row: usize = this.spline.nx << 2;
    const up = next - slice;
    const least = LEAST_VOLUME * step * step * step;
    const thickness = up === 0 ? step : 0;
    for (let j = 0; j < this.spline.ny - 1; j++) {
      const start = slice + j * row;
      for (let at = start; at < start + row - 4; at += 4) {
        const ax = difference(points.x + at, 4);
        const ay = difference(points.y + at, 4);
        const az = difference(points.z + at, 4);
        const bx = difference(points.x + at, row);
        const by = difference(points.y + at, row);
        const bz = difference(points.z + at, row);
        const cx = difference(points.x + at, up);
        const cy = difference(points.y + at, up);
        const cz = thickness + difference(points.z + at, up);
        const volume =
          ax * (by * cz - bz * cy) - ay * (bx * cz - bz * cx) + az * (bx * cy - by * cx);
        if (volume < least) return true;
      }
    }
    return false;
  }
}

function difference(at: usize, bytes: usize): f32 {
  return load<f32>(at + bytes) - load<f32>(at);
}
