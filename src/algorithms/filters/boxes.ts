import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** The first and the last index along x, y and z. Both are inside the box. */
export type Bounds = [i0: number, i1: number, j0: number, j1: number, k0: number, k1: number];

/** The rows of a box inside an image. `start` is the index of a row's first voxel in the volume. */
export function* rowsOf(
  image: QivWebImage,
  [i0, , j0, j1, k0, k1]: Bounds,
): Generator<[j: number, k: number, start: number]> {
  const [x, y] = image.getDimensions();
  for (let k = k0; k <= k1; k++) for (let j = j0; j <= j1; j++) yield [j, k, i0 + x * (j + y * k)];
}
