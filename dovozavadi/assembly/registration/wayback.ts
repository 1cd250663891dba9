import { invert } from "../base/algebra";
import { Grid } from "../base/grid";
import { MATRIX_BYTES } from "../base/linear";
import { allocate, release } from "../base/memory";
import { Mapping, Transformation } from "../base/transform";

/** Each round takes this share of what is missing: more would swing where space is stretched. */
const SHARE: f64 = 0.7;
const ROUNDS: i32 = 30;

/**
 * Grids that displace points of a target, followed by the way back to the reference, turned round:
 * what has to happen to points of the reference before the matrix takes them to the target.
 */
export class WayBack extends Mapping {
  private readonly there: Transformation = new Transformation();
  private readonly displacing: Transformation = new Transformation();
  private readonly back: usize = allocate(MATRIX_BYTES);

  /** The last grid acts first, within the box that ends at `high`. */
  constructor(
    matrix: usize,
    grids: Grid[],
    private readonly high: StaticArray<f64>,
  ) {
    super();
    this.there.addMatrix(matrix);
    if (!invert(matrix, this.back, 4)) throw new Error("The initial matrix has no inverse.");
    for (let n = grids.length - 1; n >= 0; n--) this.displacing.addGrid(grids[n]);
  }

  override map(points: usize, bytes: usize, count: i32): void {
    const places = allocate(9 * bytes);
    const starts = places + 3 * bytes;
    const ends = starts + 3 * bytes;
    memory.copy(places, points, 3 * bytes);
    for (let round = 0; round < ROUNDS; round++) {
      memory.copy(starts, places, 3 * bytes);
      this.there.map(starts, bytes, count);
      for (let axis = 0; axis < 3; axis++) {
        const line = starts + axis * bytes;
        for (let at = line; at < line + 8 * count; at += 8) {
          store<f64>(at, min(max(load<f64>(at), 0), this.high[axis]));
        }
      }
      memory.copy(ends, starts, 3 * bytes);
      this.displacing.map(ends, bytes, count);
      for (let n: usize = 0; n < 8 * <usize>count; n += 8) {
        const x = load<f64>(ends + n) - load<f64>(starts + n);
        const y = load<f64>(ends + n + bytes) - load<f64>(starts + n + bytes);
        const z = load<f64>(ends + n + 2 * bytes) - load<f64>(starts + n + 2 * bytes);
        for (let axis = 0; axis < 3; axis++) {
          const row = this.back + 32 * axis;
          const at = n + axis * bytes;
          const moved = load<f64>(row) * x + load<f64>(row, 8) * y + load<f64>(row, 16) * z;
          const missing = load<f64>(points + at) - load<f64>(places + at) - moved;
          store<f64>(places + at, load<f64>(places + at) + SHARE * missing);
        }
      }
    }
    memory.copy(points, places, 3 * bytes);
    release(places);
  }
}
