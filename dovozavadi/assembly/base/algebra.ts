/** Small dense matrices of doubles, row by row at an address. Results never overlap inputs. */

/** `result` (rows × columns) = `a` (rows × inner) times `b` (inner × columns). */
export function multiply(
  a: usize,
  b: usize,
  result: usize,
  rows: i32,
  inner: i32,
  columns: i32,
): void {
  throw new Error("not built yet");
}

/** Inverse of an n × n matrix; false when it has none. */
export function invert(matrix: usize, inverse: usize, n: i32): bool {
  throw new Error("not built yet");
}

/**
 * Solves matrix (n × n) times x = right for `columns` right sides; x takes their place, and the
 * matrix is spent. False when the matrix is singular.
 */
export function solve(matrix: usize, right: usize, n: i32, columns: i32): bool {
  throw new Error("not built yet");
}

/**
 * Eigen system of a symmetric n × n matrix, which is spent: `values` from the largest to the
 * smallest, `vectors` of length 1 in the columns of an n × n matrix.
 */
export function symmetricEigen(matrix: usize, values: usize, vectors: usize, n: i32): void {
  throw new Error("not built yet");
}

/**
 * The columns × rows matrix that gives the coefficients of the least-squares fit of `matrix`'s
 * columns to any data. Where columns depend on each other, it gives the shortest coefficients.
 */
export function pseudoInverse(matrix: usize, inverse: usize, rows: i32, columns: i32): void {
  throw new Error("not built yet");
}
