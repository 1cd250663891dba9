/**
 * Corrects shading. Scanners show the same tissue brighter in one place than in another. Where two
 * images differ in this, their edges seem to be shifted. So the target's intensities are evened out
 * by a smooth field. It describes how they differ from what is usual for the reference's intensity.
 */
import { solve } from "../base/algebra";
import { ImageBlock } from "../base/image";
import { halfway } from "../base/linear";
import { allocate, release } from "../base/memory";
import { TERMS, storeTerms } from "../base/polynomial";
import { DARK } from "./content";
import { Points } from "./points";
import { SQUARED_DIFFERENCES } from "./similarity";

const BINS: i32 = 64;

/** The least deviation of the target's intensities, even where they hardly vary. */
const LEAST_DEVIATION: f64 = 0.01;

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

  /** A position as the polynomial takes it: from -1 to 1 across the reference. */
  private coordinate(position: f32, axis: i32): f64 {
    const centre = halfway(this.reference, axis);
    return centre > 0 ? position / centre - 1 : 0;
  }

  private setTerms(points: Points, at: usize): void {
    const x = this.coordinate(load<f32>(points.x + at), 0);
    const y = this.coordinate(load<f32>(points.y + at), 1);
    const z = this.coordinate(load<f32>(points.z + at), 2);
    storeTerms(x, y, z, this.terms);
  }

  /** Sets the points' `gain`, by which the target's intensities are multiplied. */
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
    const usual = new Usual(points, this.metric === SQUARED_DIFFERENCES);
    const products = allocate(8 * TERMS * (TERMS + 1));
    memory.fill(products, 0, 8 * TERMS * (TERMS + 1));
    const right = products + 8 * TERMS * TERMS;
    const terms = this.terms;
    // Every third point will do.
    for (let at: usize = 0, end: usize = points.count << 2; at < end; at += 12) {
      const value = usual.value(points, at);
      if (!isBright(points, at) || value < DARK) continue;
      const shade = load<f32>(points.target + at) / (load<f32>(points.gain + at) * value);
      // The squared ratio of signal to deviation.
      const weight = (value * value) / usual.variance(points, at);
      this.setTerms(points, at);
      for (let n: usize = 0; n < 8 * TERMS; n += 8) {
        const term = load<f64>(terms + n) * weight;
        store<f64>(right + n, load<f64>(right + n) + term * shade);
        const row = products + n * TERMS;
        for (let m: usize = 0; m < 8 * TERMS; m += 8) {
          store<f64>(row + m, load<f64>(row + m) + term * load<f64>(terms + m));
        }
      }
    }
    // A single slice doesn't show how shading changes across slices; without this there would be no
    // solution.
    const little = 1e-9 * load<f64>(products);
    for (let n: usize = 0; n < 8 * TERMS; n += 8) {
      const diagonal = products + n * (TERMS + 1);
      store<f64>(diagonal, load<f64>(diagonal) + little);
    }
    if (solve(products, right, TERMS, 1)) memory.copy(this.factors, right, 8 * TERMS);
    release(products);
    usual.release();
  }
}

/**
 * Whether a point is bright enough to show shading. Dark places hold noise, or something that only
 * one image shows.
 */
function isBright(points: Points, at: usize): bool {
  return load<f32>(points.inside + at) > 0 && load<f32>(points.target + at) >= DARK;
}

/** The target's usual intensity for each intensity of the reference. */
class Usual {
  private readonly values: usize = allocate(24 * BINS);
  private readonly variances: usize = this.values + 8 * BINS;

  /**
   * With `isSame` the target's usual intensity is that of the reference. Otherwise it is the mean
   * at such points.
   */
  constructor(points: Points, isSame: bool) {
    const counts = this.variances + 8 * BINS;
    memory.fill(this.values, 0, 24 * BINS);
    for (let at: usize = 0; at < points.bytes; at += 4) {
      if (!isBright(points, at)) continue;
      const bin = binOf(points, at);
      const target = <f64>load<f32>(points.target + at);
      store<f64>(this.values + bin, load<f64>(this.values + bin) + target);
      store<f64>(this.variances + bin, load<f64>(this.variances + bin) + target * target);
      store<f64>(counts + bin, load<f64>(counts + bin) + 1);
    }
    for (let n = 0; n < BINS; n++) {
      const count = max(1, load<f64>(counts + 8 * n));
      const mean = load<f64>(this.values + 8 * n) / count;
      const value = isSame ? <f64>n / (BINS - 1) : mean;
      const square = load<f64>(this.variances + 8 * n) / count;
      store<f64>(this.values + 8 * n, value);
      store<f64>(this.variances + 8 * n, square - value * (2 * mean - value));
    }
  }

  value(points: Points, at: usize): f64 {
    return load<f64>(this.values + binOf(points, at));
  }

  variance(points: Points, at: usize): f64 {
    const variance = load<f64>(this.variances + binOf(points, at));
    return variance + LEAST_DEVIATION * LEAST_DEVIATION;
  }

  release(): void {
    release(this.values);
  }
}

/** Bytes from the first bin to that of a point's reference intensity. */
function binOf(points: Points, at: usize): usize {
  return (<usize>(load<f32>(points.reference + at) * <f32>(BINS - 1) + 0.5)) << 3;
}
