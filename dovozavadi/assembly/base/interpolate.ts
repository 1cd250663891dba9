/** Interpolation: values at the places that a `SampleLine` holds. */
import { allocate, release } from "./memory";
import { SampleLine, SourceVolume } from "./sampling";

/**
 * Interpolators, as weights of the four neighbours on an axis. Each weight is a polynomial of the
 * distance f from the second neighbour. The four factors of 1 come first, then those of f, f² and
 * f³.
 */
export const LINEAR = memory.data<f64>([0, 1, 0, 0, 0, -1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0]);
const CUBIC = memory.data<f64>([
  0, 1, 0, 0, -0.5, 0, 0.5, 0, 1, -2.5, 2, -0.5, -0.5, 1.5, -1.5, 0.5,
]);

/**
 * Stores the value of the nearest voxel for each point of a line, and `outside` for points outside
 * the image. They are floats, or doubles if the source holds doubles. Up to three more values are
 * written.
 */
export function nearest(source: SourceVolume, line: SampleLine, to: usize, outside: f64): void {
  if (source.isDouble) pick<f64>(source, line, to, outside);
  else pick<f32>(source, line, to, outside);
}

function pick<T>(source: SourceVolume, line: SampleLine, to: usize, outside: f64): void {
  const voxels = source.data;
  const row = source.row;
  const slice = source.slice;
  let at = to + line.first * sizeof<T>();
  const end = to + line.end * sizeof<T>();
  for (let place = line.places; at < end; place += 48) {
    for (const next = place + 16; place < next && at < end; place += 4) {
      let voxel = load<i32>(place);
      if (load<f32>(place, 16) >= 0.5) voxel++;
      if (load<f32>(place, 32) >= 0.5) voxel += row;
      if (load<f32>(place, 48) >= 0.5) voxel += slice;
      store<T>(at, load<T>(voxels + voxel * sizeof<T>()));
      at += sizeof<T>();
    }
  }
  line.fillOutside<T>(to, outside);
}

/** Like `nearest`, but interpolates linearly between the eight neighbours. */
export function linear(source: SourceVolume, line: SampleLine, to: usize, outside: f64): void {
  if (source.isDouble) return combineDoubles(source, line, to, outside, LINEAR);
  const voxels = source.data;
  const row: usize = source.row << 2;
  const slice: usize = source.slice << 2;
  let place = line.places;
  const end = to + 4 * line.end;
  for (let at = to + 4 * line.first; at < end; at += 16) {
    const a = voxels + (load<i32>(place) << 2);
    const b = voxels + (load<i32>(place, 4) << 2);
    const c = voxels + (load<i32>(place, 8) << 2);
    const d = voxels + (load<i32>(place, 12) << 2);
    const fx = v128.load(place, 16);
    const fy = v128.load(place, 32);
    const fz = v128.load(place, 48);
    // `ab` and `cd` hold the left and the right value of one point, then those of the next.
    const ab = blendPairs(
      a,
      b,
      row,
      slice,
      v128.shuffle<f32>(fy, fy, 0, 0, 1, 1),
      v128.shuffle<f32>(fz, fz, 0, 0, 1, 1),
    );
    const cd = blendPairs(
      c,
      d,
      row,
      slice,
      v128.shuffle<f32>(fy, fy, 2, 2, 3, 3),
      v128.shuffle<f32>(fz, fz, 2, 2, 3, 3),
    );
    const left = v128.shuffle<f32>(ab, cd, 0, 2, 4, 6);
    const right = v128.shuffle<f32>(ab, cd, 1, 3, 5, 7);
    v128.store(at, blend(left, right, fx));
    place += 64;
  }
  line.fillOutside<f32>(to, outside);
}

function blend(a: v128, b: v128, share: v128): v128 {
  return f32x4.add(a, f32x4.mul(share, f32x4.sub(b, a)));
}

function pairs(a: usize, b: usize): v128 {
  return v128.load64_lane(b, v128.load64_zero(a), 1);
}

function blendPairs(a: usize, b: usize, row: usize, slice: usize, fy: v128, fz: v128): v128 {
  const below = blend(pairs(a, b), pairs(a + row, b + row), fy);
  a += slice;
  b += slice;
  return blend(below, blend(pairs(a, b), pairs(a + row, b + row), fy), fz);
}

/** Like `nearest`, but with the cubic convolution of 4 × 4 × 4 neighbours (a = -0.5). */
export function cubic(source: SourceVolume, line: SampleLine, to: usize, outside: f64): void {
  if (source.isDouble) return combineDoubles(source, line, to, outside, CUBIC);
  combine(source, line, to, CUBIC);
  line.fillOutside<f32>(to, outside);
}

/** Weighted sums of 4 × 4 × 4 neighbours of a source of floats. */
export function combine(source: SourceVolume, line: SampleLine, to: usize, factors: usize): void {
  const row: usize = source.row << 2;
  const slice: usize = source.slice << 2;
  const first = source.data - 4 - row - slice;
  const w0 = floats(factors);
  const w1 = floats(factors + 32);
  const w2 = floats(factors + 64);
  const w3 = floats(factors + 96);
  for (let n = 0, count = line.end - line.first; n < count; n++) {
    const place = line.places + 16 * (n & ~3) + 4 * (n & 3);
    const corner = first + (load<i32>(place) << 2);
    const wx = weights(v128.load32_splat(place, 16), w0, w1, w2, w3);
    const wy = weights(v128.load32_splat(place, 32), w0, w1, w2, w3);
    const wz = weights(v128.load32_splat(place, 48), w0, w1, w2, w3);
    const y0 = v128.shuffle<f32>(wy, wy, 0, 0, 0, 0);
    const y1 = v128.shuffle<f32>(wy, wy, 1, 1, 1, 1);
    const y2 = v128.shuffle<f32>(wy, wy, 2, 2, 2, 2);
    const y3 = v128.shuffle<f32>(wy, wy, 3, 3, 3, 3);
    const z0 = v128.shuffle<f32>(wz, wz, 0, 0, 0, 0);
    const z1 = v128.shuffle<f32>(wz, wz, 1, 1, 1, 1);
    const z2 = v128.shuffle<f32>(wz, wz, 2, 2, 2, 2);
    const z3 = v128.shuffle<f32>(wz, wz, 3, 3, 3, 3);
    const front = f32x4.add(
      f32x4.mul(z0, combineRows(corner, row, y0, y1, y2, y3)),
      f32x4.mul(z1, combineRows(corner + slice, row, y0, y1, y2, y3)),
    );
    const back = f32x4.add(
      f32x4.mul(z2, combineRows(corner + 2 * slice, row, y0, y1, y2, y3)),
      f32x4.mul(z3, combineRows(corner + 3 * slice, row, y0, y1, y2, y3)),
    );
    const four = f32x4.mul(wx, f32x4.add(front, back));
    const two = f32x4.add(four, v128.shuffle<f32>(four, four, 2, 3, 2, 3));
    const sum = f32x4.extract_lane(two, 0) + f32x4.extract_lane(two, 1);
    store<f32>(to + 4 * (line.first + n), sum);
  }
}

/** Four doubles as floats. */
function floats(doubles: usize): v128 {
  const low = f32x4.demote_f64x2_zero(v128.load(doubles));
  const high = f32x4.demote_f64x2_zero(v128.load(doubles, 16));
  return v128.shuffle<f64>(low, high, 0, 2);
}

function weights(f: v128, w0: v128, w1: v128, w2: v128, w3: v128): v128 {
  const upper = f32x4.add(w2, f32x4.mul(f, w3));
  return f32x4.add(w0, f32x4.mul(f, f32x4.add(w1, f32x4.mul(f, upper))));
}

function combineRows(from: usize, row: usize, y0: v128, y1: v128, y2: v128, y3: v128): v128 {
  return f32x4.add(
    f32x4.add(f32x4.mul(y0, v128.load(from)), f32x4.mul(y1, v128.load(from + row))),
    f32x4.add(f32x4.mul(y2, v128.load(from + 2 * row)), f32x4.mul(y3, v128.load(from + 3 * row))),
  );
}

/** Does the work of `combine` with doubles, for the few images that need them. */
function combineDoubles(
  source: SourceVolume,
  line: SampleLine,
  to: usize,
  outside: f64,
  factors: usize,
): void {
  const wx = allocate(96);
  const wy = wx + 32;
  const wz = wy + 32;
  for (let i = line.first; i < line.end; i++) {
    const place = line.placeOf(i - line.first);
    storeWeights(wx, load<f32>(place, 16), factors);
    storeWeights(wy, load<f32>(place, 32), factors);
    storeWeights(wz, load<f32>(place, 48), factors);
    const corner = load<i32>(place) - 1 - source.row - source.slice;
    let sum: f64 = 0;
    for (let k = 0; k < 4; k++) {
      for (let j = 0; j < 4; j++) {
        const weight = load<f64>(wz + 8 * k) * load<f64>(wy + 8 * j);
        if (weight === 0) continue;
        const from = source.data + 8 * (corner + j * source.row + k * source.slice);
        for (let n = 0; n < 4; n++) {
          sum += weight * load<f64>(wx + 8 * n) * load<f64>(from + 8 * n);
        }
      }
    }
    store<f64>(to + 8 * i, sum);
  }
  release(wx);
  line.fillOutside<f64>(to, outside);
}

/**
 * Stores the weights of the four neighbours as doubles. `f` is the distance from the second one.
 */
export function storeWeights(to: usize, f: f64, factors: usize): void {
  for (let n: usize = 0; n < 32; n += 8) {
    const upper = load<f64>(factors + n, 64) + f * load<f64>(factors + n, 96);
    store<f64>(to + n, load<f64>(factors + n) + f * (load<f64>(factors + n, 32) + f * upper));
  }
}
