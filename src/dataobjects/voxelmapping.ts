import type { Vec3 } from "../core/types.js";
import { knowsOnlyOrder } from "./imageorientation.js";
import { bringCentresTogether, cornersOf, doGridsMeet, gridOf, leadByPlaces } from "./keptgrid.js";
import type { QivWebImage } from "./qivweb_image.js";
import type { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import { createWay } from "./transformationchain.js";
import { apply, identity, invert, type VoxelMatrix } from "./voxelmatrix.js";

/**
 * What a mapping rests on: the places that both headers tell; one grid that both images share, so
 * that every voxel has its like; or, where a header tells no place, the centres of both images. Only
 * then the sides may differ, though turns by this program are made up for.
 */
export type MappingBasis = "headers" | "grid" | "centres";

/** Images whose voxels lie no further apart than this, in voxels, share a grid. */
const sameGrid = 0.5;

/** Headers hold 32-bit floats: in voxels, a voxel's edge may come out so far beside it. */
export const edgeRounding = 1e-4;

/**
 * Leads from the voxels of an image to those of another one that shows the same head, such as its
 * overlay or an atlas. Voxel indices count from 0 at the centre of the first voxel; places between
 * voxels have fractions. A mapping holds for the headers from which it was made.
 */
export class VoxelMapping {
  constructor(
    readonly from: QivWebImage,
    readonly to: QivWebImage,
    readonly basis: MappingBasis,
    readonly matrix: VoxelMatrix = identity,
  ) {}

  /** The same place in the other image, between its voxels and perhaps outside. */
  map(voxel: ArrayLike<number> & Iterable<number>): Vec3 {
    return apply(this.matrix, voxel);
  }

  /** The other image's voxel in which a place lies; null outside that image. */
  voxelAt(voxel: ArrayLike<number> & Iterable<number>): Vec3 | null {
    const counts = this.to.getDimensions();
    const nearest = this.map(voxel).map((index) => Math.floor(index + 0.5 + edgeRounding)) as Vec3;
    return nearest.every((index, axis) => index >= 0 && index < counts[axis]) ? nearest : null;
  }

  /** From the other image back to this one. */
  inverse(): VoxelMapping {
    return new VoxelMapping(this.to, this.from, this.basis, invert(this.matrix));
  }

  /** Whether each voxel has the same index in both images. */
  isVoxelOnVoxel(): boolean {
    const [counts, others] = [this.from, this.to].map((image) => image.getDimensions());
    return (
      [0, 1, 2].every((axis) => counts[axis] === others[axis]) &&
      this.matrix.every((row, r) => row.every((value, c) => value === identity[r][c]))
    );
  }

  /** The same from millimetres to millimetres along the voxel axes, as reslicing takes it. */
  toTransformation(): QivWebLinearTransformation {
    return createWay(gridOf(this.from), gridOf(this.to), this.matrix);
  }

  /** Whether any part of the images lies at the same place. */
  doImagesMeet(): boolean {
    return doGridsMeet(gridOf(this.from), gridOf(this.to), this.matrix);
  }
}

/** Makes the mapping anew from the images' headers. */
export function mapVoxels(from: QivWebImage, to: QivWebImage): VoxelMapping {
  const [start, end] = [gridOf(from), gridOf(to)];
  const isTurned = [from, to].some((image) => knowsOnlyOrder(image.internal));
  const placed = leadByPlaces(start, end);
  const matrix = placed ?? bringCentresTogether(start, end, isTurned);
  const isSameGrid = cornersOf(start, 0).every((corner) =>
    apply(matrix, corner).every((index, axis) => Math.abs(index - corner[axis]) <= sameGrid),
  );
  if (!placed) return new VoxelMapping(from, to, "centres", isSameGrid ? identity : matrix);
  return isSameGrid ? mapVoxelOnVoxel(from, to) : new VoxelMapping(from, to, "headers", matrix);
}

/** For an overlay that a tool makes voxel by voxel upon its image. */
export function mapVoxelOnVoxel(from: QivWebImage, to: QivWebImage): VoxelMapping {
  return new VoxelMapping(from, to, "grid");
}
