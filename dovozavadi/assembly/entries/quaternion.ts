/** The orientation of an image as a quaternion, the form in which NIfTI headers hold it. */
import { invert } from "../base/algebra";
import { MatrixBlock, matrixFrom } from "../base/matrix";
import { allocate } from "../base/memory";

/** Turns a 3 × 3 matrix into the rotation or reflection nearest to it. */
function makeOrthogonal(matrix: usize): void {
  const inverse = allocate(72);
  let change: f64 = 1;
  for (let round = 0; round < 100 && change > 1e-12; round++) {
    if (!invert(matrix, inverse, 3)) throw new Error("The axes of the image lie in one plane.");
    change = 0;
    for (let row = 0; row < 3; row++) {
      for (let column = 0; column < 3; column++) {
        const at = matrix + 8 * (3 * row + column);
        const mean = (load<f64>(at) + load<f64>(inverse + 8 * (3 * column + row))) / 2;
        change = max(change, Math.abs(mean - load<f64>(at)));
        store<f64>(at, mean);
      }
    }
  }
}

/**
 * Stores b, c and d of the unit quaternion whose a is not negative. The first of the four that is
 * large enough is computed from a square root, the others by dividing by it. This stays precise
 * near half turns. At half turns two quaternions are possible; this order of tests picks the one
 * that the NIfTI-1 library gives.
 */
function storeQuaternion(r: usize, to: usize): void {
  const xx = load<f64>(r);
  const yy = load<f64>(r, 32);
  const zz = load<f64>(r, 64);
  // Differences and sums of elements opposite each other across the diagonal.
  const x = load<f64>(r, 56) - load<f64>(r, 40);
  const y = load<f64>(r, 16) - load<f64>(r, 48);
  const z = load<f64>(r, 24) - load<f64>(r, 8);
  const xy = load<f64>(r, 24) + load<f64>(r, 8);
  const xz = load<f64>(r, 16) + load<f64>(r, 48);
  const yz = load<f64>(r, 56) + load<f64>(r, 40);
  let a: f64, b: f64, c: f64, d: f64;
  if (xx + yy + zz > -0.5) {
    a = Math.sqrt(1 + xx + yy + zz);
    b = x / a;
    c = y / a;
    d = z / a;
  } else if (xx > yy + zz) {
    b = Math.sqrt(1 + xx - yy - zz);
    a = x / b;
    c = xy / b;
    d = xz / b;
  } else if (yy > xx + zz) {
    c = Math.sqrt(1 + yy - xx - zz);
    a = y / c;
    b = xy / c;
    d = yz / c;
  } else {
    d = Math.sqrt(1 + zz - xx - yy);
    a = z / d;
    b = xz / d;
    c = yz / d;
  }
  const half: f64 = a < 0 ? -0.5 : 0.5;
  store<f64>(to, half * b);
  store<f64>(to, half * c, 8);
  store<f64>(to, half * d, 16);
}

export function niftiMat44ToQuaternionWASM(address: usize, _debug: i32): usize {
  const input = new MatrixBlock(address);
  if (input.rows !== 4 || input.columns !== 4) throw new Error("A 4 × 4 matrix is needed here.");
  const rotation = allocate(72);
  const result = allocate(80);
  for (let column = 0; column < 3; column++) {
    let square: f64 = 0;
    for (let row = 0; row < 3; row++) square += input.get(row, column) * input.get(row, column);
    const length = Math.sqrt(square);
    if (!(length > 0 && length < Infinity)) throw new Error("An axis of the image has no length.");
    for (let row = 0; row < 3; row++) {
      store<f64>(rotation + 8 * (3 * row + column), input.get(row, column) / length);
    }
    store<f64>(result + 8 * column, input.get(column, 3), 24);
    store<f64>(result + 8 * column, length, 48);
  }
  makeOrthogonal(rotation);
  const isMirrored = determinant(rotation) < 0;
  for (let row = 0; row < 3 && isMirrored; row++) {
    const last = rotation + 24 * row;
    store<f64>(last, -load<f64>(last, 16), 16);
  }
  storeQuaternion(rotation, result);
  store<f64>(result, isMirrored ? -1 : 1, 72);
  return matrixFrom(result, 10, 1).address;
}

function determinant(m: usize): f64 {
  let sum: f64 = 0;
  for (let column = 0; column < 3; column++) {
    const next = 8 * ((column + 1) % 3);
    const other = 8 * ((column + 2) % 3);
    const minor =
      load<f64>(m + next, 24) * load<f64>(m + other, 48) -
      load<f64>(m + other, 24) * load<f64>(m + next, 48);
    sum += load<f64>(m + 8 * column) * minor;
  }
  return sum;
}
