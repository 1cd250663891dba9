/**
 * Measures how well the target fits the reference at a set of points. The result is a cost, which
 * is lower for a better fit, and how the cost changes with each of the target's intensities.
 *
 * Mutual information comes from a joint histogram. In it a target intensity is spread over four
 * bins by a cubic B-spline, so that the cost is smooth. Both images have intensities from 0 to 1.
 */
import { allocate } from "../base/memory";
import { Points, sumLanes } from "./points";

export const SQUARED_DIFFERENCES: i32 = 0;
export const CORRELATION: i32 = 1;
export const MUTUAL_INFORMATION: i32 = 2;
export const NORMALISED_MUTUAL_INFORMATION: i32 = 3;

/** The histogram's cells add up to this, whatever the number of points. */
const WHOLE: f64 = <f64>(1 << 30);

/** The cost when images don't overlap. */
export const WORST: f64 = 1e6;

export class Similarity {
  /**
   * How much lower the last cost would be with one more nat of information from all points
   * together.
   */
  perNat: f64 = 1;
  private readonly rowBytes: usize;
  private readonly cells: usize;
  private readonly cellBytes: usize;
  /**
   * How the cost changes with the count of each cell. While it is computed, the cells' logarithms.
   */
  private readonly changes: usize;
  /** The sums over the reference's bins, and their logarithms. */
  private readonly columnLogs: usize;
  private readonly columns: usize;
  /** `changes` combines the logarithms of cells and of columns with these factors. */
  private ofJoint: f64 = 0;
  private ofTarget: f64 = 0;
  /**
   * For metrics without a histogram: how the pull on a point depends on the reference's intensity.
   */
  private ofReference: f64 = 0;
  private constant: f64 = 0;

  /** Squared differences are computed as if intensities ran from 0 to `brightest`. */
  constructor(
    private readonly metric: i32,
    private readonly bins: i32,
    private readonly brightest: f64 = 1,
  ) {
    this.rowBytes = ((<usize>bins + 3) & ~3) << 2;
    this.cellBytes = metric < MUTUAL_INFORMATION ? 0 : <usize>bins * this.rowBytes;
    this.cells = allocate(2 * this.cellBytes + 2 * this.rowBytes);
    this.changes = this.cells + this.cellBytes;
    this.columnLogs = this.changes + this.cellBytes;
    this.columns = this.columnLogs + this.rowBytes;
  }

  /** The cost at the points, whose `target` and `inside` are set. */
  compare(points: Points): f64 {
    let count: f64 = 0;
    for (let i: usize = 0; i < points.bytes; i += 4) {
      count += load<f32>(points.inside + i);
    }
    if (count === 0) return WORST;
    if (this.metric < MUTUAL_INFORMATION) return this.compareValues(points, count);
    this.fill(points, <f32>Math.floor(WHOLE / count));
    return this.information(count);
  }

  private compareValues(points: Points, count: f64): f64 {
    let sumR: f64 = 0;
    let sumT: f64 = 0;
    let sumRR: f64 = 0;
    let sumTT: f64 = 0;
    let sumRT: f64 = 0;
    for (let i: usize = 0; i < points.bytes; i += 4) {
      const inside = load<f32>(points.inside + i);
      const r = <f64>(inside * load<f32>(points.reference + i));
      const t = <f64>(inside * load<f32>(points.target + i));
      sumR += r;
      sumT += t;
      sumRR += r * r;
      sumTT += t * t;
      sumRT += r * t;
    }
    if (this.metric === SQUARED_DIFFERENCES) {
      const scale = (this.brightest * this.brightest) / count;
      this.ofTarget = 2 * scale;
      this.ofReference = -this.ofTarget;
      return scale * (sumRR + sumTT - 2 * sumRT);
    }
    const varianceR = sumRR - (sumR * sumR) / count;
    const varianceT = sumTT - (sumT * sumT) / count;
    const covariance = sumRT - (sumR * sumT) / count;
    if (!(varianceR > 0 && varianceT > 0)) return WORST;
    const size = 1 / Math.sqrt(varianceR * varianceT);
    this.ofReference = -size;
    this.ofTarget = (covariance * size) / varianceT;
    this.constant = (size * sumR - this.ofTarget * sumT) / count;
    return -covariance * size;
  }

  private fill(points: Points, share: f32): void {
    memory.fill(this.cells, 0, this.cellBytes);
    const referenceScale = <f32>(this.bins - 1);
    const targetScale = <f32>(this.bins - 3) * 0.99999;
    const w0 = f32x4(1 / 6.0, 4 / 6.0, 1 / 6.0, 0);
    const w1 = f32x4(-0.5, 0, 0.5, 0);
    const w2 = f32x4(0.5, -1, 0.5, 0);
    const w3 = f32x4(-1 / 6.0, 0.5, -0.5, 1 / 6.0);
    for (let i: usize = 0; i < points.bytes; i += 4) {
      const r = <usize>(load<f32>(points.reference + i) * referenceScale + 0.5);
      const t = load<f32>(points.target + i) * targetScale;
      const column = <usize>t;
      const f = f32x4.splat(t - <f32>column);
      const upper = f32x4.add(w2, f32x4.mul(f, w3));
      const weights = f32x4.add(w0, f32x4.mul(f, f32x4.add(w1, f32x4.mul(f, upper))));
      const shares = f32x4.mul(weights, f32x4.splat(share * load<f32>(points.inside + i)));
      const cell = this.cells + r * this.rowBytes + (column << 2);
      v128.store(cell, i32x4.add(v128.load(cell), i32x4.trunc_sat_f32x4_s(shares)));
    }
  }

  private information(count: f64): f64 {
    const columns = this.columns;
    memory.fill(columns, 0, this.rowBytes);
    let total: f64 = 0;
    let entropyR: f64 = 0;
    let entropyRT: f64 = 0;
    for (let row = 0; row < this.bins; row++) {
      const cells = this.cells + row * this.rowBytes;
      const changes = this.changes + row * this.rowBytes;
      let sum: f64 = 0;
      for (let at: usize = 0; at < this.rowBytes; at += 4) {
        const cell = load<i32>(cells + at);
        if (cell === 0) {
          store<f32>(changes + at, 0);
          continue;
        }
        const log = Mathf.log(<f32>cell);
        store<f32>(changes + at, log);
        store<i32>(columns + at, load<i32>(columns + at) + cell);
        sum += <f64>cell;
        entropyRT -= <f64>cell * log;
      }
      total += sum;
      if (sum > 0) entropyR -= sum * Math.log(sum);
    }
    let entropyT: f64 = 0;
    for (let at: usize = 0; at < this.rowBytes; at += 4) {
      const sum = <f64>load<i32>(columns + at);
      const log = sum > 0 ? Math.log(sum) : 0;
      store<f32>(this.columnLogs + at, <f32>log);
      entropyT -= sum * log;
    }
    const logTotal = Math.log(total);
    entropyR = entropyR / total + logTotal;
    entropyT = entropyT / total + logTotal;
    entropyRT = entropyRT / total + logTotal;
    if (!(entropyRT > 0)) return WORST;
    const scale = (<f64>this.bins - 3) / count;
    this.perNat = this.metric === MUTUAL_INFORMATION ? 1 : 1 / entropyRT;
    if (this.metric === MUTUAL_INFORMATION) {
      this.ofJoint = -scale;
      this.ofTarget = scale;
      return entropyRT - entropyR - entropyT;
    }
    this.ofJoint = (-scale * (entropyR + entropyT)) / (entropyRT * entropyRT);
    this.ofTarget = scale / entropyRT;
    return -(entropyR + entropyT) / entropyRT;
  }

  /** Stores the pull on each point, once after each `compare` that gave less than `WORST`. */
  pull(points: Points): void {
    if (this.metric < MUTUAL_INFORMATION) return this.pullValues(points);
    const ofJoint = f32x4.splat(<f32>this.ofJoint);
    const ofTarget = f32x4.splat(<f32>this.ofTarget);
    for (let row = 0; row < this.bins; row++) {
      const changes = this.changes + row * this.rowBytes;
      for (let at: usize = 0; at < this.rowBytes; at += 16) {
        const target = f32x4.mul(ofTarget, v128.load(this.columnLogs + at));
        v128.store(changes + at, f32x4.add(target, f32x4.mul(ofJoint, v128.load(changes + at))));
      }
    }
    const referenceScale = <f32>(this.bins - 1);
    const targetScale = <f32>(this.bins - 3) * 0.99999;
    const w1 = f32x4(-0.5, 0, 0.5, 0);
    const w2 = f32x4(1, -2, 1, 0);
    const w3 = f32x4(-0.5, 1.5, -1.5, 0.5);
    for (let i: usize = 0; i < points.bytes; i += 4) {
      const r = <usize>(load<f32>(points.reference + i) * referenceScale + 0.5);
      const t = load<f32>(points.target + i) * targetScale;
      const column = <usize>t;
      const f = f32x4.splat(t - <f32>column);
      const weights = f32x4.add(w1, f32x4.mul(f, f32x4.add(w2, f32x4.mul(f, w3))));
      const four = f32x4.mul(weights, v128.load(this.changes + r * this.rowBytes + (column << 2)));
      store<f32>(points.pull + i, sumLanes(four) * load<f32>(points.inside + i));
    }
  }

  private pullValues(points: Points): void {
    const constant = f32x4.splat(<f32>this.constant);
    const ofReference = f32x4.splat(<f32>this.ofReference);
    const ofTarget = f32x4.splat(<f32>this.ofTarget);
    for (let i: usize = 0; i < points.bytes; i += 16) {
      const r = f32x4.mul(ofReference, v128.load(points.reference + i));
      const t = f32x4.mul(ofTarget, v128.load(points.target + i));
      const sum = f32x4.add(constant, f32x4.add(r, t));
      v128.store(points.pull + i, f32x4.mul(sum, v128.load(points.inside + i)));
    }
  }
}
