import { axisOf, isOrientation } from "../core/orientationname.js";
import * as util from "../core/qiv_util.js";
import type { Vec3 } from "../core/types.js";
import { placeInScanner } from "./imageorientation.js";
import type { QivWebImage } from "./qivweb_image.js";
import { apply, combine, invert, isVoxelMatrix, type VoxelMatrix } from "./voxelmatrix.js";

/**
 * Describes how the voxels of an image lie. Viewer states and transformations store it with their
 * coordinates, which depend on it.
 */
export interface VoxelGrid {
  /** The directions of the voxel axes in the patient, such as "LPS". */
  orientation: string;
  /** The number of voxels along each axis, and their size in millimetres. */
  dimensions: Vec3;
  spacing: Vec3;
  /** The matrix from voxel indices to millimetres in the scanner; null if unknown. */
  place: VoxelMatrix | null;
}

export function gridOf(image: QivWebImage): VoxelGrid {
  const [dimensions, spacing] = [image.getDimensions(), image.getSpacing()].map(
    (values) => values.slice(0, 3) as Vec3,
  );
  const place = placeInScanner(image.internal);
  return { orientation: image.getOrientationName(), dimensions, spacing, place };
}

/** Reads and checks a record, which may come from a file. */
export function readGrid(value: unknown): VoxelGrid | null {
  const { orientation, dimensions, spacing, place } = (value ?? {}) as Record<string, unknown>;
  const isVector = (numbers: unknown) =>
    Array.isArray(numbers) && numbers.length === 3 && numbers.every((number) => number > 0);
  const isWhole = isOrientation(orientation) && isVector(dimensions) && isVector(spacing);
  if (!isWhole) return null;
  return {
    orientation,
    dimensions,
    spacing,
    place: isVoxelMatrix(place) ? place : null,
  } as VoxelGrid;
}

/**
 * The matrix between the voxels of two grids that lie at the same place in the scanner. Null unless
 * both places are known.
 */
export function matrixByPlaces(from: VoxelGrid, to: VoxelGrid): VoxelMatrix | null {
  return from.place && to.place && combine(invert(to.place), from.place);
}

/**
 * Rounds a position to thousandths of a millimetre, and between the small voxels of microscopes to
 * less than a hundredth of a voxel.
 */
export function roundPosition(positionInMm: number, voxelSize: number): number {
  const decimals = Math.ceil(2 - Math.log10(Math.min(0.1, voxelSize)));
  return util.scaledround(positionInMm, 10 ** decimals);
}

/**
 * The error, in millimetres, that rounding can leave in a voxel size: a hundredth of a millimetre,
 * and less in the small voxels of animals and microscopes.
 */
function roundingOf(size: number): number {
  return 0.01 * Math.min(1, size);
}

export function isSameGrid(one: VoxelGrid, other: VoxelGrid): boolean {
  return (
    one.orientation === other.orientation &&
    one.dimensions.every((count, axis) => count === other.dimensions[axis]) &&
    one.spacing.every((size, axis) => Math.abs(size - other.spacing[axis]) < roundingOf(size))
  );
}

/**
 * Whether all voxels of one grid stand at the places of voxels of the other, as in a scan and its
 * turned or cropped copies, or in a template of 2 mm and one of 1 mm.
 */
export function shareVoxels(one: VoxelGrid, other: VoxelGrid): boolean {
  const matrices = [matrixByPlaces(one, other), matrixByPlaces(other, one)];
  if (!matrices[0]) return !one.place && !other.place && isSameGrid(one, other);
  return matrices.some((matrix) =>
    matrix?.flat().every((value) => Math.abs(value - Math.round(value)) < 0.001),
  );
}

/** The outer corners of a grid. With a `margin` of 0, the centres of the voxels in the corners. */
export function cornersOf({ dimensions }: VoxelGrid, margin = 0.5): Vec3[] {
  return Array.from({ length: 8 }, (_, corner) => {
    return dimensions.map((count, axis) =>
      (corner >> axis) & 1 ? count - 1 + margin : -margin,
    ) as Vec3;
  });
}

/** Whether two grids overlap when `matrix` maps the voxels of the first to those of the second. */
export function doGridsMeet(from: VoxelGrid, to: VoxelGrid, matrix: VoxelMatrix): boolean {
  const isApart = (one: VoxelGrid, other: VoxelGrid, toOther: VoxelMatrix) => {
    const corners = cornersOf(one).map((corner) => apply(toOther, corner));
    return other.dimensions.some((count, axis) => {
      const places = corners.map((corner) => corner[axis]);
      return Math.max(...places) <= -0.5 || Math.min(...places) >= count - 0.5;
    });
  };
  return !isApart(from, to, matrix) && !isApart(to, from, invert(matrix));
}

/** Finds the axis of `other` that runs along an axis of `grid`, forwards or backwards. */
export function parallelAxis(axis: number, grid: VoxelGrid, other: VoxelGrid): number {
  return [...other.orientation].map(axisOf).indexOf(axisOf(grid.orientation[axis]));
}

/**
 * The matrix that maps voxels between two grids, centre on centre. The axes correspond in their
 * order, or with `byOrientation` by their directions in the patient.
 */
export function matrixByCentres(
  from: VoxelGrid,
  to: VoxelGrid,
  byOrientation: boolean,
): VoxelMatrix {
  return [0, 1, 2].map((axis) => {
    const along = byOrientation ? parallelAxis(axis, to, from) : axis;
    const isBackwards = byOrientation && from.orientation[along] !== to.orientation[axis];
    const row = [0, 0, 0, 0];
    row[along] = ((isBackwards ? -1 : 1) * from.spacing[along]) / to.spacing[axis];
    row[3] = 0.5 * (to.dimensions[axis] - 1) - 0.5 * (from.dimensions[along] - 1) * row[along];
    return row;
  }) as unknown as VoxelMatrix;
}

/**
 * Whether two grids without a common place can be laid on each other, because they cover boxes of
 * the same size. If only one of them has a place, both must also have the same orientation:
 * otherwise left and right would be a guess.
 */
export function fillSameBox(one: VoxelGrid, other: VoxelGrid): boolean {
  const isOnePlaced = (one.place === null) !== (other.place === null);
  if (isOnePlaced && one.orientation !== other.orientation) return false;
  return [0, 1, 2].every((axis) => {
    const along = parallelAxis(axis, other, one);
    const [count, otherCount] = [one.dimensions[along], other.dimensions[axis]];
    const [size, otherSize] = [one.spacing[along], other.spacing[axis]];
    const rounding = Math.max(count * roundingOf(size), otherCount * roundingOf(otherSize));
    return Math.abs(count * size - otherCount * otherSize) <= rounding;
  });
}

/** The centre of a grid, in millimetres from its first voxel. */
function centreOf({ dimensions, spacing }: VoxelGrid): number[] {
  return dimensions.map((count, axis) => 0.5 * (count - 1) * spacing[axis]);
}

/** The vector from a grid's centre to a place, along the axes of another grid. */
export function fromCentre(placeInMm: ArrayLike<number>, from: VoxelGrid, to: VoxelGrid): number[] {
  const centre = centreOf(from);
  return [0, 1, 2].map((axis) => {
    const other = parallelAxis(axis, to, from);
    const isSameWay = from.orientation[other] === to.orientation[axis];
    return (isSameWay ? 1 : -1) * (placeInMm[other] - centre[other]);
  });
}

/**
 * Finds the voxel at the same place in the scanner. Null if a place is unknown, or if it lies
 * outside the other grid.
 */
function carryInScanner(voxel: readonly number[], from: VoxelGrid, to: VoxelGrid): number[] | null {
  const matrix = matrixByPlaces(from, to);
  const placed = matrix && apply(matrix, voxel).map(Math.round);
  return placed?.every((index, axis) => index >= 0 && index < to.dimensions[axis]) ? placed : null;
}

/**
 * Whether `carryVoxel` can only guess, by laying the centres of two different boxes on each other.
 */
export function isGuess(voxel: readonly number[], from: VoxelGrid, to: VoxelGrid): boolean {
  if (carryInScanner(voxel, from, to)) return false;
  return !fillSameBox(from, to) || matrixByPlaces(from, to) !== null;
}

/**
 * Finds the voxel of `to` at the same place in the patient as a voxel of `from`. If the places in
 * the scanner are unknown, or the place lies outside, the centres of both grids are laid on each
 * other.
 */
export function carryVoxel(voxel: readonly number[], from: VoxelGrid, to: VoxelGrid): number[] {
  const centred = () => apply(matrixByCentres(from, to, true), voxel).map(Math.round);
  return carryInScanner(voxel, from, to) ?? centred();
}

/**
 * Converts a selection of slices from one grid to another, so that it shows the same part of the
 * patient in the same order.
 */
export function carrySlices(
  { first, increment }: { first: number; increment: number },
  axis: number,
  from: VoxelGrid,
  to: VoxelGrid,
): { first: number; increment: number } {
  const across = parallelAxis(axis, to, from);
  const voxel = from.dimensions.map((count, other) =>
    other === across ? first : 0.5 * (count - 1),
  );
  const isSameWay = from.orientation[across] === to.orientation[axis];
  const step = Math.round((increment * from.spacing[across]) / to.spacing[axis]);
  return {
    first: carryVoxel(voxel, from, to)[axis],
    increment: (isSameWay ? 1 : -1) * (step || Math.sign(increment)),
  };
}
