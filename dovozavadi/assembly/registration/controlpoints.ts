/**
 * Converts between two descriptions of a spline grid: the weights of its splines, and the
 * displacements that these add up to at the control points. Searches are faster with displacements,
 * as all details of the field are then about equally easy to change. Both are doubles in the grid's
 * layout.
 */
import { Grid } from "../base/grid";
import { allocate, release } from "../base/memory";

/**
 * Turns weights into displacements at the control points. With `back`, turns displacements into
 * weights.
 */
function convert(grid: Grid, field: usize, back: bool): void {
  const row: usize = grid.nx << 3;
  const slice: usize = row * grid.ny;
  const all: usize = 3 * slice * grid.nz;
  const shares = allocate(8 * max(grid.nx, max(grid.ny, grid.nz)));
  for (let at: usize = 0; at < all; at += row) convertLine(field + at, 8, grid.nx, shares, back);
  for (let at: usize = 0; at < all; at += 8) {
    if (at % slice < row) convertLine(field + at, row, grid.ny, shares, back);
    if (at % (slice * grid.nz) < slice) convertLine(field + at, slice, grid.nz, shares, back);
  }
  release(shares);
}

/**
 * The displacement at a control point is four sixths of its own weight and one sixth of each
 * neighbour's. At the ends, the point itself replaces the missing neighbour. This makes the
 * conversion symmetric, so it also turns slopes by displacements into slopes by weights.
 */
function convertLine(line: usize, step: usize, count: i32, shares: usize, back: bool): void {
  const last = line + step * (count - 1);
  if (!back) {
    let before = load<f64>(line);
    for (let at = line; at <= last; at += step) {
      const own = load<f64>(at);
      const after = at < last ? load<f64>(at + step) : own;
      store<f64>(at, (before + 4 * own + after) / 6);
      before = own;
    }
    return;
  }
  let share: f64 = 0;
  let before: f64 = 0;
  for (let n = 0, at = line; n < count; n++, at += step) {
    const ends = <i32>(n === 0) + <i32>(n === count - 1);
    share = 1 / (4 + ends - share);
    before = share * (6 * load<f64>(at) - before);
    store<f64>(shares + 8 * n, share);
    store<f64>(at, before);
  }
  for (let n = count - 2, at = last; n >= 0; n--) {
    const after = load<f64>(at);
    at -= step;
    store<f64>(at, load<f64>(at) - load<f64>(shares + 8 * n) * after);
  }
}

export function toDisplacements(grid: Grid, weights: usize): void {
  convert(grid, weights, false);
}

/** Turns displacements into weights, and slopes by weights into slopes by displacements. */
export function toWeights(grid: Grid, displacements: usize): void {
  convert(grid, displacements, true);
}
