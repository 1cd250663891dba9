/** Points of the reference image, and the target's intensities where they are mapped to. */
import { ImageBlock } from "../base/image";
import { MATRIX_BYTES } from "../base/linear";
import { allocate, release } from "../base/memory";
import { Content } from "./content";

const FAR_OUTSIDE: f32 = -1e9;

/** The points, as lines of floats with one element for each point. */
export class Points {
  /** Positions in millimetres of the reference. */
  readonly x: usize;
  readonly y: usize;
  readonly z: usize;
  /** The reference's intensity. */
  readonly reference: usize;
  /**
   * The target's intensity and its slopes per millimetre. `inside` is 1 where they count, else 0.
   */
  readonly target: usize;
  readonly slopeX: usize;
  readonly slopeY: usize;
  readonly slopeZ: usize;
  readonly inside: usize;
  /** 1 for points that were inside the target when `isSettled` became true. */
  readonly chosen: usize;
  /**
   * While this is true, the same points keep counting, even if some move into or out of the target.
   * Otherwise the cost would jump. Points that have moved out read the target's edge.
   */
  isSettled: bool = false;
  /** How much the cost grows with the target's intensity at the point. */
  readonly pull: usize;
  /** Factor that evens out the target's intensities. */
  readonly gain: usize;
  /**
   * Bytes of one line, padded to four points, as points are handled four at a time. The padding
   * counts as outside.
   */
  readonly bytes: usize;

  constructor(readonly count: i32) {
    const bytes = ((<usize>count + 3) & ~3) << 2;
    this.bytes = bytes;
    this.x = allocate(12 * bytes);
    this.y = this.x + bytes;
    this.z = this.y + bytes;
    this.reference = this.z + bytes;
    this.target = this.reference + bytes;
    this.slopeX = this.target + bytes;
    this.slopeY = this.slopeX + bytes;
    this.slopeZ = this.slopeY + bytes;
    this.inside = this.slopeZ + bytes;
    this.pull = this.inside + bytes;
    this.gain = this.pull + bytes;
    this.chosen = this.gain + bytes;
    for (let at: usize = 0; at < bytes; at += 4) store<f32>(this.gain + at, 1);
    const last = this.x + bytes - 16;
    for (let n: usize = 0; n < 3 && bytes > 0; n++) {
      v128.store(last + n * bytes, f32x4.splat(FAR_OUTSIDE));
    }
  }

  release(): void {
    release(this.x);
  }
}

/**
 * Reads the target at the points, each mapped by the 3 × 4 matrix of doubles. Voxels with NaN count
 * as outside the target. Searches that don't need slopes are faster without them.
 */
export function readTarget(
  points: Points,
  target: ImageBlock,
  matrix: usize,
  withSlopes: bool = true,
): void {
  const sx = 1 / <f64>target.sx;
  const sy = 1 / <f64>target.sy;
  const sz = 1 / <f64>target.sz;
  const xx = f32x4.splat(<f32>(load<f64>(matrix) * sx));
  const xy = f32x4.splat(<f32>(load<f64>(matrix, 8) * sx));
  const xz = f32x4.splat(<f32>(load<f64>(matrix, 16) * sx));
  const x0 = f32x4.splat(<f32>(load<f64>(matrix, 24) * sx));
  const yx = f32x4.splat(<f32>(load<f64>(matrix, 32) * sy));
  const yy = f32x4.splat(<f32>(load<f64>(matrix, 40) * sy));
  const yz = f32x4.splat(<f32>(load<f64>(matrix, 48) * sy));
  const y0 = f32x4.splat(<f32>(load<f64>(matrix, 56) * sy));
  const zx = f32x4.splat(<f32>(load<f64>(matrix, 64) * sz));
  const zy = f32x4.splat(<f32>(load<f64>(matrix, 72) * sz));
  const zz = f32x4.splat(<f32>(load<f64>(matrix, 80) * sz));
  const z0 = f32x4.splat(<f32>(load<f64>(matrix, 88) * sz));
  const scaleX = f32x4.splat(<f32>sx);
  const scaleY = f32x4.splat(<f32>sy);
  const scaleZ = f32x4.splat(<f32>sz);
  const lastX = f32x4.splat(<f32>(target.nx - 1));
  const lastY = f32x4.splat(<f32>(target.ny - 1));
  const lastZ = f32x4.splat(<f32>(target.nz - 1));
  // A point on the last voxel belongs to the cell before it.
  const cellX = f32x4.splat(<f32>max(target.nx - 2, 0));
  const cellY = f32x4.splat(<f32>max(target.ny - 2, 0));
  const cellZ = f32x4.splat(<f32>max(target.nz - 2, 0));
  const row: usize = target.ny > 1 ? target.nx << 2 : 0;
  const slice: usize = target.nz > 1 ? (target.nx * target.ny) << 2 : 0;
  const rowLength = i32x4.splat(target.nx);
  const sliceSize = i32x4.splat(target.nx * target.ny);
  const zero = f32x4.splat(0);
  const one = f32x4.splat(1);
  const data = target.data;

  for (let at: usize = 0; at < points.bytes; at += 16) {
    const x = v128.load(points.x + at);
    const y = v128.load(points.y + at);
    const z = v128.load(points.z + at);
    const px = place(x, y, z, xx, xy, xz, x0);
    const py = place(x, y, z, yx, yy, yz, y0);
    const pz = place(x, y, z, zx, zy, zz, z0);
    const qx = f32x4.pmin(lastX, f32x4.pmax(zero, px));
    const qy = f32x4.pmin(lastY, f32x4.pmax(zero, py));
    const qz = f32x4.pmin(lastZ, f32x4.pmax(zero, pz));
    const isInsideX = f32x4.eq(px, qx);
    const isInsideY = f32x4.eq(py, qy);
    const isInsideZ = f32x4.eq(pz, qz);
    if (!points.isSettled) {
      const isInside = v128.and(isInsideX, v128.and(isInsideY, isInsideZ));
      v128.store(points.chosen + at, v128.and(one, isInside));
    }

    const ix = f32x4.pmin(cellX, f32x4.floor(qx));
    const iy = f32x4.pmin(cellY, f32x4.floor(qy));
    const iz = f32x4.pmin(cellZ, f32x4.floor(qz));
    const fx = f32x4.sub(qx, ix);
    const fy = f32x4.sub(qy, iy);
    const fz = f32x4.sub(qz, iz);
    const voxel = i32x4.add(
      i32x4.trunc_sat_f32x4_s(ix),
      i32x4.add(
        i32x4.mul(i32x4.trunc_sat_f32x4_s(iy), rowLength),
        i32x4.mul(i32x4.trunc_sat_f32x4_s(iz), sliceSize),
      ),
    );
    const a = data + (i32x4.extract_lane(voxel, 0) << 2);
    const b = data + (i32x4.extract_lane(voxel, 1) << 2);
    const c = data + (i32x4.extract_lane(voxel, 2) << 2);
    const d = data + (i32x4.extract_lane(voxel, 3) << 2);

    // Two points at a time: the left and the right neighbour of one, then those of the other.
    let u = v128.shuffle<f32>(fy, fy, 0, 0, 1, 1);
    let v = v128.shuffle<f32>(fz, fz, 0, 0, 1, 1);
    let near = pairs(a, b);
    let next = pairs(a + row, b + row);
    let riseNear = f32x4.sub(pairs(a + slice, b + slice), near);
    let riseNext = f32x4.sub(pairs(a + row + slice, b + row + slice), next);
    let low = f32x4.add(near, f32x4.mul(v, riseNear));
    let slopeY = f32x4.sub(f32x4.add(next, f32x4.mul(v, riseNext)), low);
    const valueAB = f32x4.add(low, f32x4.mul(u, slopeY));
    const slopeYAB = slopeY;
    const slopeZAB = f32x4.add(riseNear, f32x4.mul(u, f32x4.sub(riseNext, riseNear)));

    u = v128.shuffle<f32>(fy, fy, 2, 2, 3, 3);
    v = v128.shuffle<f32>(fz, fz, 2, 2, 3, 3);
    near = pairs(c, d);
    next = pairs(c + row, d + row);
    riseNear = f32x4.sub(pairs(c + slice, d + slice), near);
    riseNext = f32x4.sub(pairs(c + row + slice, d + row + slice), next);
    low = f32x4.add(near, f32x4.mul(v, riseNear));
    slopeY = f32x4.sub(f32x4.add(next, f32x4.mul(v, riseNext)), low);
    const valueCD = f32x4.add(low, f32x4.mul(u, slopeY));
    const slopeZCD = f32x4.add(riseNear, f32x4.mul(u, f32x4.sub(riseNext, riseNear)));

    const left = v128.shuffle<f32>(valueAB, valueCD, 0, 2, 4, 6);
    const slopeX = f32x4.sub(v128.shuffle<f32>(valueAB, valueCD, 1, 3, 5, 7), left);
    const gain = v128.load(points.gain + at);
    const value = f32x4.mul(gain, f32x4.add(left, f32x4.mul(fx, slopeX)));
    v128.store(points.target + at, f32x4.pmin(one, value));
    const chosen = v128.load(points.chosen + at);
    v128.store(points.inside + at, v128.and(chosen, f32x4.eq(value, value)));
    if (!withSlopes) continue;
    const isBelow = f32x4.lt(value, one);
    const slopeY4 = blend(slopeYAB, slopeY, fx);
    const slopeZ4 = blend(slopeZAB, slopeZCD, fx);
    v128.store(
      points.slopeX + at,
      slopeOf(slopeX, f32x4.mul(gain, scaleX), v128.and(isBelow, isInsideX)),
    );
    v128.store(
      points.slopeY + at,
      slopeOf(slopeY4, f32x4.mul(gain, scaleY), v128.and(isBelow, isInsideY)),
    );
    v128.store(
      points.slopeZ + at,
      slopeOf(slopeZ4, f32x4.mul(gain, scaleZ), v128.and(isBelow, isInsideZ)),
    );
  }
}

function slopeOf(difference: v128, scale: v128, isThere: v128): v128 {
  return v128.and(isThere, f32x4.mul(difference, scale));
}

function place(x: v128, y: v128, z: v128, a: v128, b: v128, c: v128, d: v128): v128 {
  return f32x4.add(f32x4.add(f32x4.mul(a, x), f32x4.mul(b, y)), f32x4.add(f32x4.mul(c, z), d));
}

function pairs(a: usize, b: usize): v128 {
  return v128.load64_lane(b, v128.load64_zero(a), 1);
}

/** Interpolates between the left and the right values of four points. */
function blend(ab: v128, cd: v128, share: v128): v128 {
  const left = v128.shuffle<f32>(ab, cd, 0, 2, 4, 6);
  const right = v128.shuffle<f32>(ab, cd, 1, 3, 5, 7);
  return f32x4.add(left, f32x4.mul(share, f32x4.sub(right, left)));
}

export function sumLanes(four: v128): f32 {
  const two = f32x4.add(four, v128.shuffle<f32>(four, four, 2, 3, 2, 3));
  return f32x4.extract_lane(two, 0) + f32x4.extract_lane(two, 1);
}

/** A random generator that is the same in every run, so that results are, too. */
class Random {
  private state: u32 = 1;

  /** Evenly spread between 0 and 1. */
  next(): f64 {
    this.state = this.state * 1664525 + 1013904223;
    return <f64>(this.state >> 8) / 16777216;
  }
}

/**
 * When frames of a series were moved before, a part of their first or last slices is missing. So a
 * rim is left out: a voxel at both ends of an axis, or a part of a voxel on axes with fewer voxels
 * than this.
 */
const FEW_VOXELS: f64 = 20;

function rimOf(size: i32): f64 {
  return min(1, (size - 1) / FEW_VOXELS);
}

/**
 * Spreads about `most` points or fewer, one at a random place in every cell of a grid. They lie all
 * over the reference, or only where `content`, made from another copy of it, shows something.
 * `inside` leaves out the image's rim.
 */
export function spread(
  reference: ImageBlock,
  most: i32,
  content: Content | null = null,
  inside: bool = false,
): Points {
  const is2d = reference.nz === 1;
  const share = content ? content.share : 1;
  const all = share * (reference.nx - 1) * (reference.ny - 1) * max(reference.nz - 1, 1);
  const step = max(1, Math.pow(all / most, is2d ? 1 / 2.0 : 1 / 3.0));
  const nx = <i32>max(1, (reference.nx - 1) / step);
  const ny = <i32>max(1, (reference.ny - 1) / step);
  const nz = <i32>max(1, (reference.nz - 1) / step);
  const rimX = inside ? rimOf(reference.nx) : 0;
  const rimY = inside ? rimOf(reference.ny) : 0;
  const rimZ = inside ? rimOf(reference.nz) : 0;
  const stepX = (reference.nx - 1 - 2 * rimX) / nx;
  const stepY = (reference.ny - 1 - 2 * rimY) / ny;
  const stepZ = (reference.nz - 1 - 2 * rimZ) / nz;
  const places = allocate(12 * nx * ny * nz);
  const random = new Random();
  let end = places;
  for (let k = 0; k < nz; k++) {
    for (let j = 0; j < ny; j++) {
      for (let i = 0; i < nx; i++) {
        const x = (rimX + (i + random.next()) * stepX) * reference.sx;
        const y = (rimY + (j + random.next()) * stepY) * reference.sy;
        const z = (rimZ + (k + random.next()) * stepZ) * reference.sz;
        if (content && !content.isShown(x, y, z)) continue;
        store<f32>(end, <f32>x);
        store<f32>(end, <f32>y, 4);
        store<f32>(end, <f32>z, 8);
        end += 12;
      }
    }
  }
  const points = new Points(<i32>((end - places) / 12));
  for (let from = places, to: usize = 0; from < end; from += 12, to += 4) {
    store<f32>(points.x + to, load<f32>(from));
    store<f32>(points.y + to, load<f32>(from, 4));
    store<f32>(points.z + to, load<f32>(from, 8));
  }
  release(places);
  readTarget(points, reference, identityMatrix());
  memory.copy(points.reference, points.target, points.bytes);
  return points;
}

/** The mapping that leaves every point where it is. */
export function identityMatrix(): usize {
  const matrix = allocate(MATRIX_BYTES);
  for (let n = 0; n < 16; n++) store<f64>(matrix + 8 * n, n % 5 === 0 ? 1 : 0);
  return matrix;
}
