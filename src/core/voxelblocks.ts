import { takeAtOnce, type Steps } from "./steps.js";
import type { VoxelArray } from "./types.js";

/** How many voxels `forEachBlock` takes at a time. */
export const blockLength = 2048;

/** Voxels that a page can look at without anybody noticing. */
const pieceLength = 512 * blockLength;

/** The same memory, piece by piece. */
export function* piecesOf<Voxels extends VoxelArray>(voxels: Voxels): Generator<Voxels, void> {
  for (let start = 0; start < voxels.length; start += pieceLength)
    yield voxels.subarray(start, start + pieceLength) as Voxels;
}

/**
 * Goes through voxel arrays of equal length piece by piece, as doubles.
 *
 * A loop that has met more than four kinds of typed arrays runs ten times slower. Copying a piece
 * costs little beside the loop over it, and so one loop in `visit` serves all types at full speed.
 */
export function forEachBlock(
  arrays: readonly VoxelArray[],
  visit: (blocks: Float64Array[], start: number) => void,
): void {
  const blocks = arrays.map(() => new Float64Array(blockLength));
  const { length } = arrays[0];
  for (let start = 0; start < length; start += blockLength) {
    const count = Math.min(blockLength, length - start);
    const filled = blocks.map((block, i) => {
      block.set(arrays[i].subarray(start, start + count));
      return count === blockLength ? block : block.subarray(0, count);
    });
    visit(filled, start);
  }
}

/** The range with these values in it. The branch that is seldom taken makes the loop fast. */
function widen(range: [number, number], values: Float64Array): [number, number] {
  let min = range[0];
  let max = range[1];
  const count = values.length;
  for (let i = 0; i < count; i++) {
    const value = values[i];
    if (value > max) {
      if (value === Infinity) continue;
      max = value;
      if (value < min) min = value;
    } else if (value < min && value !== -Infinity) min = value;
  }
  return [min, max];
}

/** Smallest and largest value, passing over what is no finite number; 0 and 0 without any. */
export function* rangeSteps(voxels: VoxelArray): Steps<[min: number, max: number]> {
  let range: [number, number] = [Infinity, -Infinity];
  for (const piece of piecesOf(voxels)) {
    forEachBlock([piece], ([values]) => {
      range = widen(range, values);
    });
    yield;
  }
  return range[0] <= range[1] ? range : [0, 0];
}

export function rangeOf(voxels: VoxelArray): [min: number, max: number] {
  return takeAtOnce(rangeSteps(voxels));
}

/** Makes zeros of all that is not a number. */
export function clearNaN(voxels: VoxelArray): void {
  if (!(voxels instanceof Float32Array || voxels instanceof Float64Array)) return;
  for (let i = 0; i < voxels.length; i++) if (Number.isNaN(voxels[i])) voxels[i] = 0;
}

/** The least and the greatest value of an integer type, null for floats. */
export function integerLimits(voxels: VoxelArray): [least: number, greatest: number] | null {
  if (voxels instanceof Float32Array || voxels instanceof Float64Array) return null;
  const count = 2 ** (8 * voxels.BYTES_PER_ELEMENT);
  const isSigned =
    voxels instanceof Int8Array || voxels instanceof Int16Array || voxels instanceof Int32Array;
  return isSigned ? [-count / 2, count / 2 - 1] : [0, count - 1];
}
