/**
 * Algebra of small dense matrices. A matrix is the address of its doubles, row by row. Results must
 * not overlap inputs.
 */
import { allocate, allocateNumbers, release } from "./memory";

/** Memory for a matrix, its elements unset. */
export function allocateMatrix(rows: i32, columns: i32): usize {
  return allocateNumbers(<u64>rows * columns, 8);
}

/** `result` (rows × columns) = `a` (rows × inner) times `b` (inner × columns). */
export function multiply(
  a: usize,
  b: usize,
  result: usize,
  rows: i32,
  inner: i32,
  columns: i32,
): void {
  memory.fill(result, 0, 8 * rows * columns);
  for (let row = 0; row < rows; row++) {
    const to = result + 8 * row * columns;
    for (let n = 0; n < inner; n++) {
      addMultiple(b + 8 * n * columns, load<f64>(a + 8 * (row * inner + n)), to, columns);
    }
  }
}

/** Adds `factor` times one line of doubles to another. */
export function addMultiple(line: usize, factor: f64, to: usize, count: i32): void {
  const factors = f64x2.splat(factor);
  let i = 0;
  for (; i < count - 1; i += 2) {
    const sum = f64x2.add(v128.load(to), f64x2.mul(factors, v128.load(line)));
    v128.store(to, sum);
    to += 16;
    line += 16;
  }
  if (i < count) store<f64>(to, load<f64>(to) + factor * load<f64>(line));
}

function scaleLine(line: usize, factor: f64, count: i32): void {
  for (let i = 0; i < count; i++) store<f64>(line + 8 * i, load<f64>(line + 8 * i) * factor);
}

/** The sum of the products of two lines. */
export function dot(a: usize, b: usize, count: i32): f64 {
  let sum: f64 = 0;
  for (let i = 0; i < count; i++) sum += load<f64>(a + 8 * i) * load<f64>(b + 8 * i);
  return sum;
}

/** Stores the inverse of an n × n matrix, which stays as it is. False when there is none. */
export function invert(matrix: usize, inverse: usize, n: i32): bool {
  const copy = allocateMatrix(n, n);
  memory.copy(copy, matrix, 8 * n * n);
  setIdentity(inverse, n);
  const found = solve(copy, inverse, n, n);
  release(copy);
  return found;
}

function setIdentity(matrix: usize, n: i32): void {
  memory.fill(matrix, 0, 8 * n * n);
  for (let i = 0; i < n; i++) store<f64>(matrix + 8 * i * (n + 1), 1);
}

/**
 * Solves matrix · x = right, where `matrix` is n × n and `right` has `columns` columns. Overwrites
 * `right` with x, and `matrix` with anything. False when the matrix is singular.
 */
export function solve(matrix: usize, right: usize, n: i32, columns: i32): bool {
  const row = 8 * n;
  const rightRow = 8 * columns;
  let largest: f64 = 0;
  for (let i = 0; i < n * n; i++) largest = max(largest, Math.abs(load<f64>(matrix + 8 * i)));
  for (let i = 0; i < n; i++) {
    let pivot = i;
    for (let j = i + 1; j < n; j++) {
      const value = Math.abs(load<f64>(matrix + j * row + 8 * i));
      if (value > Math.abs(load<f64>(matrix + pivot * row + 8 * i))) pivot = j;
    }
    if (pivot !== i) {
      swap(matrix + i * row, matrix + pivot * row, n);
      swap(right + i * rightRow, right + pivot * rightRow, columns);
    }
    const value = load<f64>(matrix + i * row + 8 * i);
    if (!(Math.abs(value) > largest * n * f64.EPSILON)) return false;
    scaleLine(matrix + i * row, 1 / value, n);
    scaleLine(right + i * rightRow, 1 / value, columns);
    for (let j = 0; j < n; j++) {
      const factor = load<f64>(matrix + j * row + 8 * i);
      if (j === i || factor === 0) continue;
      addMultiple(matrix + i * row, -factor, matrix + j * row, n);
      addMultiple(right + i * rightRow, -factor, right + j * rightRow, columns);
    }
  }
  return true;
}

function swap(a: usize, b: usize, count: i32): void {
  for (let i = 0; i < count; i++) {
    const value = load<f64>(a + 8 * i);
    store<f64>(a + 8 * i, load<f64>(b + 8 * i));
    store<f64>(b + 8 * i, value);
  }
}

/** Rotates two lines of doubles against each other: a becomes c·a - s·b, b becomes s·a + c·b. */
function rotate(a: usize, b: usize, step: usize, count: i32, c: f64, s: f64): void {
  for (let i = 0; i < count; i++) {
    const first = load<f64>(a);
    const second = load<f64>(b);
    store<f64>(a, c * first - s * second);
    store<f64>(b, s * first + c * second);
    a += step;
    b += step;
  }
}

/**
 * The tangent of the angle by which `rotate` makes two lines orthogonal, from their squared lengths
 * and their dot product.
 */
function tangent(first: f64, second: f64, product: f64): f64 {
  const ratio = (second - first) / (2 * product);
  return (ratio < 0 ? -1 : 1) / (Math.abs(ratio) + Math.sqrt(1 + ratio * ratio));
}

/**
 * Eigenvalues and eigenvectors of a symmetric n × n matrix, which is overwritten. `values` run from
 * the largest to the smallest; the rows of `vectors`, n × n, are the eigenvectors, each of length
 * 1.
 */
export function symmetricEigen(matrix: usize, values: usize, vectors: usize, n: i32): void {
  const row = 8 * n;
  setIdentity(vectors, n);
  for (let sweep = 0; sweep < 50; sweep++) {
    let turned = false;
    for (let p = 0; p < n - 1; p++) {
      for (let q = p + 1; q < n; q++) {
        const product = load<f64>(matrix + p * row + 8 * q);
        const first = load<f64>(matrix + p * row + 8 * p);
        const second = load<f64>(matrix + q * row + 8 * q);
        const size = Math.abs(first) + Math.abs(second);
        if (size + Math.abs(product) === size) continue;
        turned = true;
        const t = tangent(first, second, product);
        const c = 1 / Math.sqrt(1 + t * t);
        rotate(matrix + p * row, matrix + q * row, 8, n, c, t * c);
        rotate(matrix + 8 * p, matrix + 8 * q, row, n, c, t * c);
        rotate(vectors + p * row, vectors + q * row, 8, n, c, t * c);
      }
    }
    if (!turned) break;
  }
  for (let i = 0; i < n; i++) store<f64>(values + 8 * i, load<f64>(matrix + i * row + 8 * i));
  for (let i = 0; i < n - 1; i++) {
    let largest = i;
    for (let j = i + 1; j < n; j++) {
      if (load<f64>(values + 8 * j) > load<f64>(values + 8 * largest)) largest = j;
    }
    if (largest === i) continue;
    swap(values + 8 * i, values + 8 * largest, 1);
    swap(vectors + i * row, vectors + largest * row, n);
  }
}

/**
 * A column of length 1 that differs from a combination of the others by less than this counts as
 * dependent on them. Floats hold no more digits.
 */
const DEPENDENT: f64 = 1e-6;

/**
 * Stores the pseudoinverse, columns × rows. Its product with any data gives the coefficients of the
 * least-squares fit by the columns of `matrix`. Columns that depend on each other share their part.
 */
export function pseudoInverse(matrix: usize, inverse: usize, rows: i32, columns: i32): void {
  const line = 8 * rows;
  const row = 8 * columns;
  // The columns are scaled to length 1, then rotated in pairs until all are orthogonal.
  const turned = allocateMatrix(columns, rows);
  const turns = allocateMatrix(columns, columns);
  const lengths = allocate(row);
  setIdentity(turns, columns);
  for (let p = 0; p < columns; p++) {
    const to = turned + p * line;
    for (let i = 0; i < rows; i++) store<f64>(to + 8 * i, load<f64>(matrix + i * row + 8 * p));
    const length = Math.sqrt(dot(to, to, rows));
    // Without this check the fit would silently ignore the column.
    if (!isFinite(length)) throw new Error("A regressor holds a value that is not a number.");
    store<f64>(lengths + 8 * p, length);
    if (length > 0) scaleLine(to, 1 / length, rows);
  }
  for (let sweep = 0; sweep < 50; sweep++) {
    let done = true;
    for (let p = 0; p < columns - 1; p++) {
      for (let q = p + 1; q < columns; q++) {
        const a = turned + p * line;
        const b = turned + q * line;
        const product = dot(a, b, rows);
        const first = dot(a, a, rows);
        const second = dot(b, b, rows);
        if (!(Math.abs(product) > 1e-15 * Math.sqrt(first * second))) continue;
        done = false;
        const t = tangent(first, second, product);
        const c = 1 / Math.sqrt(1 + t * t);
        rotate(a, b, 8, rows, c, t * c);
        rotate(turns + p * row, turns + q * row, 8, columns, c, t * c);
      }
    }
    if (done) break;
  }
  memory.fill(inverse, 0, columns * line);
  for (let p = 0; p < columns; p++) {
    const direction = turned + p * line;
    const square = dot(direction, direction, rows);
    if (!(square > DEPENDENT * DEPENDENT)) continue;
    for (let q = 0; q < columns; q++) {
      const length = load<f64>(lengths + 8 * q);
      if (length === 0) continue;
      const factor = load<f64>(turns + p * row + 8 * q) / (square * length);
      addMultiple(direction, factor, inverse + q * line, rows);
    }
  }
  release(turned);
  release(turns);
  release(lengths);
}
