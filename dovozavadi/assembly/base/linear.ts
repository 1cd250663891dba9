/**
 * Linear transformations by their twelve parameters: three translations in millimetres, three
 * rotations in degrees about x, y and z, three scales (1 changes nothing), and three angles of
 * another rotation, which acts before the scales.
 */
import { FLOAT32, writeDoubles } from "./elements";
import { ImageBlock } from "./image";
import { createMatrix } from "./matrix";

export const PARAMETERS = 12;

/** Size of a 4 × 4 matrix of doubles, which lie row by row. */
export const MATRIX_BYTES: usize = 128;

const SIMILARITY = 1;
const AFFINE = 3;
/** Modes from this number on leave z as it is. */
const FIRST_FLAT = 4;
const FLAT_SIMILARITY = 5;
const FLAT_AFFINE = 6;

const DEGREE: f64 = Math.PI / 180;

/** Puts a rotation in the plane of two axes before all that a 4 × 4 matrix does already. */
function turn(matrix: usize, a: i32, b: i32, degrees: f64): void {
  const cos = Math.cos(degrees * DEGREE);
  const sin = Math.sin(degrees * DEGREE);
  for (let row = 0; row < 3; row++) {
    const atA = matrix + 8 * (4 * row + a);
    const atB = matrix + 8 * (4 * row + b);
    const valueA = load<f64>(atA);
    const valueB = load<f64>(atB);
    store<f64>(atA, cos * valueA + sin * valueB);
    store<f64>(atB, cos * valueB - sin * valueA);
  }
}

function rotate(matrix: usize, angles: usize, isFlat: bool): void {
  if (!isFlat) {
    turn(matrix, 1, 2, -load<f64>(angles));
    turn(matrix, 2, 0, load<f64>(angles, 8));
  }
  turn(matrix, 0, 1, -load<f64>(angles, 16));
}

/** The scale of an axis; 1 if the mode doesn't scale it. */
function scaleOf(parameters: usize, mode: i32, axis: i32): f64 {
  if (mode === 0 || mode === FIRST_FLAT || (mode > FIRST_FLAT && axis === 2)) return 1;
  const shared = mode === SIMILARITY || mode === FLAT_SIMILARITY;
  return load<f64>(parameters + 8 * (6 + (shared ? 0 : axis)));
}

/** Stores the 4 × 4 matrix for twelve parameters. `mode`, from 0 to 6, says which of them count. */
export function setFromParameters(matrix: usize, parameters: usize, mode: i32): void {
  const isFlat = mode >= FIRST_FLAT;
  for (let n = 0; n < 16; n++) store<f64>(matrix + 8 * n, n % 5 === 0 ? 1 : 0);
  rotate(matrix, parameters + 24, isFlat);
  for (let axis = 0; axis < 3; axis++) {
    const factor = scaleOf(parameters, mode, axis);
    for (let row = 0; row < 3; row++) {
      const at = matrix + 8 * (4 * row + axis);
      store<f64>(at, load<f64>(at) * factor);
    }
  }
  if (mode === AFFINE || mode === FLAT_AFFINE) rotate(matrix, parameters + 72, isFlat);
  const moved = isFlat ? 2 : 3;
  for (let row = 0; row < moved; row++) {
    store<f64>(matrix + 32 * row, load<f64>(parameters + 8 * row), 24);
  }
}

/** Half the extent of an image along an axis, in millimetres. */
export function halfway(image: ImageBlock, axis: i32): f64 {
  return 0.5 * <f64>(image.dimension(axis) - 1) * <f64>image.spacing(axis);
}

/**
 * Changes a matrix so that it acts about the centre of the reference and takes it to the centre of
 * the target.
 */
export function centre(matrix: usize, reference: ImageBlock, target: ImageBlock): void {
  for (let row = 0; row < 3; row++) {
    const shift = matrix + 32 * row + 24;
    let sum = load<f64>(shift) + halfway(target, row);
    for (let axis = 0; axis < 3; axis++) {
      sum -= load<f64>(matrix + 32 * row + 8 * axis) * halfway(reference, axis);
    }
    store<f64>(shift, sum);
  }
}

/** Makes the result of an entry: the matrix, the parameters and the mode, as 29 floats. */
export function linearResult(matrix: usize, parameters: usize, mode: i32): usize {
  const result = createMatrix(16 + PARAMETERS + 1, 1);
  writeDoubles(FLOAT32, matrix, result.data, 16);
  writeDoubles(FLOAT32, parameters, result.data + 64, PARAMETERS);
  store<f32>(result.data + 4 * (16 + PARAMETERS), <f32>mode);
  return result.address;
}
