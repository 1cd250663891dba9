/** Smooth fields as polynomials in x, y and z, from -1 to 1 each: products of up to three of them. */

const DEGREE: i32 = 3;
export const TERMS: i32 = 20;

/** Stores the products for a place as doubles, those without x first, then those with one, … */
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
