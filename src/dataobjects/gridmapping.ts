import type { Vec3 } from "../core/types.js";
import type { PointOutput } from "./qivweb_basetransformation.js";

/** Displacements in millimetres on a lattice of control points. */
export interface ControlPoints {
  /** Position of the first control point, in millimetres. */
  readonly origin: Vec3;
  /** Millimetres between control points. */
  readonly spacing: Vec3;
  readonly dimensions: Vec3;
  /** All x displacements, then all y, then all z; in each, x runs fastest. */
  readonly dispfield: Float32Array;
}

/**
 * The weights of the four (or two) control points around a place, first along x, then y, then z.
 */
const weights = new Float64Array(12);
/** The offsets of these control points in the field. */
const offsets = new Int32Array(12);

function clamp(index: number, last: number): number {
  return index < 0 ? 0 : index > last ? last : index;
}

/**
 * Adds the displacement of the cubic B-spline. Outside the lattice, the control points at the
 * border are repeated but the weights keep changing, so the displacement ripples there.
 */
export function mapBySpline(grid: ControlPoints, X: ArrayLike<number>, TX: PointOutput): void {
  const { dimensions, dispfield } = grid;
  let stride = 1;
  for (let axis = 0; axis < 3; axis++) {
    const position = (X[axis] - grid.origin[axis]) / grid.spacing[axis];
    const whole = Math.trunc(position);
    const t = position - whole;
    const at = 4 * axis;
    weights[at] = ((1 - t) * (1 - t) * (1 - t)) / 6;
    weights[at + 1] = (3 * t * t * t - 6 * t * t + 4) / 6;
    weights[at + 2] = (-3 * t * t * t + 3 * t * t + 3 * t + 1) / 6;
    weights[at + 3] = (t * t * t) / 6;
    const last = dimensions[axis] - 1;
    const index = clamp(whole, last);
    for (let i = 0; i < 4; i++) offsets[at + i] = clamp(index + i - 1, last) * stride;
    stride *= dimensions[axis];
  }
  const x0 = offsets[0];
  const x1 = offsets[1];
  const x2 = offsets[2];
  const x3 = offsets[3];
  const w0 = weights[0];
  const w1 = weights[1];
  const w2 = weights[2];
  const w3 = weights[3];
  for (let component = 0; component < 3; component++) {
    let sum = 0;
    for (let z = 8; z < 12; z++) {
      for (let y = 4; y < 8; y++) {
        const row = component * stride + offsets[z] + offsets[y];
        const weight = weights[z] * weights[y];
        sum += weight * w0 * dispfield[row + x0];
        sum += weight * w1 * dispfield[row + x1];
        sum += weight * w2 * dispfield[row + x2];
        sum += weight * w3 * dispfield[row + x3];
      }
    }
    TX[component] = X[component] + sum;
  }
}

/**
 * Adds the displacement, interpolated linearly between the eight control points around the place.
 */
export function mapLinearly(grid: ControlPoints, X: ArrayLike<number>, TX: PointOutput): void {
  const { dimensions, dispfield } = grid;
  let stride = 1;
  for (let axis = 0; axis < 3; axis++) {
    const position = (X[axis] - grid.origin[axis]) / grid.spacing[axis];
    const whole = Math.trunc(position);
    const at = 4 * axis;
    weights[at] = 1 - (position - whole);
    weights[at + 1] = position - whole;
    const last = dimensions[axis] - 1;
    offsets[at] = clamp(whole, last) * stride;
    offsets[at + 1] = clamp(whole + 1, last) * stride;
    stride *= dimensions[axis];
  }
  for (let component = 0; component < 3; component++) {
    let sum = X[component];
    for (let z = 8; z < 10; z++) {
      for (let y = 4; y < 6; y++) {
        const row = component * stride + offsets[z] + offsets[y];
        const weight = weights[z] * weights[y];
        sum += weight * weights[0] * dispfield[row + offsets[0]];
        sum += weight * weights[1] * dispfield[row + offsets[1]];
      }
    }
    TX[component] = sum;
  }
}
