import type { Vec3 } from "../core/types.js";
import { knowsOnlyOrder } from "./imageorientation.js";
import type { QivWebImage } from "./qivweb_image.js";
import type { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import { transformationBetween } from "./transformationchain.js";
import { cornersOf, doGridsMeet, gridOf, matrixByCentres, matrixByPlaces } from "./voxelgrid.js";
import { apply, identity, invert, type VoxelMatrix } from "./voxelmatrix.js";

/**
 * What a mapping is based on:
 * - "headers": the places that both headers give
 * - "grid": a common grid, in which voxels with the same index correspond
 * - "centres": the centres of both images, if a header gives no place. Only then can left and right
 *   be wrong; reordering by this program is taken into account.
 */
export type MappingBasis = "headers" | "grid" | "centres";

/** Images share a grid if their corresponding voxels lie no further apart than this, in voxels. */
const sameGrid = 0.5;

/**
 * Headers hold 32-bit floats. Their rounding can shift the edge of a voxel by this much, in voxels.
 */
export const edgeRounding = 1e-4;

/**
 * Maps the voxels of an image to those of another one that shows the same head, such as its overlay
 * or an atlas. Index 0 is the centre of the first voxel; places between voxels have fractions. A
 * mapping is only valid as long as both headers stay the same.
 */
export class VoxelMapping {
  constructor(
    readonly from: QivWebImage,
    readonly to: QivWebImage,
    readonly basis: MappingBasis,
    readonly matrix: VoxelMatrix = identity,
  ) {}

  /** Maps a voxel to its place in the other image, which may lie between voxels or outside. */
  map(voxel: ArrayLike<number> & Iterable<number>): Vec3 {
    return apply(this.matrix, voxel);
  }

  /** The voxel of the other image that contains a place; null if it lies outside. */
  voxelAt(voxel: ArrayLike<number> & Iterable<number>): Vec3 | null {
    const counts = this.to.getDimensions();
    const nearest = this.map(voxel).map((index) => Math.floor(index + 0.5 + edgeRounding)) as Vec3;
    return nearest.every((index, axis) => index >= 0 && index < counts[axis]) ? nearest : null;
  }

  /** The mapping from the other image back to this one. */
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

  /**
   * The mapping as a transformation for reslicing, from millimetres to millimetres along the voxel
   * axes.
   */
  toTransformation(): QivWebLinearTransformation {
    return transformationBetween(gridOf(this.from), gridOf(this.to), this.matrix);
  }

  /** Whether the two images overlap. */
  doImagesMeet(): boolean {
    return doGridsMeet(gridOf(this.from), gridOf(this.to), this.matrix);
  }
}

/** Makes the mapping between two images from their headers. */
export function mapVoxels(from: QivWebImage, to: QivWebImage): VoxelMapping {
  const [start, end] = [gridOf(from), gridOf(to)];
  const isTurned = [from, to].some((image) => knowsOnlyOrder(image.internal));
  const placed = matrixByPlaces(start, end);
  const matrix = placed ?? matrixByCentres(start, end, isTurned);
  const isSameGrid = cornersOf(start, 0).every((corner) =>
    apply(matrix, corner).every((index, axis) => Math.abs(index - corner[axis]) <= sameGrid),
  );
  if (!placed) return new VoxelMapping(from, to, "centres", isSameGrid ? identity : matrix);
  return isSameGrid ? mapVoxelOnVoxel(from, to) : new VoxelMapping(from, to, "headers", matrix);
}

/** Makes the mapping for an overlay that was made voxel by voxel from its image. */
export function mapVoxelOnVoxel(from: QivWebImage, to: QivWebImage): VoxelMapping {
  return new VoxelMapping(from, to, "grid");
}
