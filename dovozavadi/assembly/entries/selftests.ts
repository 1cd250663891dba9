/**
 * Self-tests of the library's building blocks with fixed inputs. Most of them return how many
 * checks failed.
 */
import { invert, multiply, pseudoInverse, symmetricEigen } from "../base/algebra";
import { bendingEnergy } from "../base/bending";
import { readCombo } from "../base/combo";
import { FLOAT32, readDoubles } from "../base/elements";
import { onFailure } from "../base/failure";
import { Grid } from "../base/grid";
import { ImageBlock } from "../base/image";
import { MATRIX_BYTES, PARAMETERS, centre, linearResult, setFromParameters } from "../base/linear";
import { readMatFile } from "../base/matfile";
import { MatrixBlock } from "../base/matrix";
import { allocate, allocateZeroed } from "../base/memory";
import { Parameters } from "../base/parameters";
import { upperTail, valueOfTail } from "../base/statistics";
import { readText } from "../base/text";

/** Counts the checks that fail, and names them when debugging. */
class Checks {
  failed: i32 = 0;

  constructor(private readonly debug: i32) {}

  check(name: string, passed: bool): void {
    if (!passed) this.failed++;
    if (this.debug > 0) console.log(`${name}: ${passed ? "passed" : "failed"}`);
  }

  near(name: string, found: f64, wanted: f64, tolerance: f64 = 1e-9): void {
    this.check(name, Math.abs(found - wanted) <= tolerance * max(1, Math.abs(wanted)));
  }
}

/** An element of the matrix that callers pass: (1 + row) * 10 + column² * 5. */
function testElement(row: i32, column: i32): f64 {
  return (1 + row) * 10 + column * column * 5;
}

function largestDifference(a: MatrixBlock, b: MatrixBlock): f64 {
  if (a.rows !== b.rows || a.columns !== b.columns) return Infinity;
  let largest: f64 = 0;
  for (let row = 0; row < a.rows; row++) {
    for (let column = 0; column < a.columns; column++) {
      largest = max(largest, Math.abs(a.get(row, column) - b.get(row, column)));
    }
  }
  return largest;
}

function differenceFromTest(matrix: MatrixBlock): f64 {
  if (matrix.rows !== 4 || matrix.columns !== 4) return Infinity;
  let largest: f64 = 0;
  for (let row = 0; row < 4; row++) {
    for (let column = 0; column < 4; column++) {
      largest = max(largest, Math.abs(matrix.get(row, column) - testElement(row, column)));
    }
  }
  return largest;
}

/** The largest difference between the test matrix and the one that arrived. */
export function test_matrix4x4(transformation: usize, _debug: i32): f64 {
  onFailure(Infinity);
  return differenceFromTest(new MatrixBlock(transformation));
}

export function test_create_4x4matrix(
  reference: usize,
  target: usize,
  vector: usize,
  options: usize,
  _debug: i32,
): usize {
  const given = new MatrixBlock(vector);
  const mode = new Parameters(options).integer("mode", 0);
  if (mode < 0 || mode > 6 || given.rows > PARAMETERS)
    throw new Error("The mode must be 0 to 6, with at most 12 parameters.");
  const parameters = allocate(8 * PARAMETERS);
  for (let n = 0; n < PARAMETERS; n++) {
    const identity: f64 = n >= 6 && n <= 8 ? 1 : 0;
    store<f64>(parameters + 8 * n, n < given.rows ? given.get(n, 0) : identity);
  }
  const matrix = allocate(MATRIX_BYTES);
  setFromParameters(matrix, parameters, mode);
  centre(matrix, new ImageBlock(reference), new ImageBlock(target));
  return linearResult(matrix, parameters, mode);
}

/** The largest difference between a matrix in a MAT-file and the same matrix given. */
export function test_matlabParse(file: usize, matrix: usize, name: usize, _debug: i32): f64 {
  onFailure(Infinity);
  const bytes = new MatrixBlock(file);
  const found = readMatFile(bytes.data, bytes.length, readText(name));
  return largestDifference(found, new MatrixBlock(matrix));
}

/** Takes the test matrix and the numbers 1, 2, 3, 5, 7, 11. */
export function test_eigenUtils(transformation: usize, vector: usize, debug: i32): i32 {
  onFailure(-1);
  const matrix = new MatrixBlock(transformation);
  const numbers = new MatrixBlock(vector);
  if (matrix.rows !== 4 || matrix.columns !== 4 || numbers.length !== 6) return -1;
  const checks = new Checks(debug);
  checks.near("matrix", differenceFromTest(matrix), 0);
  const primes: StaticArray<f64> = [1, 2, 3, 5, 7, 11];
  for (let n = 0; n < 6; n++) checks.near("vector", numbers.get(n, 0), primes[n]);

  const m = matrix.doubles();
  const v = numbers.doubles();
  const product = allocate(MATRIX_BYTES);
  multiply(m, v, product, 4, 4, 1);
  const products: StaticArray<f64> = [405, 515, 625, 735];
  for (let row = 0; row < 4; row++)
    checks.near("product", load<f64>(product + 8 * row), products[row]);
  const inverse = allocate(MATRIX_BYTES);
  checks.check("no inverse", !invert(m, inverse, 4));

  // The test matrix has no inverse. With numbers added to its diagonal it has one.
  const regular = matrix.doubles();
  for (let n = 0; n < 4; n++) {
    store<f64>(regular + 40 * n, load<f64>(regular + 40 * n) + load<f64>(v + 8 * n));
  }
  checks.check("inverse", invert(regular, inverse, 4));
  multiply(regular, inverse, product, 4, 4, 4);
  for (let n = 0; n < 16; n++) {
    checks.near("inverse", load<f64>(product + 8 * n), n % 5 === 0 ? 1 : 0, 1e-6);
  }

  pseudoInverse(m, inverse, 4, 4);
  const back = allocate(MATRIX_BYTES);
  multiply(m, inverse, product, 4, 4, 4);
  multiply(product, m, back, 4, 4, 4);
  for (let n = 0; n < 16; n++) {
    checks.near("pseudo-inverse", load<f64>(back + 8 * n), load<f64>(m + 8 * n), 1e-6);
  }
  checkEigenSystem(checks, m, product);
  return checks.failed;
}

/** Checks that the eigenvalues and eigenvectors of mᵀ·m multiply to the same matrix again. */
function checkEigenSystem(checks: Checks, m: usize, square: usize): void {
  const transposed = allocate(MATRIX_BYTES);
  for (let n = 0; n < 16; n++)
    store<f64>(transposed + 8 * n, load<f64>(m + 8 * (4 * (n % 4) + n / 4)));
  multiply(transposed, m, square, 4, 4, 4);
  const spent = allocate(MATRIX_BYTES);
  memory.copy(spent, square, MATRIX_BYTES);
  const values = allocate(32);
  const vectors = allocate(MATRIX_BYTES);
  symmetricEigen(spent, values, vectors, 4);
  for (let row = 0; row < 4; row++) {
    for (let column = 0; column < 4; column++) {
      let sum: f64 = 0;
      for (let n = 0; n < 4; n++) {
        const vector = vectors + 32 * n;
        const along = load<f64>(vector + 8 * row) * load<f64>(vector + 8 * column);
        sum += load<f64>(values + 8 * n) * along;
      }
      checks.near("eigen system", sum, load<f64>(square + 8 * (4 * row + column)), 1e-6);
    }
  }
}

/** Products of matrices that are not square. */
export function test_eigenUtilOperations(debug: i32): i32 {
  onFailure(-1);
  const checks = new Checks(debug);
  const a: StaticArray<f64> = [1, 2, 3, 4, 5, 6];
  const b: StaticArray<f64> = [1, 0, -1, 2, 2, 1, 0, 1, 0, 3, 1, -1];
  const wanted: StaticArray<f64> = [5, 11, 2, 1, 14, 23, 2, 7];
  const found = new StaticArray<f64>(8);
  multiply(changetype<usize>(a), changetype<usize>(b), changetype<usize>(found), 2, 3, 4);
  for (let n = 0; n < 8; n++) checks.near("product", found[n], wanted[n]);
  return checks.failed;
}

/**
 * Values from tables: degrees of freedom, probability, value. Infinite degrees stand for z values.
 */
const TAILS: StaticArray<f64> = [
  Infinity,
  0.05,
  1.6448536269514729,
  Infinity,
  0.01,
  2.3263478740408408,
  Infinity,
  1e-6,
  4.753424308822899,
  Infinity,
  0.95,
  -1.6448536269514729,
  1,
  0.05,
  6.313751514675043,
  3,
  0.95,
  -2.3533634348018264,
  10,
  0.01,
  2.7637694574478893,
  30,
  0.05,
  1.6972608943617384,
  200,
  1e-6,
  4.897302092364195,
];

export function test_PTZConversions(debug: i32): i32 {
  onFailure(-1);
  const checks = new Checks(debug);
  for (let n = 0; n < TAILS.length; n += 3) {
    const name = `${TAILS[n]} degrees of freedom, value ${TAILS[n + 2]}`;
    checks.near(name, upperTail(TAILS[n + 2], TAILS[n]) / TAILS[n + 1], 1, 1e-7);
    checks.near(name, valueOfTail(TAILS[n + 1], TAILS[n]), TAILS[n + 2], 1e-8);
  }
  return checks.failed;
}

/**
 * Displacements along x that are a polynomial of the position in millimetres: xx · x² + xy · x · y
 * + y · y + 3.
 */
function bentField(grid: Grid, xx: f64, xy: f64, y: f64): usize {
  const field = allocateZeroed(24 * <usize>grid.points);
  for (let n: u32 = 0; n < grid.points; n++) {
    const i = (n % grid.nx) * grid.sx;
    const j = ((n / grid.nx) % grid.ny) * grid.sy;
    store<f64>(field + 8 * n, xx * i * i + xy * i * j + y * j + 3);
  }
  return field;
}

/** Takes a transformation with one grid, and checks the energy of fields on it. */
export function test_bendingEnergy(address: usize, debug: i32): i32 {
  onFailure(-1);
  const combo = readCombo(address);
  if (combo.grids.length !== 1) return -1;
  const grid = combo.grids[0];
  const checks = new Checks(debug);
  checks.near("flat field", bendingEnergy(grid, bentField(grid, 0, 0, 0.5)), 0);
  checks.near("bend along x", bendingEnergy(grid, bentField(grid, 0.01, 0, 1)), 4e-4);
  checks.near("bend along x and y", bendingEnergy(grid, bentField(grid, 0, 0.01, 1)), 2e-4);

  // The energy grows with the square of the field, so the slopes along it give twice the energy.
  const count: u32 = 3 * grid.points;
  const field = allocate(8 * count);
  const slopes = allocateZeroed(8 * count);
  readDoubles(FLOAT32, grid.data, field, count);
  const energy = bendingEnergy(grid, field, slopes);
  let along: f64 = 0;
  for (let n: u32 = 0; n < count; n++)
    along += load<f64>(field + 8 * n) * load<f64>(slopes + 8 * n);
  checks.near("slopes", along, 2 * energy);
  return checks.failed;
}
