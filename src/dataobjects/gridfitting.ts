import type { Vec3 } from "../core/types.js";
import type { ControlPoints } from "./gridmapping.js";
import type { QivWebImage } from "./qivweb_image.js";

/** The first and the last voxel index along x, y and z. */
export type VoxelBounds = [number, number, number, number, number, number];

function clamp(value: number, low: number, high: number): number {
  return Math.min(Math.max(value, low), high);
}

/** Calls `visit` for every control point, in the order of the field. */
function forEachControlPoint(dimensions: Vec3, visit: (index: Vec3, number: number) => void): void {
  const index: Vec3 = [0, 0, 0];
  let number = 0;
  for (index[2] = 0; index[2] < dimensions[2]; index[2]++)
    for (index[1] = 0; index[1] < dimensions[1]; index[1]++)
      for (index[0] = 0; index[0] < dimensions[0]; index[0]++) visit(index, number++);
}

export function checkDisplacementField(image: QivWebImage): void {
  if (image.getDimensions()[3] !== 3) {
    throw new Error("Need a displacement field here, 3 components!");
  }
}

/** Gives every control point the displacement of the voxel nearest to it. */
export function takeNearestDisplacements(
  grid: ControlPoints,
  image: QivWebImage,
  inverse: boolean,
): void {
  checkDisplacementField(image);
  const { origin, spacing, dimensions, dispfield } = grid;
  const voxels = image.voxels;
  const voxelSpacing = image.getSpacing();
  const size = image.getDimensions();
  const volume = size[0] * size[1] * size[2];
  const count = dispfield.length / 3;
  const sign = inverse ? -1 : 1;
  forEachControlPoint(dimensions, (index, n) => {
    const [x, y, z] = index.map((i, axis) => {
      const position = i * spacing[axis] + origin[axis];
      return clamp(Math.round(position / voxelSpacing[axis]), 0, size[axis] - 1);
    });
    const voxel = x + size[0] * (y + size[1] * z);
    for (let c = 0; c < 3; c++) dispfield[c * count + n] = sign * voxels[voxel + c * volume];
  });
}

/**
 * Lays out a lattice over the extent of another one, with control points about `cps` millimetres
 * apart.
 */
export function layOutLattice(
  other: Pick<ControlPoints, "dimensions" | "spacing">,
  cps: number,
): { dimensions: Vec3; spacing: Vec3; origin: Vec3 } {
  const span = other.dimensions.map((count, axis) => (count - 1) * other.spacing[axis]);
  const dimensions = span.map((length) => Math.max(Math.round(length / cps) + 1, 4)) as Vec3;
  // Slightly longer than the extent, so that no border falls exactly on a control point.
  const spacing = span.map((length, axis) => length / (dimensions[axis] - 1.05)) as Vec3;
  const origin = span.map((length, axis) => {
    const excess = (dimensions[axis] - 1) * spacing[axis] - length;
    return Math.round(-50 * excess) / 100;
  }) as Vec3;
  return { dimensions, spacing, origin };
}

export interface GradientOptions {
  /** How far displacements are changed to measure the slope, in millimetres. */
  stepsize: number;
  imgbounds: Readonly<VoxelBounds>;
  /** The size of a voxel in millimetres. */
  imgspa: ArrayLike<number>;
  /**
   * Half the width of the region that a control point affects, in distances between control points.
   */
  windowsize: number;
}

/**
 * Writes the direction in which the cost grows fastest into `grad`, as a vector of length 1.
 * Returns the slope in this direction. Afterwards the grid has the displacements `params`.
 */
export function computeCostGradient(
  grid: ControlPoints,
  params: ArrayLike<number>,
  grad: number[] | Float32Array | Float64Array,
  options: GradientOptions,
  cost: (bounds: VoxelBounds) => number,
): number {
  const { origin, spacing, dimensions, dispfield } = grid;
  const { stepsize, imgbounds, imgspa, windowsize } = options;
  if (params.length !== dispfield.length) {
    throw new Error("Bad dimensions for computing grdient optimization in grid transform");
  }
  const count = dispfield.length / 3;
  const bounds: VoxelBounds = [0, 0, 0, 0, 0, 0];
  let squares = 0.000001;
  forEachControlPoint(dimensions, (index, n) => {
    for (let axis = 0; axis < 3; axis++) {
      const position = index[axis] * spacing[axis] + origin[axis];
      const radius = windowsize * spacing[axis];
      const [low, high] = [imgbounds[2 * axis], imgbounds[2 * axis + 1]];
      bounds[2 * axis] = clamp(Math.round((position - radius) / imgspa[axis]), low, high);
      bounds[2 * axis + 1] = clamp(Math.round((position + radius) / imgspa[axis]), low, high);
    }
    for (let e = n; e < dispfield.length; e += count) {
      dispfield[e] = params[e] + stepsize;
      const above = cost(bounds);
      dispfield[e] = params[e] - stepsize;
      const below = cost(bounds);
      dispfield[e] = params[e];
      grad[e] = (above - below) / (2 * stepsize);
      squares += grad[e] * grad[e];
    }
  });
  const norm = Math.sqrt(squares);
  for (let e = 0; e < params.length; e++) grad[e] /= norm;
  return norm;
}
