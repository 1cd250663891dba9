import { Grid } from "./grid";
import { allocate, release } from "./memory";

/** The second derivatives xx, yy, zz, xy, xz and yz follow from 3 × 3 × 3 control points. */
const AROUND = 27;
const DERIVATIVES = 6;

/** The cubic B-spline, its slope and its bend at a control point and its two neighbours. */
const SHAPES: StaticArray<f64> = [1 / 6, 4 / 6, 1 / 6, -0.5, 0, 0.5, 1, -2, 1];

/** How often each axis is differentiated, by derivative. */
const ORDERS: StaticArray<i32> = [2, 0, 0, 0, 2, 0, 0, 0, 2, 1, 1, 0, 1, 0, 1, 0, 1, 1];

/** For every second derivative, the weights of the 27 control points, per square millimetre. */
function storeWeights(grid: Grid, weights: usize): void {
  for (let derivative = 0; derivative < DERIVATIVES; derivative++) {
    const x = ORDERS[3 * derivative];
    const y = ORDERS[3 * derivative + 1];
    const z = ORDERS[3 * derivative + 2];
    const scale = Math.pow(grid.sx, x) * Math.pow(grid.sy, y) * Math.pow(grid.sz, z);
    for (let n = 0; n < AROUND; n++) {
      const shape = SHAPES[3 * x + (n % 3)] * SHAPES[3 * y + ((n / 3) % 3)] * SHAPES[3 * z + n / 9];
      store<f64>(weights + 8 * (derivative * AROUND + n), shape / scale);
    }
  }
}

/**
 * How strongly a displacement field on a B-spline grid is bent: the mean of its squared second
 * derivatives at the inner control points. `field` holds doubles in the order of the grid's own
 * displacements. If `slopes` is not 0, it has the same layout, and the derivatives of the energy,
 * times `factor`, are added there.
 */
export function bendingEnergy(grid: Grid, field: usize, slopes: usize = 0, factor: f64 = 1): f64 {
  const inside = (grid.nx - 2) * (grid.ny - 2) * (grid.nz - 2);
  if (inside <= 0) return 0;
  const weights = allocate(8 * DERIVATIVES * AROUND);
  const shifts = new StaticArray<i32>(AROUND);
  storeWeights(grid, weights);
  for (let n = 0; n < AROUND; n++) {
    shifts[n] = 8 * ((n % 3) - 1 + grid.nx * (((n / 3) % 3) - 1 + grid.ny * (n / 9 - 1)));
  }
  let energy: f64 = 0;
  for (let component = 0; component < 3; component++) {
    for (let k = 1; k < grid.nz - 1; k++) {
      for (let j = 1; j < grid.ny - 1; j++) {
        for (let i = 1; i < grid.nx - 1; i++) {
          const point = i + grid.nx * (j + grid.ny * (k + grid.nz * component));
          for (let derivative = 0; derivative < DERIVATIVES; derivative++) {
            const own = weights + 8 * AROUND * derivative;
            let bend: f64 = 0;
            for (let n = 0; n < AROUND; n++) {
              bend += load<f64>(own + 8 * n) * load<f64>(field + 8 * point + unchecked(shifts[n]));
            }
            // Mixed derivatives count twice, once for either order.
            const share: f64 = (derivative < 3 ? 1 : 2) / <f64>inside;
            energy += share * bend * bend;
            if (slopes === 0) continue;
            const pull = 2 * share * bend * factor;
            for (let n = 0; n < AROUND; n++) {
              const slope = slopes + 8 * point + unchecked(shifts[n]);
              store<f64>(slope, load<f64>(slope) + pull * load<f64>(own + 8 * n));
            }
          }
        }
      }
    }
  }
  release(weights);
  return energy;
}
