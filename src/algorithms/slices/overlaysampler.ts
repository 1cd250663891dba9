import type { ColorMapping } from "../../core/qiv_util.js";
import type { Plane, Vec3, VoxelArray } from "../../core/types.js";
import { edgeRounding, type VoxelMapping } from "../../dataobjects/voxelmapping.js";
import { packColors } from "./slicecoloring.js";

/** The most pixels along a voxel of the image. More would only take time. */
const finest = 5;
/** The most pixels along a side of a picture that is finer than the image. */
const largestPicture = 640;

/** The positions of a picture's pixels in the overlay, in its voxels. */
interface PixelGrid {
  width: number;
  height: number;
  first: Vec3;
  column: Vec3;
  row: Vec3;
}

/** One frame of an overlay. */
interface Frame {
  voxels: VoxelArray;
  offset: number;
  size: Vec3;
}

/** Reads the value of the voxel in which each pixel lies; NaN outside the frame. */
function pickNearest(frame: Frame, grid: PixelGrid, values: Float64Array): void {
  const { voxels, offset } = frame;
  const [x, y, z] = frame.size;
  const [ci, cj, ck] = grid.column;
  const half = 0.5 + edgeRounding;
  for (let line = 0, pixel = 0; line < grid.height; line++) {
    const [i, j, k] = grid.first.map((start, axis) => start + line * grid.row[axis] + half);
    for (let n = 0; n < grid.width; n++) {
      const a = Math.floor(i + n * ci);
      const b = Math.floor(j + n * cj);
      const c = Math.floor(k + n * ck);
      const isInside = a >= 0 && b >= 0 && c >= 0 && a < x && b < y && c < z;
      values[pixel++] = isInside ? voxels[offset + a + x * (b + y * c)] : NaN;
    }
  }
}

/**
 * Interpolates the value of each pixel between the eight voxels around it. Pixels are transparent
 * where `mask` is 0 in all eight.
 */
function blend(frame: Frame, grid: PixelGrid, values: Float64Array, mask?: VoxelArray): void {
  const { voxels, offset } = frame;
  const [x, y, z] = frame.size;
  const [ci, cj, ck] = grid.column;
  const [lasti, lastj, lastk] = [x - 1, y - 1, z - 1];
  const xy = x * y;
  for (let line = 0, pixel = 0; line < grid.height; line++) {
    const [i0, j0, k0] = grid.first.map((start, axis) => start + line * grid.row[axis]);
    for (let n = 0; n < grid.width; n++, pixel++) {
      let i = i0 + n * ci;
      let j = j0 + n * cj;
      let k = k0 + n * ck;
      if (!(i >= -0.5 && j >= -0.5 && k >= -0.5 && i < x - 0.5 && j < y - 0.5 && k < z - 0.5)) {
        values[pixel] = NaN;
        continue;
      }
      // Beyond the centres of the outermost voxels, these are repeated.
      i = i < 0 ? 0 : i > lasti ? lasti : i;
      j = j < 0 ? 0 : j > lastj ? lastj : j;
      k = k < 0 ? 0 : k > lastk ? lastk : k;
      const a = Math.floor(i);
      const b = Math.floor(j);
      const c = Math.floor(k);
      const u = i - a;
      const v = j - b;
      const w = k - c;
      const at = offset + a + x * b + xy * c;
      const di = u > 0 ? 1 : 0;
      const dj = v > 0 ? x : 0;
      const dk = w > 0 ? xy : 0;
      const near =
        (1 - v) * ((1 - u) * voxels[at] + u * voxels[at + di]) +
        v * ((1 - u) * voxels[at + dj] + u * voxels[at + dj + di]);
      const far =
        (1 - v) * ((1 - u) * voxels[at + dk] + u * voxels[at + dk + di]) +
        v * ((1 - u) * voxels[at + dk + dj] + u * voxels[at + dk + dj + di]);
      let value = (1 - w) * near + w * far;
      if (value !== value) {
        // Maps often have NaN outside the brain. There the nearest voxel is used, so that the
        // brain's edge stays in place.
        value = voxels[at + (u > 0.5 ? di : 0) + (v > 0.5 ? dj : 0) + (w > 0.5 ? dk : 0)];
      }
      if (mask) {
        const here = mask[at] || mask[at + di] || mask[at + dj] || mask[at + dj + di];
        const above = mask[at + dk] || mask[at + dk + di];
        if (!(here || above || mask[at + dk + dj] || mask[at + dk + dj + di])) value = NaN;
      }
      values[pixel] = value;
    }
  }
}

/**
 * How many pixels lie along a voxel of the image. The number is odd, so that one pixel lies in the
 * middle.
 */
function pixelsPerVoxel(stepInOverlay: Vec3, count: number, detail: number): number {
  const wanted = Math.ceil(Math.max(Math.hypot(...stepInOverlay) - 0.05, detail / count));
  const pixels = Math.min(wanted + (wanted % 2 === 0 ? 1 : 0), finest);
  const allowed = Math.floor(largestPicture / count);
  return pixels <= allowed ? pixels : Math.max(allowed - (allowed % 2 === 0 ? 1 : 0), 1);
}

/**
 * Memory for values, which all samplers share. They paint one after another, and a mosaic has many.
 */
let sharedValues = new Float64Array(0);

function takeValues(count: number): Float64Array {
  if (sharedValues.length < count) sharedValues = new Float64Array(count);
  return sharedValues.subarray(0, count);
}

/**
 * Colours an overlay at the places of an image's slices. The picture covers the whole slice. It has
 * more than one pixel for each voxel if the overlay is finer than the image, or if more detail is
 * wanted.
 */
export class OverlaySampler {
  readonly dimensions: [width: number, height: number];
  /** Whether to interpolate between voxels. Labels must not be interpolated. */
  isBlended = false;
  private readonly pixels: [across: number, down: number];

  /**
   * `axes` are the image's axes along the picture's columns and rows, and across it. `detail` is
   * how many pixels a side should have at least, as coarse pictures have ragged edges.
   */
  constructor(
    private readonly mapping: VoxelMapping,
    private readonly axes: readonly [columns: Plane, rows: Plane, across: Plane],
    detail: number,
  ) {
    const counts = mapping.from.getDimensions();
    const [columns, rows] = axes;
    this.pixels = [columns, rows].map((axis) =>
      pixelsPerVoxel(this.stepAlong(axis), counts[axis], detail),
    ) as [number, number];
    this.dimensions = [counts[columns] * this.pixels[0], counts[rows] * this.pixels[1]];
  }

  /**
   * The vector in the overlay, in its voxels, that corresponds to one voxel of the image along an
   * axis.
   */
  private stepAlong(axis: number): Vec3 {
    return this.mapping.matrix.map((row) => row[axis]) as Vec3;
  }

  private placePixels(slice: number): PixelGrid {
    const { mapping, axes } = this;
    const [width, height] = this.dimensions;
    const [across, down] = this.pixels;
    const corner: Vec3 = [0, 0, 0];
    corner[axes[0]] = 0.5 / across - 0.5;
    corner[axes[1]] = 0.5 / down - 0.5;
    corner[axes[2]] = slice;
    return {
      width,
      height,
      first: mapping.map(corner),
      column: this.stepAlong(axes[0]).map((step) => step / across) as Vec3,
      row: this.stepAlong(axes[1]).map((step) => step / down) as Vec3,
    };
  }

  /**
   * Writes the colours of a slice into `pixels`. The bytes of each number are red, green, blue and
   * alpha.
   */
  paint(slice: number, frame: number, colors: ColorMapping, pixels: Uint32Array): void {
    const values = takeValues(pixels.length);
    const { voxels } = this.mapping.to;
    const size = this.mapping.to.getDimensions().slice(0, 3) as Vec3;
    const grid = this.placePixels(slice);
    const offset = frame * size[0] * size[1] * size[2];
    if (this.isBlended) {
      // If a cluster is visible, its interpolated edge is visible, too.
      blend({ voxels, offset, size }, grid, values, colors.voxels);
    } else {
      pickNearest({ voxels: colors.voxels ?? voxels, offset, size }, grid, values);
    }
    const palette = packColors(colors.palette);
    for (let i = 0; i < values.length; i++) pixels[i] = palette[colors.entryOf(values[i])];
  }
}
