/** Approximates any mapping by a grid, which interpolates between its control points. */
import { Grid } from "../base/grid";
import { allocate, release } from "../base/memory";
import { Mapping } from "../base/transform";

/**
 * Sets a grid's displacements to those of a mapping within a box. Outside the box, the control
 * points continue the displacements in a straight line. Otherwise the grid would ripple near the
 * border.
 */
export function fitMapping(
  mapping: Mapping,
  grid: Grid,
  low: StaticArray<f64>,
  high: StaticArray<f64>,
): void {
  // For each control point of a row, the nearest place in the box. After these, places as far
  // inside the box as the points lie outside.
  const half: usize = grid.nx << 3;
  const line = 2 * half;
  const places = allocate(6 * line);
  const mapped = places + 3 * line;
  let to = grid.data;
  for (let k = 0; k < grid.nz; k++) {
    for (let j = 0; j < grid.ny; j++) {
      for (let i = 0; i < grid.nx; i++) {
        const at = places + 8 * i;
        storePlaces(grid.ox + i * grid.sx, low[0], high[0], at, at + half);
        storePlaces(grid.oy + j * grid.sy, low[1], high[1], at + line, at + line + half);
        storePlaces(grid.oz + k * grid.sz, low[2], high[2], at + 2 * line, at + 2 * line + half);
      }
      memory.copy(mapped, places, 3 * line);
      mapping.map(mapped, line, 2 * grid.nx);
      for (let i = 0; i < grid.nx; i++) {
        for (let axis = 0; axis < 3; axis++) {
          const at: usize = axis * line + 8 * i;
          const near = load<f64>(mapped + at) - load<f64>(places + at);
          const behind = load<f64>(mapped + at + half) - load<f64>(places + at + half);
          store<f32>(to + 4 * <usize>axis * grid.points, <f32>(2 * near - behind));
        }
        to += 4;
      }
    }
  }
  release(places);
  passThrough(grid);
}

function storePlaces(position: f64, low: f64, high: f64, nearest: usize, behind: usize): void {
  const border = min(max(position, low), high);
  store<f64>(nearest, border);
  store<f64>(behind, min(max(2 * border - position, low), high));
}

/**
 * Turns the displacements wanted at the control points into weights with which the spline passes
 * through them.
 */
function passThrough(grid: Grid): void {
  const slice: u32 = grid.nx * grid.ny;
  const all: u32 = 3 * grid.points;
  const shares = allocate(8 * max(grid.nx, max(grid.ny, grid.nz)));
  for (let n: u32 = 0; n < all; n += grid.nx) solveLine(grid.data + 4 * n, 1, grid.nx, shares);
  for (let n: u32 = 0; n < all; n++) {
    if (n % slice < <u32>grid.nx) solveLine(grid.data + 4 * n, grid.nx, grid.ny, shares);
    if (n % grid.points < slice) solveLine(grid.data + 4 * n, slice, grid.nz, shares);
  }
  release(shares);
}

/**
 * Solves for the weights along one line. At a control point, the spline is four sixths of its own
 * weight and one sixth of each neighbour's. At both ends of a line, where it must not bend, it is
 * the weight itself. `shares` has room for a line of doubles.
 */
function solveLine(line: usize, step: usize, count: i32, shares: usize): void {
  const bytes = 4 * step;
  let share: f64 = 0;
  let at = line;
  for (let n = 1; n < count - 1; n++) {
    share = 1 / (4 - share);
    store<f64>(shares + 8 * n, share);
    at += bytes;
    store<f32>(at, <f32>(share * (6 * load<f32>(at) - load<f32>(at - bytes))));
  }
  for (let n = count - 2; n > 0; n--) {
    const rest = load<f64>(shares + 8 * n) * load<f32>(at + bytes);
    store<f32>(at, <f32>(load<f32>(at) - rest));
    at -= bytes;
  }
}
