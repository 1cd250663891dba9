/** Smooth fields as polynomials of third degree in x, y and z, which run from -1 to 1. */

const DEGREE: i32 = 3;
export const TERMS: i32 = 20;

/**
 * Stores the 20 terms of the polynomial at a place as doubles: first those without x, then those
 * with x, x² and x³.
 */
export function storeTerms(x: f64, y: f64, z: f64, to: usize): void {
  let productX: f64 = 1;
  for (let i = 0; i <= DEGREE; i++) {
    let productXY = productX;
    for (let j = i; j <= DEGREE; j++) {
      let product = productXY;
      for (let k = j; k <= DEGREE; k++) {
        store<f64>(to, product);
        to += 8;
        product *= z;
      }
      productXY *= y;
    }
    productX *= x;
  }
}
