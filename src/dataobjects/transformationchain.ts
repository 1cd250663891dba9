/** Transformations at work between images that may have changed since they were registered. */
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

/** From the millimetres of one grid to those of another, as `matrix` leads from voxel to voxel. */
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
 * Leads from the voxels of one image to those at the same place in the head in another, and fails where
 * nothing tells that place. Messages call the other image by `name`, such as "mask".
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

/** Leads to the same place in the head; null when places in millimetres stay what they are. */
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

/** Whether a transformation only stands where a registered one could be: an identity that joins no images. */
export function isPlaceholder(way: QivWebBaseTransformation): boolean {
  if (way.joinedGrids || !(way instanceof QivWebLinearTransformation)) return false;
  return identity.every((row, r) =>
    row.every((value, c) => Math.abs(value - way.matrix[r][c]) < 1e-6),
  );
}

/** The members of collections that don't know themselves what they join. */
function membersOf(way: QivWebBaseTransformation | null): QivWebBaseTransformation[] {
  if (!way) return [];
  const isOpen = way instanceof QivWebTransformationCollection && !way.joinedGrids;
  return isOpen ? way.transformationList.flatMap(membersOf) : [way];
}

/**
 * The way from the millimetres of a reference to those of a target through transformations, the first
 * acting first. Each of them knows between which images it was found: where these were turned, cropped
 * or stored anew since, the headers make up for it, and where nothing was registered they lead alone.
 * A transformation that knows nothing takes and gives millimetres as they are. Without a target the way
 * ends where the last transformation leads.
 */
export function leadThrough(
  ways: readonly (QivWebBaseTransformation | null)[],
  reference: QivWebImage,
  target: QivWebImage | null,
): QivWebBaseTransformation {
  const start = gridOf(reference);
  const steps: QivWebBaseTransformation[] = [];
  /** The grid in whose millimetres the way goes on; null when nobody knows. */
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
