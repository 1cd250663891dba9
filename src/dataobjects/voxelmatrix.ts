/** Matrices between the voxels of images, and from voxels to places. */
import type { Vec3 } from "../core/types.js";

/** Three rows of four numbers. They are multiplied with the voxel indices followed by a 1. */
export type VoxelMatrix = readonly [readonly number[], readonly number[], readonly number[]];

type Point = ArrayLike<number> & Iterable<number>;

export const identity: VoxelMatrix = [
  [1, 0, 0, 0],
  [0, 1, 0, 0],
  [0, 0, 1, 0],
];

/** Checks a matrix that comes from a file. */
export function isVoxelMatrix(value: unknown): value is VoxelMatrix {
  const isRow = (row: unknown) =>
    Array.isArray(row) && row.length === 4 && row.every(Number.isFinite);
  return Array.isArray(value) && value.length === 3 && value.every(isRow);
}

export function apply(matrix: VoxelMatrix, [i, j, k]: Point): Vec3 {
  return matrix.map((row) => row[0] * i + row[1] * j + row[2] * k + row[3]) as Vec3;
}

export function invert([[a, b, c, x], [d, e, f, y], [g, h, i, z]]: VoxelMatrix): VoxelMatrix {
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

/** The product of two matrices. `inner` acts first, then `outer`. */
export function combine(outer: VoxelMatrix, inner: VoxelMatrix): VoxelMatrix {
  return outer.map((row) =>
    [0, 1, 2, 3].map((column) => {
      const sum = row[0] * inner[0][column] + row[1] * inner[1][column] + row[2] * inner[2][column];
      return column === 3 ? sum + row[3] : sum;
    }),
  ) as unknown as VoxelMatrix;
}
