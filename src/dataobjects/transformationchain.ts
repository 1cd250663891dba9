/** Applies transformations to images that may have changed since they were registered. */
import { Matrix } from "ml-matrix";
import type { JoinedGrids, QivWebBaseTransformation } from "./qivweb_basetransformation.js";
import type { QivWebImage } from "./qivweb_image.js";
import { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import { QivWebTransformationCollection } from "./qivweb_transformationcollection.js";
import {
  cornersOf,
  doGridsMeet,
  fillSameBox,
  gridOf,
  matrixByCentres,
  matrixByPlaces,
  shareVoxels,
  type VoxelGrid,
} from "./voxelgrid.js";
import { identity, type VoxelMatrix } from "./voxelmatrix.js";

/**
 * Makes a transformation between the millimetres of two grids from `matrix`, which maps their
 * voxels.
 */
export function transformationBetween(
  from: VoxelGrid,
  to: VoxelGrid,
  matrix: VoxelMatrix,
): QivWebLinearTransformation {
  const rows = matrix.map((row, r) =>
    row.map((value, c) => (value * to.spacing[r]) / (c < 3 ? from.spacing[c] : 1)),
  );
  const transformation = new QivWebLinearTransformation();
  transformation.setMatrix([...rows, [0, 0, 0, 1]]);
  transformation.joinedGrids = { reference: from, target: to };
  return transformation;
}

function describe({ dimensions, orientation }: VoxelGrid): string {
  return `${dimensions.join(" × ")} ${orientation}`;
}

/**
 * The matrix between the voxels of two images that lie at the same place in the head. Fails if that
 * place can't be told. Messages call the other image by `name`, such as "mask".
 */
export function matrixByHeaders(from: VoxelGrid, to: VoxelGrid, name = "other image"): VoxelMatrix {
  const both = `(image ${describe(from)}, ${name} ${describe(to)})`;
  const placed = matrixByPlaces(from, to);
  if (!placed && !fillSameBox(from, to))
    throw new Error(
      `Images have different sizes or directions ${both}, and not both headers tell where they lie in ` +
        "the head. Please register them first.",
    );
  const matrix = placed ?? matrixByCentres(from, to, true);
  if (!doGridsMeet(from, to, matrix))
    throw new Error(
      `By their headers the images show different places of the head ${both}. Please register them first.`,
    );
  return matrix;
}

/**
 * The transformation to the same place in the head on another grid. Null if the coordinates in
 * millimetres stay the same.
 */
function changeGrid(from: VoxelGrid, to: VoxelGrid): QivWebLinearTransformation | null {
  const transformation = transformationBetween(from, to, matrixByHeaders(from, to));
  const isElsewhere = cornersOf(from).some((corner) => {
    const [place, moved] = [corner.map((index, axis) => index * from.spacing[axis]), [0, 0, 0]];
    transformation.transformPoint(place, moved);
    // Headers hold 32-bit floats.
    return moved.some((mm, axis) => Math.abs(mm - place[axis]) > 0.001 * to.spacing[axis]);
  });
  return isElsewhere ? transformation : null;
}

/**
 * Whether a transformation is only a placeholder: an identity that was not found between two
 * images.
 */
export function isPlaceholder(transformation: QivWebBaseTransformation): boolean {
  if (transformation.joinedGrids || !(transformation instanceof QivWebLinearTransformation))
    return false;
  return identity.every((row, r) =>
    row.every((value, c) => Math.abs(value - transformation.matrix[r][c]) < 1e-6),
  );
}

/**
 * Splits collections into their members, unless a collection itself knows between which images it
 * was found.
 */
function membersOf(transformation: QivWebBaseTransformation | null): QivWebBaseTransformation[] {
  if (!transformation) return [];
  const isOpen =
    transformation instanceof QivWebTransformationCollection && !transformation.joinedGrids;
  return isOpen ? transformation.transformationList.flatMap(membersOf) : [transformation];
}

/**
 * Fails if a transformation ends at the image where it would have to begin, as after the viewers
 * were swapped, or when an atlas is carried back to a scan. If the scan lies on the voxels of its
 * template, nobody can tell.
 */
function refuseOppositeDirection(
  { reference, target }: JoinedGrids,
  from: VoxelGrid,
  to: VoxelGrid,
): void {
  if (shareVoxels(reference, target)) return;
  if (!shareVoxels(from, target) || shareVoxels(to, target)) return;
  throw new Error(
    "This transformation leads the other way: it ends at the image where it would have to begin. " +
      "Please invert it first, or swap the images.",
  );
}

/**
 * Fails if two transformations would lead on from the grid `from` without a gap, had they been given
 * in the other order.
 */
function refuseOppositeOrder(first: JoinedGrids, second: JoinedGrids, from: VoxelGrid): void {
  if (shareVoxels(from, first.reference) || !shareVoxels(from, second.reference)) return;
  if (!shareVoxels(second.target, first.reference)) return;
  throw new Error(
    "The transformations are in the wrong order: the second one ends where the first one begins. " +
      "Please exchange them.",
  );
}

/**
 * Joins transformations into one that leads from the millimetres of a reference to those of a
 * target. The first transformation acts first. Without a target, the result ends where the last
 * one leads.
 *
 * Each transformation knows between which images it was found. If these have been rotated, cropped
 * or stored anew since then, their headers are used to correct for it. If nothing was registered,
 * only the headers are used. A transformation that doesn't know its images is applied to the
 * millimetres as they are.
 */
export function chainTransformations(
  transformations: readonly (QivWebBaseTransformation | null)[],
  reference: QivWebImage,
  target: QivWebImage | null,
): QivWebBaseTransformation {
  const start = gridOf(reference);
  const steps: QivWebBaseTransformation[] = [];
  /** The grid to which the current millimetres belong; null if unknown. */
  let present: VoxelGrid | null = start;
  const changeTo = (grid: VoxelGrid) => {
    const step = present && changeGrid(present, grid);
    if (step) steps.push(step);
    present = grid;
  };
  const end = target && gridOf(target);
  const members = transformations.flatMap(membersOf).filter((member) => !isPlaceholder(member));
  for (const [i, transformation] of members.entries()) {
    const { joinedGrids } = transformation;
    const following = members.at(i + 1)?.joinedGrids;
    const next = i + 1 < members.length ? following?.reference : end;
    if (joinedGrids && present && following) refuseOppositeOrder(joinedGrids, following, present);
    if (joinedGrids && present && next) refuseOppositeDirection(joinedGrids, present, next);
    if (joinedGrids) changeTo(joinedGrids.reference);
    steps.push(transformation);
    present = joinedGrids?.target ?? null;
  }
  if (end) changeTo(end);
  if (steps.length === 0) return transformationBetween(start, start, identity);
  if (steps.length === 1) return steps[0];
  const chain = new QivWebTransformationCollection();
  chain.transformationList = steps;
  chain.joinedGrids = present && { reference: start, target: present };
  return chain;
}

/**
 * Multiplies linear transformations; the first one acts first. If an image between two of them has
 * been rotated, cropped or stored anew since the first was found, its headers are used to correct for
 * it.
 */
export function combineLinear(
  steps: readonly QivWebLinearTransformation[],
): QivWebLinearTransformation {
  let matrix = Matrix.eye(4);
  let present: VoxelGrid | null = null;
  for (const step of steps) {
    const { reference, target } = step.joinedGrids ?? { reference: null, target: null };
    const change = present && reference && changeGrid(present, reference);
    if (change) matrix = new Matrix(change.getMatrix()).mmul(matrix);
    matrix = new Matrix(step.getMatrix()).mmul(matrix);
    present = target;
  }
  const result = new QivWebLinearTransformation();
  result.setMatrix(matrix.to2DArray());
  const reference = steps[0].joinedGrids?.reference;
  result.joinedGrids = reference && present ? { reference, target: present } : null;
  return result;
}
