import { axisOf, isOrientation } from "../core/orientationname.js";
import type { Vec3 } from "../core/types.js";
import { placeInScanner } from "./imageorientation.js";
import type { QivWebImage } from "./qivweb_image.js";
import { apply, combine, invert, isVoxelMatrix, type VoxelMatrix } from "./voxelmatrix.js";

/**
 * How the voxels of an image lie. Viewer states and transformations note it, since their places count
 * in it.
 */
export interface KeptGrid {
  /** Where the voxel axes lead in the patient, such as "LPS". */
  orientation: string;
  /** Along each axis the number of voxels, and their size in millimetres. */
  dimensions: Vec3;
  spacing: Vec3;
  /** Voxel indices to millimetres in the scanner; null where neither header nor state tells. */
  place: VoxelMatrix | null;
}

export function gridOf(image: QivWebImage): KeptGrid {
  const [dimensions, spacing] = [image.getDimensions(), image.getSpacing()].map(
    (values) => values.slice(0, 3) as Vec3,
  );
  const place = placeInScanner(image.internal);
  return { orientation: image.getOrientationName(), dimensions, spacing, place };
}

/** Reads a record, perhaps of a file. */
export function readGrid(value: unknown): KeptGrid | null {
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
  } as KeptGrid;
}

/** Leads from voxels to those at the same place in the scanner; null where not both grids tell it. */
export function leadByPlaces(from: KeptGrid, to: KeptGrid): VoxelMatrix | null {
  return from.place && to.place && combine(invert(to.place), from.place);
}

export function isSameGrid(one: KeptGrid, other: KeptGrid): boolean {
  return (
    one.orientation === other.orientation &&
    one.dimensions.every((count, axis) => count === other.dimensions[axis]) &&
    one.spacing.every((size, axis) => Math.abs(size - other.spacing[axis]) < 0.01)
  );
}

/** The corners of a grid's outermost voxels, or with a `margin` of 0 their centres. */
export function cornersOf({ dimensions }: KeptGrid, margin = 0.5): Vec3[] {
  return Array.from({ length: 8 }, (_, corner) => {
    return dimensions.map((count, axis) =>
      (corner >> axis) & 1 ? count - 1 + margin : -margin,
    ) as Vec3;
  });
}

/** Whether any part of two grids lies at the same place, when `matrix` leads from the one to the other. */
export function doGridsMeet(from: KeptGrid, to: KeptGrid, matrix: VoxelMatrix): boolean {
  const isApart = (one: KeptGrid, other: KeptGrid, way: VoxelMatrix) => {
    const corners = cornersOf(one).map((corner) => apply(way, corner));
    return other.dimensions.some((count, axis) => {
      const places = corners.map((corner) => corner[axis]);
      return Math.max(...places) <= -0.5 || Math.min(...places) >= count - 0.5;
    });
  };
  return !isApart(from, to, matrix) && !isApart(to, from, invert(matrix));
}

/** The axis of one grid that runs along an axis of another, in whichever direction. */
export function axisAlong(axis: number, of: KeptGrid, inGrid: KeptGrid): number {
  return [...inGrid.orientation].map(axisOf).indexOf(axisOf(of.orientation[axis]));
}

/**
 * Leads from the voxels of one grid to those of another with their centres together. The voxel axes lie
 * upon each other in their order, or with `byOrientation` as they run in the patient.
 */
export function bringCentresTogether(
  from: KeptGrid,
  to: KeptGrid,
  byOrientation: boolean,
): VoxelMatrix {
  return [0, 1, 2].map((axis) => {
    const along = byOrientation ? axisAlong(axis, to, from) : axis;
    const isBackwards = byOrientation && from.orientation[along] !== to.orientation[axis];
    const row = [0, 0, 0, 0];
    row[along] = ((isBackwards ? -1 : 1) * from.spacing[along]) / to.spacing[axis];
    row[3] = 0.5 * (to.dimensions[axis] - 1) - 0.5 * (from.dimensions[along] - 1) * row[along];
    return row;
  }) as unknown as VoxelMatrix;
}

/**
 * Whether two grids that no header places can lie upon each other, because they fill boxes of one size.
 * Where only one of them has no place, nothing says which of its sides is left unless both run the same
 * way.
 */
export function fillSameBox(one: KeptGrid, other: KeptGrid): boolean {
  const isOnePlaced = (one.place === null) !== (other.place === null);
  if (isOnePlaced && one.orientation !== other.orientation) return false;
  return [0, 1, 2].every((axis) => {
    const along = axisAlong(axis, other, one);
    const [count, otherCount] = [one.dimensions[along], other.dimensions[axis]];
    const difference = count * one.spacing[along] - otherCount * other.spacing[axis];
    // To a hundredth of a millimetre for each voxel.
    return Math.abs(difference) <= 0.01 * Math.max(count, otherCount);
  });
}

/** Millimetres from the first voxel. */
function centreOf({ dimensions, spacing }: KeptGrid): number[] {
  return dimensions.map((count, axis) => 0.5 * (count - 1) * spacing[axis]);
}

/** How far a place lies from the centre of its grid, along the axes of another grid of the patient. */
export function fromCentre(placeInMm: ArrayLike<number>, from: KeptGrid, to: KeptGrid): number[] {
  const centre = centreOf(from);
  return [0, 1, 2].map((axis) => {
    const other = axisAlong(axis, to, from);
    const isSameWay = from.orientation[other] === to.orientation[axis];
    return (isSameWay ? 1 : -1) * (placeInMm[other] - centre[other]);
  });
}

/** The voxel that lies at the same place in the scanner; null where places don't tell, or lead outside. */
function carryInScanner(voxel: readonly number[], from: KeptGrid, to: KeptGrid): number[] | null {
  const matrix = leadByPlaces(from, to);
  const placed = matrix && apply(matrix, voxel).map(Math.round);
  return placed?.every((index, axis) => index >= 0 && index < to.dimensions[axis]) ? placed : null;
}

/** Whether `carryVoxel` has nothing to go by but the centres of two boxes that differ. */
export function isGuess(voxel: readonly number[], from: KeptGrid, to: KeptGrid): boolean {
  if (carryInScanner(voxel, from, to)) return false;
  return !fillSameBox(from, to) || leadByPlaces(from, to) !== null;
}

/**
 * The voxel of one grid that lies in the patient where a voxel of another does. Where their places
 * don't tell, or lead outside, the centres of both lie together.
 */
export function carryVoxel(voxel: readonly number[], from: KeptGrid, to: KeptGrid): number[] {
  const centred = () => apply(bringCentresTogether(from, to, true), voxel).map(Math.round);
  return carryInScanner(voxel, from, to) ?? centred();
}

/** Slices across an axis of one grid that show the patient where those of another did, in their order. */
export function carrySlices(
  { first, increment }: { first: number; increment: number },
  axis: number,
  from: KeptGrid,
  to: KeptGrid,
): { first: number; increment: number } {
  const across = axisAlong(axis, to, from);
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
