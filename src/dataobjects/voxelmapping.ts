import type { Vec3 } from "../core/types.js";
import { knowsOnlyOrder, placeInScanner } from "./imageorientation.js";
import { createLinearTransformation } from "./qiv_transformationutil.js";
import type { QivWebImage } from "./qivweb_image.js";
import type { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";

/** Three rows of four: voxel indices with a 1 behind them to voxel indices. */
export type VoxelMatrix = readonly [readonly number[], readonly number[], readonly number[]];

/**
 * What a mapping rests on: the places that both headers tell; one grid that both images share, so
 * that every voxel has its like; or, where a header tells no place, the centres of both images. Only
 * then the sides may differ, though turns by this program are made up for.
 */
export type MappingBasis = "headers" | "grid" | "centres";

/** For matrices from files. */
export function isVoxelMatrix(value: unknown): value is VoxelMatrix {
  const isRow = (row: unknown) =>
    Array.isArray(row) && row.length === 4 && row.every(Number.isFinite);
  return Array.isArray(value) && value.length === 3 && value.every(isRow);
}

const identity: VoxelMatrix = [
  [1, 0, 0, 0],
  [0, 1, 0, 0],
  [0, 0, 1, 0],
];

/** Images whose voxels lie no further apart than this, in voxels, share a grid. */
const sameGrid = 0.5;

/** Headers hold 32-bit floats: in voxels, a voxel's edge may come out so far beside it. */
export const edgeRounding = 1e-4;

function apply(matrix: VoxelMatrix, [i, j, k]: ArrayLike<number> & Iterable<number>): Vec3 {
  return matrix.map((row) => row[0] * i + row[1] * j + row[2] * k + row[3]) as Vec3;
}

function invert([[a, b, c, x], [d, e, f, y], [g, h, i, z]]: VoxelMatrix): VoxelMatrix {
  const cofactors = [
    [e * i - f * h, c * h - b * i, b * f - c * e],
    [f * g - d * i, a * i - c * g, c * d - a * f],
    [d * h - e * g, b * g - a * h, a * e - b * d],
  ];
  const determinant = a * cofactors[0][0] + b * cofactors[1][0] + c * cofactors[2][0];
  return cofactors.map((row) => {
    const [p, q, r] = row.map((value) => value / determinant);
    return [p, q, r, -(p * x + q * y + r * z)];
  }) as unknown as VoxelMatrix;
}

/** The corners of an image's outermost voxels, or with a `margin` of 0 their centres. */
function cornersOf(image: QivWebImage, margin = 0.5): Vec3[] {
  const counts = image.getDimensions().slice(0, 3);
  return Array.from({ length: 8 }, (_, corner) => {
    return counts.map((count, axis) =>
      (corner >> axis) & 1 ? count - 1 + margin : -margin,
    ) as Vec3;
  });
}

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
    const [spacing, other] = [this.from, this.to].map((image) => image.getSpacing());
    const rows = this.matrix.map((row, r) =>
      row.map((value, c) => (value * other[r]) / (c < 3 ? spacing[c] : 1)),
    );
    const transformation = createLinearTransformation();
    transformation.setMatrix([...rows, [0, 0, 0, 1]]);
    return transformation;
  }

  /** Whether any part of the images lies at the same place. */
  doImagesMeet(): boolean {
    const isApart = (mapping: VoxelMapping) => {
      const corners = cornersOf(mapping.from).map((corner) => mapping.map(corner));
      return mapping.to
        .getDimensions()
        .slice(0, 3)
        .some((count, axis) => {
          const places = corners.map((corner) => corner[axis]);
          return Math.max(...places) <= -0.5 || Math.min(...places) >= count - 0.5;
        });
    };
    return !isApart(this) && !isApart(this.inverse());
  }
}

/** First `inner`, then `outer`. */
function combine(outer: VoxelMatrix, inner: VoxelMatrix): VoxelMatrix {
  return outer.map((row) =>
    [0, 1, 2, 3].map((column) => {
      const sum = row[0] * inner[0][column] + row[1] * inner[1][column] + row[2] * inner[2][column];
      return column === 3 ? sum + row[3] : sum;
    }),
  ) as unknown as VoxelMatrix;
}

/**
 * Box upon box, with their centres together. The voxel axes lie upon each other in their order, unless
 * this program has turned one of the images: then those that run along the same axis of the head do.
 */
function bringCentresTogether(from: QivWebImage, to: QivWebImage): VoxelMatrix {
  const [counts, others] = [from, to].map((image) => image.getDimensions());
  const [spacing, other] = [from, to].map((image) => image.getSpacing());
  const [order, otherOrder] = [from, to].map((image) => image.getOrientation());
  const isTurned = [from, to].some((image) => knowsOnlyOrder(image.internal));
  return [0, 1, 2].map((axis) => {
    const world = otherOrder.invaxis[axis];
    const along = isTurned ? order.axis[world] : axis;
    const isBackwards = isTurned && order.flip[world] !== otherOrder.flip[world];
    const row = [0, 0, 0, 0];
    row[along] = ((isBackwards ? -1 : 1) * spacing[along]) / other[axis];
    row[3] = 0.5 * (others[axis] - 1) - 0.5 * (counts[along] - 1) * row[along];
    return row;
  }) as unknown as VoxelMatrix;
}

/**
 * The voxel of one grid that lies where a voxel of another does, by the places of both in the scanner.
 * Places in millimetres go as well, if the matrices take these.
 */
export function carryByPlaces(
  voxel: ArrayLike<number> & Iterable<number>,
  from: VoxelMatrix,
  to: VoxelMatrix,
): Vec3 {
  return apply(combine(invert(to), from), voxel);
}

/** Makes the mapping anew from the images' headers. */
export function mapVoxels(from: QivWebImage, to: QivWebImage): VoxelMapping {
  const [start, end] = [from, to].map((image) => placeInScanner(image.internal));
  const isPlaced = start !== null && end !== null;
  const matrix = isPlaced ? combine(invert(end), start) : bringCentresTogether(from, to);
  const isSameGrid = cornersOf(from, 0).every((corner) =>
    apply(matrix, corner).every((index, axis) => Math.abs(index - corner[axis]) <= sameGrid),
  );
  if (!isPlaced) return new VoxelMapping(from, to, "centres", isSameGrid ? identity : matrix);
  return isSameGrid ? mapVoxelOnVoxel(from, to) : new VoxelMapping(from, to, "headers", matrix);
}

/** For an overlay that a tool makes voxel by voxel upon its image. */
export function mapVoxelOnVoxel(from: QivWebImage, to: QivWebImage): VoxelMapping {
  return new VoxelMapping(from, to, "grid");
}
