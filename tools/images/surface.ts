/** Makes the surface of a shape on the common grid, as triangles. */
import { blur, forEachVoxel, size, voxelCount } from "./commongrid.js";
import { fillHoles } from "./masks.js";

export interface Surface {
  /** x, y and z of each vertex in voxels, which equal millimetres of the template. */
  points: number[];
  /** The indices of three vertices for each triangle, counterclockwise as seen from outside. */
  triangles: number[];
}

/** The distance between vertices, in voxels. */
const step = 2;
/** Positions are rounded to a tenth of a millimetre. */
const digits = 10;
/** Darker voxels of the T1 template count as fluid. */
const greyMatter = 60;

/**
 * Finds the surface on which the values equal a level. Each cell through which it runs gets one
 * vertex, at the mean of its crossings with the cell's edges. The four cells around such an edge
 * form a square.
 */
export function findSurface(values: Float32Array, level: number): Surface {
  const counts = size.map((count) => Math.floor((count - 1) / step) + 1);
  const strides = [1, counts[0], counts[0] * counts[1]];
  const valueAt = (i: number, j: number, k: number) =>
    values[step * (i + size[0] * (j + size[1] * k))] - level;
  const vertices = new Int32Array(counts[0] * counts[1] * counts[2]).fill(-1);
  const points: number[] = [];
  const triangles: number[] = [];
  if (values.length !== voxelCount) throw new Error("The values don't lie on the common grid.");

  for (let k = 0; k + 1 < counts[2]; k++)
    for (let j = 0; j + 1 < counts[1]; j++)
      for (let i = 0; i + 1 < counts[0]; i++) {
        const corners = Array.from({ length: 8 }, (_, corner) =>
          valueAt(i + (corner & 1), j + ((corner >> 1) & 1), k + (corner >> 2)),
        );
        const sum = [0, 0, 0];
        let crossings = 0;
        for (let corner = 0; corner < 8; corner++)
          for (let axis = 0; axis < 3; axis++) {
            const other = corner | (1 << axis);
            if (other === corner || corners[corner] > 0 === corners[other] > 0) continue;
            const way = corners[corner] / (corners[corner] - corners[other]);
            for (let along = 0; along < 3; along++)
              sum[along] += along === axis ? way : (corner >> along) & 1;
            crossings++;
          }
        if (crossings === 0) continue;
        const cell = [i, j, k];
        vertices[i * strides[0] + j * strides[1] + k * strides[2]] = points.length / 3;
        for (let axis = 0; axis < 3; axis++) {
          const position = step * (cell[axis] + sum[axis] / crossings);
          points.push(Math.round(position * digits) / digits);
        }
      }

  for (let k = 1; k + 1 < counts[2]; k++)
    for (let j = 1; j + 1 < counts[1]; j++)
      for (let i = 1; i + 1 < counts[0]; i++) {
        const here = valueAt(i, j, k) > 0;
        const cell = i * strides[0] + j * strides[1] + k * strides[2];
        for (let axis = 0; axis < 3; axis++) {
          const next = [i, j, k];
          next[axis]++;
          if (here === valueAt(next[0], next[1], next[2]) > 0) continue;
          const u = strides[(axis + 1) % 3];
          const v = strides[(axis + 2) % 3];
          const square = [cell - u - v, cell - v, cell, cell - u].map((at) => vertices[at]);
          if (!here) square.reverse();
          const [a, b, c, d] = square;
          triangles.push(a, b, c, a, c, d);
        }
      }
  return { points, triangles };
}

/**
 * Finds the outer surface of the grey matter, with its folds, in one half of a T1 image of the
 * brain.
 */
export function findHemisphere(brain: Uint8Array, isOnSide: (x: number) => boolean): Surface {
  const half = new Uint8Array(voxelCount);
  forEachVoxel((place, x) => (half[place] = isOnSide(x) ? brain[place] : 0));
  const tissue = blur(half, 1).map((value) => (value > greyMatter ? 1 : 0));
  return findSurface(blur(fillHoles(Uint8Array.from(tissue)), 1), 0.5);
}
