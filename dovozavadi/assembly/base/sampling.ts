/**
 * Places between the voxels of an image. A volume is copied once into a `SourceVolume`. A
 * `SampleLine` says where the points of a line lie in it, and serves any number of volumes of the
 * same size.
 */
import { elementBytes, fitsFloats, readDoubles, readFloats } from "./elements";
import { allocate } from "./memory";

/** How many times the border voxels are repeated on every side. */
const MARGIN: usize = 2;

/**
 * How far an image reaches beyond the centres of its outermost voxels, in voxels. Points there take
 * the place nearest to them between the centres. It is half a voxel, and a little more for rounding
 * errors, as matrices come as floats.
 */
const REACH: f64 = 0.5005;

/** The longest axis along which floats can place points well enough. */
const LONGEST_AXIS: i32 = 1 << 20;

/**
 * How many points of a line are placed with floats before their place is computed anew with
 * doubles.
 */
const STRIDE: i32 = 32;

/** Converts small floats to integers: the bits of `ANCHOR` + n are `ANCHOR_BITS` + n. */
const ANCHOR: f32 = 12582912;
const ANCHOR_BITS: i32 = 0x4b400000;

/**
 * A volume with its border voxels repeated around it, so that neighbours are read without checks.
 * It holds floats, or doubles where floats would round the voxels.
 */
export class SourceVolume {
  readonly isDouble: bool;
  /** The distance in voxels from one row to the next, and from one slice to the next. */
  readonly row: i32;
  readonly slice: i32;
  /** Address of voxel (0, 0, 0). */
  readonly data: usize;
  /** Keeps the compiler from leaving out the reads in `fetch`. */
  private fetched: i32 = 0;

  constructor(
    readonly type: u32,
    readonly nx: i32,
    readonly ny: i32,
    readonly nz: i32,
  ) {
    this.isDouble = !fitsFloats(type);
    const bytes: usize = this.isDouble ? 8 : 4;
    const row = <f64>nx + 2 * <f64>MARGIN;
    const slice = row * (<f64>ny + 2 * <f64>MARGIN);
    const size = slice * (<f64>nz + 2 * <f64>MARGIN) * <f64>bytes;
    if (size > 4e9 || max(nx, max(ny, nz)) > LONGEST_AXIS) {
      throw new Error("The image is too large to be read between voxels.");
    }
    this.row = <i32>row;
    this.slice = <i32>slice;
    this.data = allocate(<usize>size) + bytes * MARGIN * (1 + this.row + this.slice);
  }

  /** Copies the voxels that lie at an address. */
  fill(voxels: usize): void {
    if (this.isDouble) this.copy<f64>(voxels);
    else this.copy<f32>(voxels);
  }

  /** Reads the rows of a slice from `first` to before `end`, only to bring them into the cache. */
  fetch(slice: i32, first: i32, end: i32): void {
    const bytes: usize = this.isDouble ? 8 : 4;
    const start = this.data + bytes * (slice * this.slice + first * this.row);
    const after = this.data + bytes * (slice * this.slice + end * this.row);
    let sum = 0;
    for (let at = start; at < after; at += 64) sum += load<i32>(at);
    this.fetched = sum;
  }

  private copy<T>(voxels: usize): void {
    const row = sizeof<T>() * this.row;
    const slice = sizeof<T>() * this.slice;
    const bytes = elementBytes(this.type) * this.nx;
    for (let k = 0; k < this.nz; k++) {
      const to = this.data + <usize>k * slice;
      for (let j = 0; j < this.ny; j++) {
        const first = to + <usize>j * row;
        if (sizeof<T>() === 8) readDoubles(this.type, voxels, first, this.nx);
        else readFloats(this.type, voxels, first, this.nx);
        const last = first + (this.nx - 1) * sizeof<T>();
        for (let n: usize = 1; n <= MARGIN; n++) {
          store<T>(first - n * sizeof<T>(), load<T>(first));
          store<T>(last + n * sizeof<T>(), load<T>(last));
        }
        voxels += bytes;
      }
      repeatEnds(to - MARGIN * sizeof<T>(), row, this.ny);
    }
    repeatEnds(this.data - MARGIN * (sizeof<T>() + row), slice, this.nz);
  }
}

/**
 * Repeats the ends of `count` pieces of memory: copies the first and the last into the margins
 * beside them.
 */
function repeatEnds(first: usize, bytes: usize, count: usize): void {
  const last = first + (count - 1) * bytes;
  for (let n: usize = 1; n <= MARGIN; n++) {
    memory.copy(first - n * bytes, first, bytes);
    memory.copy(last + n * bytes, last, bytes);
  }
}

/**
 * The places of a line of points in volumes of one size. Four points share 64 bytes: four indices
 * of their lower neighbours, then as floats how far the points lie beyond these along x, y and z.
 */
export class SampleLine {
  count: i32 = 0;
  /** Points before `first`, and from `end` on, lie outside the volume and have no place. */
  first: i32 = 0;
  end: i32 = 0;
  readonly places: usize;
  /** How many points between `first` and `end` lie outside, too, and their indices. */
  holeCount: i32 = 0;
  readonly holes: usize;

  constructor(readonly capacity: i32) {
    this.places = allocate(16 * ((<usize>capacity + 3) & ~3));
    this.holes = allocate(4 * <usize>capacity);
  }

  /** Sets the line to the points with the voxel coordinates (x, y, z) + i · (dx, dy, dz). */
  alongLine(
    source: SourceVolume,
    count: i32,
    x: f64,
    y: f64,
    z: f64,
    dx: f64,
    dy: f64,
    dz: f64,
  ): void {
    this.count = count;
    this.holeCount = 0;
    this.first = 0;
    this.end = count;
    this.clip(x, dx, source.nx);
    this.clip(y, dy, source.ny);
    this.clip(z, dz, source.nz);
    if (this.end - this.first === 1) {
      // The distance to the next point may be too large for floats.
      x += this.first * dx;
      y += this.first * dy;
      z += this.first * dz;
      dx = dy = dz = 0;
    }

    const row = i32x4.splat(source.row);
    const slice = i32x4.splat(source.slice);
    const anchor = f32x4.splat(ANCHOR);
    const anchorBits = ANCHOR_BITS * (1 + source.row + source.slice);
    const stepX = f32x4.splat(<f32>(4 * dx));
    const stepY = f32x4.splat(<f32>(4 * dy));
    const stepZ = f32x4.splat(<f32>(4 * dz));
    const lanes = f32x4(0, 1, 2, 3);
    const lanesX = f32x4.mul(lanes, f32x4.splat(<f32>dx));
    const lanesY = f32x4.mul(lanes, f32x4.splat(<f32>dy));
    const lanesZ = f32x4.mul(lanes, f32x4.splat(<f32>dz));

    let place = this.places;
    for (let start = this.first; start < this.end; start += STRIDE) {
      const startX = x + start * dx;
      const startY = y + start * dy;
      const startZ = z + start * dz;
      const baseX = Math.floor(startX);
      const baseY = Math.floor(startY);
      const baseZ = Math.floor(startZ);
      const base = i32x4.splat(
        <i32>baseX + <i32>baseY * source.row + <i32>baseZ * source.slice - anchorBits,
      );
      let px = f32x4.add(f32x4.splat(<f32>(startX - baseX)), lanesX);
      let py = f32x4.add(f32x4.splat(<f32>(startY - baseY)), lanesY);
      let pz = f32x4.add(f32x4.splat(<f32>(startZ - baseZ)), lanesZ);
      const end = min(start + STRIDE, this.end);
      for (let i = start; i < end; i += 4) {
        const ix = f32x4.floor(px);
        const iy = f32x4.floor(py);
        const iz = f32x4.floor(pz);
        const rows = i32x4.mul(f32x4.add(iy, anchor), row);
        const slices = i32x4.mul(f32x4.add(iz, anchor), slice);
        const index = i32x4.add(i32x4.add(f32x4.add(ix, anchor), base), i32x4.add(rows, slices));
        v128.store(place, index);
        v128.store(place, f32x4.sub(px, ix), 16);
        v128.store(place, f32x4.sub(py, iy), 32);
        v128.store(place, f32x4.sub(pz, iz), 48);
        place += 64;
        px = f32x4.add(px, stepX);
        py = f32x4.add(py, stepY);
        pz = f32x4.add(pz, stepZ);
      }
    }
    // Only at the ends of the line can points lie beyond the outermost centres.
    let start = this.first;
    let last = this.end - 1;
    while (
      start <= last &&
      this.placeNear(source, start - this.first, x + start * dx, y + start * dy, z + start * dz)
    ) {
      start++;
    }
    while (
      start < last &&
      this.placeNear(source, last - this.first, x + last * dx, y + last * dy, z + last * dz)
    ) {
      last--;
    }
    this.fillUp();
  }

  /** Narrows `first` and `end` to the points that lie inside the volume on one axis. */
  private clip(start: f64, step: f64, size: i32): void {
    const low = -REACH - start;
    const high = size - 1 + REACH - start;
    let first: f64 = this.first;
    let end: f64 = this.end;
    if (step === 0) {
      if (!(low <= 0 && high >= 0)) end = first;
    } else {
      first = max(first, Math.ceil(min(low / step, high / step)));
      end = min(end, Math.floor(max(low / step, high / step)) + 1);
    }
    // This also catches NaN.
    if (!(first < end)) end = first = 0;
    this.first = <i32>first;
    this.end = <i32>end;
  }

  /**
   * Sets the line to any points. Their voxel coordinates are three lines of doubles, `bytes` apart.
   */
  atPoints(source: SourceVolume, count: i32, points: usize, bytes: usize): void {
    this.count = count;
    this.first = 0;
    this.end = count;
    this.holeCount = 0;
    const row = i32x4.splat(source.row);
    const slice = i32x4.splat(source.slice);
    const lastX = source.nx - 1;
    const lastY = source.ny - 1;
    const lastZ = source.nz - 1;
    let place = this.places;
    for (let i = 0; i < count; i += 4) {
      const areBetween =
        i + 4 <= count &&
        areBetweenCentres(points, lastX) &&
        areBetweenCentres(points + bytes, lastY) &&
        areBetweenCentres(points + 2 * bytes, lastZ);
      if (areBetween) {
        const x = splitFour(points, place + 16);
        const y = splitFour(points + bytes, place + 32);
        const z = splitFour(points + 2 * bytes, place + 48);
        const index = i32x4.add(x, i32x4.add(i32x4.mul(y, row), i32x4.mul(z, slice)));
        v128.store(place, index);
      } else {
        for (let n = i; n < min(i + 4, count); n++) {
          const at = points + 8 * (n - i);
          const x = load<f64>(at);
          const y = load<f64>(at + bytes);
          const z = load<f64>(at + 2 * bytes);
          this.placeNear(source, n, x, y, z);
          const isReached = isWithin(x, lastX) && isWithin(y, lastY) && isWithin(z, lastZ);
          if (!isReached) store<i32>(this.holes + 4 * this.holeCount++, n);
        }
      }
      place += 64;
      points += 32;
    }
    this.fillUp();
  }

  /** Sets the place of point `i`: (x, y, z) beyond voxel (bx, by, bz). */
  place(source: SourceVolume, i: i32, bx: i32, by: i32, bz: i32, x: f64, y: f64, z: f64): void {
    const place = this.placeOf(i);
    store<i32>(place, bx + by * source.row + bz * source.slice);
    store<f32>(place, <f32>x, 16);
    store<f32>(place, <f32>y, 32);
    store<f32>(place, <f32>z, 48);
  }

  /**
   * Sets the place of point `i` to the one nearest to (x, y, z) between the outermost centres.
   * Tells whether the point had to be moved.
   */
  private placeNear(source: SourceVolume, i: i32, x: f64, y: f64, z: f64): bool {
    const nearX = nearestIn(x, source.nx);
    const nearY = nearestIn(y, source.ny);
    const nearZ = nearestIn(z, source.nz);
    const bx = Math.floor(nearX);
    const by = Math.floor(nearY);
    const bz = Math.floor(nearZ);
    this.place(source, i, <i32>bx, <i32>by, <i32>bz, nearX - bx, nearY - by, nearZ - bz);
    return nearX !== x || nearY !== y || nearZ !== z;
  }

  placeOf(i: i32): usize {
    return this.places + 16 * (i & ~3) + 4 * (i & 3);
  }

  /** Points are read four at a time: gives the unused places among the last four a valid index. */
  fillUp(): void {
    for (let i = this.end - this.first; (i & 3) !== 0; i++) store<i32>(this.placeOf(i), 0);
  }

  /** Stores a value at the points outside. */
  fillOutside<T>(to: usize, value: f64): void {
    for (let i = 0; i < this.first; i++) store<T>(to + i * sizeof<T>(), <T>value);
    for (let i = this.end; i < this.count; i++) store<T>(to + i * sizeof<T>(), <T>value);
    for (let n = 0; n < this.holeCount; n++) {
      const hole = load<u32>(this.holes + 4 * n);
      store<T>(to + hole * sizeof<T>(), <T>value);
    }
  }
}

/** The coordinate clamped to the centres of the first and the last voxel; 0 for NaN. */
function nearestIn(coordinate: f64, size: i32): f64 {
  return coordinate > 0 ? min(coordinate, size - 1) : 0;
}

/** Whether a voxel coordinate lies inside the image, whose last voxel on this axis is `last`. */
function isWithin(coordinate: f64, last: f64): bool {
  return coordinate >= -REACH && coordinate <= last + REACH;
}

/** Whether four voxel coordinates lie between the centres of the first and the last voxel. */
function areBetweenCentres(values: usize, last: f64): bool {
  const low = v128.load(values);
  const high = v128.load(values, 16);
  const first = f64x2.splat(0);
  const end = f64x2.splat(last);
  const above = v128.and(f64x2.ge(low, first), f64x2.ge(high, first));
  const below = v128.and(f64x2.le(low, end), f64x2.le(high, end));
  return i64x2.all_true(v128.and(above, below));
}

/** Rounds four doubles down. Stores how far they lie above that as floats. */
function splitFour(values: usize, fractions: usize): v128 {
  const low = v128.load(values);
  const high = v128.load(values, 16);
  const lowFloor = f64x2.floor(low);
  const highFloor = f64x2.floor(high);
  const lowRest = f32x4.demote_f64x2_zero(f64x2.sub(low, lowFloor));
  const highRest = f32x4.demote_f64x2_zero(f64x2.sub(high, highFloor));
  v128.store(fractions, v128.shuffle<f64>(lowRest, highRest, 0, 2));
  return v128.shuffle<f64>(
    i32x4.trunc_sat_f64x2_s_zero(lowFloor),
    i32x4.trunc_sat_f64x2_s_zero(highFloor),
    0,
    2,
  );
}
