/**
 * Binary filters over boxes. The sum over the box is updated as it moves along each axis, so a
 * larger box hardly takes more time. Voxels outside the image are ignored.
 */
import { UINT8 } from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { maskOf } from "../base/mask";
import { allocate, release } from "../base/memory";
import { Parameters } from "../base/parameters";

const DILATE = 0;
const ERODE = 1;
const MEDIAN = 2;

/** Adds `sign` times the bytes of a mask to as many sums. */
function addMask(sums: usize, mask: usize, count: usize, sign: i32): void {
  const signs = i16x8.splat(<i16>sign);
  let i: usize = 0;
  for (; i + 8 <= count; i += 8) {
    const eight = i16x8.mul(v128.load8x8_u(mask + i), signs);
    const at = sums + 4 * i;
    v128.store(at, i32x4.add(v128.load(at), i32x4.extend_low_i16x8_s(eight)));
    v128.store(at, i32x4.add(v128.load(at, 16), i32x4.extend_high_i16x8_s(eight)), 16);
  }
  for (; i < count; i++) {
    store<i32>(sums + 4 * i, load<i32>(sums + 4 * i) + sign * load<u8>(mask + i));
  }
}

/** Adds `sign` times a row of sums to another. */
function addSums(sums: usize, others: usize, count: usize, sign: i32): void {
  const signs = i32x4.splat(sign);
  let i: usize = 0;
  for (; i + 4 <= count; i += 4) {
    const four = i32x4.mul(v128.load(others + 4 * i), signs);
    v128.store(sums + 4 * i, i32x4.add(v128.load(sums + 4 * i), four));
  }
  for (; i < count; i++) {
    store<i32>(sums + 4 * i, load<i32>(sums + 4 * i) + sign * load<i32>(others + 4 * i));
  }
}

/** How many positions on a line lie within `reach` of a position. */
function inside(position: i32, reach: i32, length: i32): i32 {
  return min(position + reach, length - 1) - max(position - reach, 0) + 1;
}

/** The first position that enters the window when it moves to `position`. */
function entering(position: i32, reach: i32): i32 {
  return position === 0 ? 0 : position + reach;
}

class BoxFilter {
  private readonly slice: usize;
  private readonly row: usize;

  constructor(
    private readonly operation: i32,
    private readonly nx: i32,
    private readonly ny: i32,
    private readonly nz: i32,
    private readonly reach: i32,
    private readonly reachZ: i32,
  ) {
    this.slice = allocate(4 * nx * ny);
    this.row = allocate(4 * nx);
  }

  run(mask: usize, result: usize): void {
    const area = <usize>this.nx * this.ny;
    memory.fill(this.slice, 0, 4 * area);
    for (let k = 0; k < this.nz; k++) {
      const last = min(k + this.reachZ, this.nz - 1);
      for (let n = entering(k, this.reachZ); n <= last; n++) {
        addMask(this.slice, mask + n * area, area, 1);
      }
      const left = k - this.reachZ - 1;
      if (left >= 0) addMask(this.slice, mask + left * area, area, -1);
      this.runSlice(mask + k * area, result + k * area, inside(k, this.reachZ, this.nz));
    }
  }

  private runSlice(mask: usize, result: usize, slices: i32): void {
    const step = 4 * this.nx;
    memory.fill(this.row, 0, step);
    for (let j = 0; j < this.ny; j++) {
      const last = min(j + this.reach, this.ny - 1);
      for (let n = entering(j, this.reach); n <= last; n++) {
        addSums(this.row, this.slice + n * step, this.nx, 1);
      }
      const left = j - this.reach - 1;
      if (left >= 0) addSums(this.row, this.slice + left * step, this.nx, -1);
      const start = j * this.nx;
      this.runRow(mask + start, result + start, slices * inside(j, this.reach, this.ny));
    }
  }

  /** Filters a row. Each of its sums counts `columns` voxels. */
  private runRow(mask: usize, result: usize, columns: i32): void {
    const reach = this.reach;
    const nx = this.nx;
    const row = this.row;
    let sum = 0;
    for (let i = 0; i < min(reach, nx); i++) sum += load<i32>(row + 4 * i);
    for (let i = 0; i < nx; i++) {
      if (i + reach < nx) sum += load<i32>(row + 4 * (i + reach));
      if (i > reach) sum -= load<i32>(row + 4 * (i - reach - 1));
      const count = columns * inside(i, reach, nx);
      let set = sum > 0;
      if (this.operation === ERODE) set = sum === count;
      // With as many voxels inside as outside, which happens only at the image's edge, the voxel
      // keeps its value.
      if (this.operation === MEDIAN) set = 2 * sum + load<u8>(mask + i) > count;
      store<u8>(result + i, set ? 1 : 0);
    }
  }
}

export function morphologyOperationWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const name = options.string("operation", "median");
  const operation = ["dilate", "erode", "median"].indexOf(name);
  if (operation < 0) throw new Error("Unknown operation: " + name);
  const radius = options.integer("radius", 1);
  if (radius < 0) throw new Error("The radius is negative.");
  const longest = max(input.nx, max(input.ny, input.nz));
  const reach = min(radius, longest);
  const reachZ = options.boolean("do3d", true) ? reach : 0;

  const output = createLike(input, UINT8);
  const filter = new BoxFilter(operation, input.nx, input.ny, input.nz, reach, reachZ);
  for (let n = 0; n < input.volumes; n++) {
    const mask = maskOf(input, n);
    filter.run(mask, output.volumeData(n));
    release(mask);
  }
  return output.address;
}
