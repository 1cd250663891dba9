/** Functions for masks on the common grid. Voxels above 0 are inside. */
import { size, voxelCount } from "./commongrid.js";

const strides = [1, size[0], size[0] * size[1]];

export interface NearestVoxels {
  /** The index of the nearest voxel inside; −1 if the mask is empty. */
  places: Int32Array;
  /** The squared distance to this voxel in millimetres. */
  squares: Float32Array;
}

/**
 * Finds the nearest voxel inside a mask for every voxel of the grid. It goes along each axis in
 * turn. The squared distances on a line are the lower envelope of parabolas that stand on its
 * voxels.
 */
export function findNearest(mask: ArrayLike<number>): NearestVoxels {
  const places = new Int32Array(voxelCount).fill(-1);
  const squares = new Float32Array(voxelCount).fill(Infinity);
  for (let i = 0; i < voxelCount; i++) {
    if (mask[i] > 0) {
      places[i] = i;
      squares[i] = 0;
    }
  }
  const longest = Math.max(...size);
  const heights = new Float64Array(longest);
  const origins = new Int32Array(longest);
  /** The parabolas of the envelope, and the position from which each is the lowest. */
  const feet = new Int32Array(longest);
  const starts = new Float64Array(longest + 1);

  for (let axis = 0; axis < 3; axis++) {
    const step = strides[axis];
    const count = size[axis];
    for (let first = 0; first < voxelCount; first++) {
      if (Math.floor(first / step) % count !== 0) continue;
      let last = -1;
      for (let i = 0, at = first; i < count; i++, at += step) {
        heights[i] = squares[at];
        origins[i] = places[at];
        if (heights[i] === Infinity) continue;
        let start = -Infinity;
        while (last >= 0) {
          const foot = feet[last];
          start = (heights[i] + i * i - heights[foot] - foot * foot) / (2 * (i - foot));
          if (start > starts[last]) break;
          last--;
          start = -Infinity;
        }
        last++;
        feet[last] = i;
        starts[last] = start;
      }
      if (last < 0) continue;
      starts[last + 1] = Infinity;
      for (let i = 0, at = first, lowest = 0; i < count; i++, at += step) {
        while (starts[lowest + 1] < i) lowest++;
        const foot = feet[lowest];
        squares[at] = heights[foot] + (i - foot) ** 2;
        places[at] = origins[foot];
      }
    }
  }
  return { places, squares };
}

/** All voxels within some millimetres of the mask. */
export function grow(mask: Uint8Array, millimetres: number): Uint8Array {
  const { squares } = findNearest(mask);
  return Uint8Array.from(squares, (square) => (square <= millimetres ** 2 ? 1 : 0));
}

export function invert(mask: Uint8Array): Uint8Array {
  return mask.map((value) => (value > 0 ? 0 : 1));
}

/** Removes voxels that are within some millimetres of the outside. */
export function shrink(mask: Uint8Array, millimetres: number): Uint8Array {
  return invert(grow(invert(mask), millimetres));
}

/** Fills gaps that are narrower than twice the distance. */
export function close(mask: Uint8Array, millimetres: number): Uint8Array {
  return shrink(grow(mask, millimetres), millimetres);
}

/** Finds the voxels that are connected to `start` by their faces. */
export function connectedTo(mask: Uint8Array, start: number): Uint8Array {
  const found = new Uint8Array(voxelCount);
  const waiting = [start];
  found[start] = 1;
  while (waiting.length > 0) {
    const place = waiting.pop()!;
    for (let axis = 0; axis < 3; axis++) {
      const index = Math.floor(place / strides[axis]) % size[axis];
      for (const side of [-1, 1]) {
        const next = place + side * strides[axis];
        if (index + side < 0 || index + side >= size[axis] || found[next] || !mask[next]) continue;
        found[next] = 1;
        waiting.push(next);
      }
    }
  }
  return found;
}

/** Fills all holes that are not connected to the first corner of the grid. */
export function fillHoles(mask: Uint8Array): Uint8Array {
  return invert(connectedTo(invert(mask), 0));
}
