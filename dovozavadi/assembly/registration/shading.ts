/**
 * Scanners show the same tissue brighter in one place than in another. Where two images differ in
 * this, their edges seem to lie elsewhere than they do. So the target's intensities are evened out:
 * a smooth field takes up how they differ from what is usual for the reference's intensity.
 */
import { solve } from "../base/algebra";
import { ImageBlock } from "../base/image";
import { halfway } from "../base/linear";
import { allocate, release } from "../base/memory";
import { Points } from "./points";
import { SQUARED_DIFFERENCES } from "./similarity";

/** The field is a polynomial in x, y and z: the products of up to three coordinates. */
const DEGREE: i32 = 3;
const TERMS: i32 = 20;

const BINS: i32 = 64;

/** Darker places say nothing about shading. */
const DARK: f64 = 0.05;

export class Shading {
  private readonly factors: usize = allocate(8 * TERMS);
  private readonly terms: usize = allocate(8 * TERMS);

  constructor(
    private readonly reference: ImageBlock,
    private readonly metric: i32,
  ) {
    memory.fill(this.factors, 0, 8 * TERMS);
    store<f64>(this.factors, 1);
  }

  /** From -1 to 1 across the reference. */
  private coordinate(position: f32, axis: i32): f64 {
    const centre = halfway(this.reference, axis);
    return centre > 0 ? position / centre - 1 : 0;
  }

  private setTerms(points: Points, at: usize): void {
    const x = this.coordinate(load<f32>(points.x + at), 0);
    const y = this.coordinate(load<f32>(points.y + at), 1);
    const z = this.coordinate(load<f32>(points.z + at), 2);
    let term = this.terms;
    let productX: f64 = 1;
    for (let i = 0; i <= DEGREE; i++) {
      let productXY = productX;
      for (let j = i; j <= DEGREE; j++) {
        let product = productXY;
        for (let k = j; k <= DEGREE; k++) {
          store<f64>(term, product);
          term += 8;
          product *= z;
        }
        productXY *= y;
      }
      productX *= x;
    }
  }

  /** Sets the points' `gain`, with which the target is read. */
  apply(points: Points): void {
    for (let at: usize = 0; at < points.bytes; at += 4) {
      this.setTerms(points, at);
      let shade: f64 = 0;
      for (let n: usize = 0; n < 8 * TERMS; n += 8) {
        shade += load<f64>(this.terms + n) * load<f64>(this.factors + n);
      }
      store<f32>(points.gain + at, <f32>(1 / min(max(shade, 0.5), 2)));
    }
  }

  /** Learns the field from points where the target has been read. */
  learn(points: Points): void {
    const usual = usualValues(points, this.metric === SQUARED_DIFFERENCES);
    const products = allocate(8 * TERMS * (TERMS + 1));
    memory.fill(products, 0, 8 * TERMS * (TERMS + 1));
    const right = products + 8 * TERMS * TERMS;
    const terms = this.terms;
    for (let at: usize = 0; at < points.bytes; at += 12) {
      const value = load<f64>(usual + binOf(points, at));
      if (load<f32>(points.inside + at) === 0 || value < DARK) continue;
      this.setTerms(points, at);
      const seen = <f64>load<f32>(points.target + at) / load<f32>(points.gain + at);
      for (let n: usize = 0; n < 8 * TERMS; n += 8) {
        const term = load<f64>(terms + n) * value;
        store<f64>(right + n, load<f64>(right + n) + term * seen);
        const row = products + n * TERMS;
        for (let m: usize = 0; m < 8 * TERMS; m += 8) {
          store<f64>(row + m, load<f64>(row + m) + term * value * load<f64>(terms + m));
        }
      }
    }
    if (solve(products, right, TERMS, 1)) memory.copy(this.factors, right, 8 * TERMS);
    release(products);
    release(usual);
  }
}

/** Bytes from the first bin to that of a point's reference intensity. */
function binOf(points: Points, at: usize): usize {
  return (<usize>(load<f32>(points.reference + at) * <f32>(BINS - 1) + 0.5)) << 3;
}

/** For each bin the target's mean intensity, or with `same` the reference's own. */
function usualValues(points: Points, same: bool): usize {
  const sums = allocate(16 * BINS);
  const counts = sums + 8 * BINS;
  memory.fill(sums, 0, 16 * BINS);
  for (let at: usize = 0; at < points.bytes; at += 4) {
    const bin = binOf(points, at);
    const inside = load<f32>(points.inside + at);
    store<f64>(sums + bin, load<f64>(sums + bin) + inside * load<f32>(points.target + at));
    store<f64>(counts + bin, load<f64>(counts + bin) + inside);
  }
  for (let n = 0; n < BINS; n++) {
    const sum = sums + 8 * n;
    const mean = load<f64>(sum) / max(1, load<f64>(counts + 8 * n));
    store<f64>(sum, same ? <f64>n / (BINS - 1) : mean);
  }
  return sums;
}
