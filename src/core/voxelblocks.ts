import { takeAtOnce, type Steps } from "./steps.js";
import type { VoxelArray } from "./types.js";

/** How many voxels `forEachBlock` takes at a time. */
export const blockLength = 2048;

/** How many voxels a page can go through without a noticeable delay. */
const pieceLength = 512 * blockLength;

/** Splits voxels into pieces that share their memory. */
export function* piecesOf<Voxels extends VoxelArray>(voxels: Voxels): Generator<Voxels, void> {
  for (let start = 0; start < voxels.length; start += pieceLength)
    yield voxels.subarray(start, start + pieceLength) as Voxels;
}

/**
 * Goes through voxel arrays of equal length block by block, as doubles.
 *
 * JavaScript loops that meet more than four types of arrays run ten times slower. Copying a block
 * costs little compared with that. So the loop in `visit` is fast for all types.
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

/**
 * Widens a range so that it includes these values. Each test is rarely true, which keeps the loop
 * fast.
 */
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

/**
 * The smallest and the largest value, ignoring infinite values and NaN. Both are 0 if there are no
 * others.
 */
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

/** Replaces NaN by 0. */
export function clearNaN(voxels: VoxelArray): void {
  if (!(voxels instanceof Float32Array || voxels instanceof Float64Array)) return;
  for (let i = 0; i < voxels.length; i++) if (Number.isNaN(voxels[i])) voxels[i] = 0;
}

/** The smallest and the largest value of an integer type; null for floats. */
export function integerLimits(voxels: VoxelArray): [least: number, greatest: number] | null {
  if (voxels instanceof Float32Array || voxels instanceof Float64Array) return null;
  const count = 2 ** (8 * voxels.BYTES_PER_ELEMENT);
  const isSigned =
    voxels instanceof Int8Array || voxels instanceof Int16Array || voxels instanceof Int32Array;
  return isSigned ? [-count / 2, count / 2 - 1] : [0, count - 1];
}
