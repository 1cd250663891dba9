/**
 * The unknowns of a linear fit; with 0 for all of them it is the identity. They are translations,
 * angles and the logarithms of scales. In affine modes they are the elements of the matrix instead:
 * as long as the scales are equal, the rotations before and after them do the same, and no search
 * could find a shear.
 */
import { multiply, symmetricEigen } from "../base/algebra";
import { MATRIX_BYTES, PARAMETERS, setFromParameters } from "../base/linear";
import { allocate, release } from "../base/memory";

export const RIGID: i32 = 0;
export const AFFINE: i32 = 3;
export const RIGID_2D: i32 = 4;
export const AFFINE_2D: i32 = 6;

const DEGREE: f64 = Math.PI / 180;

/**
 * For each mode, its counterpart in a plane, its counterpart for a slice in space, and the number
 * of its unknowns.
 */
const IN_PLANE: StaticArray<i32> = [4, 5, 6, 6, 4, 5, 6];
const OF_SLICE: StaticArray<i32> = [0, 1, 1, 1, 0, 1, 1];
const UNKNOWNS: StaticArray<i32> = [6, 7, 9, 12, 3, 4, 6];

/**
 * In a plane the unknowns are these of the twelve parameters. In space they have the same order as
 * the parameters.
 */
const SLOTS_2D: StaticArray<i32> = [0, 1, 5, 6];
const FIRST_SCALE: i32 = 6;

export function unknownsOf(mode: i32): i32 {
  return UNKNOWNS[mode];
}

export function modeInPlane(mode: i32): i32 {
  return IN_PLANE[mode];
}

/** A slice doesn't show how long anything is across it, so all its axes share one scale. */
export function modeOfSlice(mode: i32): i32 {
  return OF_SLICE[mode];
}

/** How many axes a mode can move along. */
export function axesOf(mode: i32): i32 {
  return mode < RIGID_2D ? 3 : 2;
}

export function isScaling(mode: i32): bool {
  return mode !== RIGID && mode !== RIGID_2D;
}

function isFree(mode: i32): bool {
  return mode === AFFINE || mode === AFFINE_2D;
}

/** Turns the unknowns of a mode that is not affine into the twelve parameters. */
function setParameters(mode: i32, unknowns: usize, parameters: usize): void {
  for (let n = 0; n < PARAMETERS; n++) {
    store<f64>(parameters + 8 * n, n >= FIRST_SCALE && n < FIRST_SCALE + 3 ? 1 : 0);
  }
  for (let n = 0; n < unknownsOf(mode); n++) {
    const value = load<f64>(unknowns + 8 * n);
    const slot = mode < RIGID_2D ? n : SLOTS_2D[n];
    store<f64>(parameters + 8 * slot, slot < FIRST_SCALE ? value : Math.exp(value));
  }
}

/** Sets the 4 × 4 matrix of a fit's unknowns. */
export function setMatrix(mode: i32, unknowns: usize, matrix: usize): void {
  if (!isFree(mode)) {
    const parameters = allocate(8 * PARAMETERS);
    setParameters(mode, unknowns, parameters);
    setFromParameters(matrix, parameters, mode);
    release(parameters);
    return;
  }
  const axes = axesOf(mode);
  for (let n = 0; n < 16; n++) store<f64>(matrix + 8 * n, n % 5 === 0 ? 1 : 0);
  for (let row = 0; row < axes; row++) {
    store<f64>(matrix + 32 * row, load<f64>(unknowns + 8 * row), 24);
    for (let column = 0; column < axes; column++) {
      const element = matrix + 32 * row + 8 * column;
      const change = load<f64>(unknowns + 8 * (axes * (row + 1) + column));
      store<f64>(element, load<f64>(element) + change);
    }
  }
}

/** How much a fit stretches and shears: the sum of the squared logarithms of its scales. */
export function strain(mode: i32, unknowns: usize): f64 {
  const matrix = allocate(MATRIX_BYTES + 168);
  const square = matrix + MATRIX_BYTES;
  const values = square + 72;
  setMatrix(mode, unknowns, matrix);
  for (let a = 0; a < 3; a++) {
    for (let b = 0; b < 3; b++) {
      let sum: f64 = 0;
      for (let row = matrix; row < matrix + 96; row += 32) {
        sum += load<f64>(row + 8 * a) * load<f64>(row + 8 * b);
      }
      store<f64>(square + 8 * (3 * a + b), sum);
    }
  }
  symmetricEigen(square, values, values + 24, 3);
  let squares: f64 = 0;
  for (let n = 0; n < 3; n++) {
    const scale = 0.5 * Math.log(max(load<f64>(values + 8 * n), 1e-12));
    squares += scale * scale;
  }
  release(matrix);
  return squares;
}

/** Converts the unknowns of a rigid fit into those of another mode, for the same mapping. */
export function widen(unknowns: usize, mode: i32): void {
  const axes = axesOf(mode);
  const rigid = axes === 2 ? RIGID_2D : RIGID;
  if (!isFree(mode)) {
    const known = unknownsOf(rigid);
    memory.fill(unknowns + 8 * known, 0, 8 * (unknownsOf(mode) - known));
    return;
  }
  const matrix = allocate(MATRIX_BYTES);
  setMatrix(rigid, unknowns, matrix);
  for (let row = 0; row < axes; row++) {
    for (let column = 0; column < axes; column++) {
      const change = load<f64>(matrix + 32 * row + 8 * column) - (row === column ? 1 : 0);
      store<f64>(unknowns + 8 * (axes * (row + 1) + column), change);
    }
  }
  release(matrix);
}

/** Stores the twelve parameters of a fit's unknowns. */
export function storeParameters(mode: i32, unknowns: usize, to: usize): void {
  if (!isFree(mode)) return setParameters(mode, unknowns, to);
  const matrix = allocate(MATRIX_BYTES);
  setMatrix(mode, unknowns, matrix);
  for (let row = 0; row < 3; row++) store<f64>(to + 8 * row, load<f64>(matrix + 32 * row, 24));
  splitMatrix(matrix, to + 24, to + 48, to + 72);
  release(matrix);
}

/** The angles about x, y and z of a 3 × 3 rotation. */
function storeAngles(rotation: usize, to: usize): void {
  const sineY = min(max(load<f64>(rotation, 16), -1), 1);
  store<f64>(to, Math.atan2(load<f64>(rotation, 40), load<f64>(rotation, 64)) / DEGREE);
  store<f64>(to, Math.asin(sineY) / DEGREE, 8);
  store<f64>(to, Math.atan2(load<f64>(rotation, 8), load<f64>(rotation)) / DEGREE, 16);
}

/** Splits the linear part of a 4 × 4 matrix into rotation · scales · first rotation. */
function splitMatrix(matrix: usize, angles: usize, scales: usize, firstAngles: usize): void {
  const linear = allocate(6 * 72);
  const transposed = linear + 72;
  const square = transposed + 72;
  const directions = square + 72;
  const first = directions + 72;
  const rotation = first + 72;
  const lengths = allocate(24);
  for (let n = 0; n < 9; n++) {
    const element = load<f64>(matrix + 32 * (n / 3) + 8 * (n % 3));
    store<f64>(linear + 8 * n, element);
    store<f64>(transposed + 8 * (3 * (n % 3) + n / 3), element);
  }
  multiply(transposed, linear, square, 3, 3, 3);
  symmetricEigen(square, lengths, directions, 3);

  // Each axis takes the direction nearest to it, so that the first rotation stays small.
  let taken = 0;
  for (let axis = 0; axis < 3; axis++) {
    let nearest = 0;
    let most: f64 = -1;
    for (let n = 0; n < 3; n++) {
      const share = Math.abs(load<f64>(directions + 24 * n + 8 * axis));
      if (share <= most || ((taken >> n) & 1) === 1) continue;
      most = share;
      nearest = n;
    }
    taken |= 1 << nearest;
    const direction = directions + 24 * nearest;
    const sign: f64 = load<f64>(direction + 8 * axis) < 0 ? -1 : 1;
    for (let n = 0; n < 3; n++) {
      store<f64>(first + 24 * axis + 8 * n, sign * load<f64>(direction + 8 * n));
    }
    store<f64>(scales + 8 * axis, Math.sqrt(max(load<f64>(lengths + 8 * nearest), 0)));
  }
  // Neither rotation may mirror.
  if (determinant(first) < 0) {
    for (let n = 6; n < 9; n++) store<f64>(first + 8 * n, -load<f64>(first + 8 * n));
  }
  if (determinant(linear) < 0) store<f64>(scales, -load<f64>(scales, 16), 16);
  storeAngles(first, firstAngles);

  for (let n = 0; n < 9; n++) {
    const axis = n % 3;
    let sum: f64 = 0;
    for (let m = 0; m < 3; m++) {
      const part = load<f64>(linear + 8 * (n - axis + m));
      sum += part * load<f64>(first + 8 * (3 * axis + m));
    }
    store<f64>(rotation + 8 * n, sum / load<f64>(scales + 8 * axis));
  }
  storeAngles(rotation, angles);
  release(linear);
  release(lengths);
}

function determinant(m: usize): f64 {
  const a = load<f64>(m, 32) * load<f64>(m, 64) - load<f64>(m, 40) * load<f64>(m, 56);
  const b = load<f64>(m, 24) * load<f64>(m, 64) - load<f64>(m, 40) * load<f64>(m, 48);
  const c = load<f64>(m, 24) * load<f64>(m, 56) - load<f64>(m, 32) * load<f64>(m, 48);
  return load<f64>(m) * a - load<f64>(m, 8) * b + load<f64>(m, 16) * c;
}
