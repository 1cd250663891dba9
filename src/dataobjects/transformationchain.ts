/** Applies transformations to images that may have changed since they were registered. */
import {
  bringCentresTogether,
  cornersOf,
  doGridsMeet,
  fillSameBox,
  gridOf,
  leadByPlaces,
  type KeptGrid,
} from "./keptgrid.js";
import type { QivWebBaseTransformation } from "./qivweb_basetransformation.js";
import type { QivWebImage } from "./qivweb_image.js";
import { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import { QivWebTransformationCollection } from "./qivweb_transformationcollection.js";
import { identity, type VoxelMatrix } from "./voxelmatrix.js";

/**
 * Makes a transformation between the millimetres of two grids from `matrix`, which maps their
 * voxels.
 */
export function createWay(
  from: KeptGrid,
  to: KeptGrid,
  matrix: VoxelMatrix,
): QivWebLinearTransformation {
  const rows = matrix.map((row, r) =>
    row.map((value, c) => (value * to.spacing[r]) / (c < 3 ? from.spacing[c] : 1)),
  );
  const way = new QivWebLinearTransformation();
  way.setMatrix([...rows, [0, 0, 0, 1]]);
  way.joinedGrids = { reference: from, target: to };
  return way;
}

function describe({ dimensions, orientation }: KeptGrid): string {
  return `${dimensions.join(" × ")} ${orientation}`;
}

/**
 * The matrix between the voxels of two images that lie at the same place in the head. Fails if that
 * place can't be told. Messages call the other image by `name`, such as "mask".
 */
export function joinByHeaders(from: KeptGrid, to: KeptGrid, name = "other image"): VoxelMatrix {
  const both = `(image ${describe(from)}, ${name} ${describe(to)})`;
  const placed = leadByPlaces(from, to);
  if (!placed && !fillSameBox(from, to))
    throw new Error(
      `Images have different sizes or directions ${both}, and not both headers tell where they lie in ` +
        "the head. Please register them first.",
    );
  const matrix = placed ?? bringCentresTogether(from, to, true);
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
function crossOver(from: KeptGrid, to: KeptGrid): QivWebLinearTransformation | null {
  const way = createWay(from, to, joinByHeaders(from, to));
  const isElsewhere = cornersOf(from).some((corner) => {
    const [place, moved] = [corner.map((index, axis) => index * from.spacing[axis]), [0, 0, 0]];
    way.transformPoint(place, moved);
    // Headers hold 32-bit floats.
    return moved.some((mm, axis) => Math.abs(mm - place[axis]) > 0.001 * to.spacing[axis]);
  });
  return isElsewhere ? way : null;
}

/**
 * Whether a transformation is only a placeholder: an identity that was not found between two
 * images.
 */
export function isPlaceholder(way: QivWebBaseTransformation): boolean {
  if (way.joinedGrids || !(way instanceof QivWebLinearTransformation)) return false;
  return identity.every((row, r) =>
    row.every((value, c) => Math.abs(value - way.matrix[r][c]) < 1e-6),
  );
}

/**
 * Splits collections into their members, unless a collection itself knows between which images it
 * was found.
 */
function membersOf(way: QivWebBaseTransformation | null): QivWebBaseTransformation[] {
  if (!way) return [];
  const isOpen = way instanceof QivWebTransformationCollection && !way.joinedGrids;
  return isOpen ? way.transformationList.flatMap(membersOf) : [way];
}

/**
 * The transformation from the millimetres of a reference to those of a target through `ways`, of
 * which the first acts first.
 *
 * Each of them knows between which images it was found. If these were rotated, cropped or stored
 * anew since then, the headers are used to correct for it. Where nothing was registered, the
 * headers alone are used. A transformation that doesn't know its images is applied to the
 * millimetres as they are. Without a target, the result ends where the last transformation leads.
 */
export function leadThrough(
  ways: readonly (QivWebBaseTransformation | null)[],
  reference: QivWebImage,
  target: QivWebImage | null,
): QivWebBaseTransformation {
  const start = gridOf(reference);
  const steps: QivWebBaseTransformation[] = [];
  /** The grid to which the current millimetres belong; null if unknown. */
  let present: KeptGrid | null = start;
  const goTo = (grid: KeptGrid) => {
    const step = present && crossOver(present, grid);
    if (step) steps.push(step);
    present = grid;
  };
  for (const way of ways.flatMap(membersOf)) {
    if (isPlaceholder(way)) continue;
    if (way.joinedGrids) goTo(way.joinedGrids.reference);
    steps.push(way);
    present = way.joinedGrids?.target ?? null;
  }
  if (target) goTo(gridOf(target));
  if (steps.length === 0) return createWay(start, start, identity);
  if (steps.length === 1) return steps[0];
  const chain = new QivWebTransformationCollection();
  chain.transformationList = steps;
  chain.joinedGrids = present && { reference: start, target: present };
  return chain;
}
