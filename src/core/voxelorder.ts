import type { VoxelArray } from "./types.js";
import type { VoxelArrayConstructor } from "./voxeltypes.js";

/**
 * One axis along which voxels are copied: how many, and the steps from one to the next in both
 * arrays, in elements.
 */
export interface Walk {
  count: number;
  /** Negative where the axis is read backwards. */
  fromStep: number;
  toStep: number;
}

const bitArrays: Record<number, VoxelArrayConstructor> = {
  1: Uint8Array,
  2: Uint16Array,
  4: Uint32Array,
  8: Float64Array,
};

/**
 * Views voxels as unsigned integers of the same size. Copying doesn't depend on their meaning, and
 * with four types of arrays the loop stays fast.
 */
function bitsOf(voxels: VoxelArray): VoxelArray {
  const bits = bitArrays[voxels.BYTES_PER_ELEMENT];
  return new bits(voxels.buffer, voxels.byteOffset, voxels.length);
}

/**
 * Joins neighbouring axes into one longer axis where one continues the other, forwards or
 * backwards.
 */
function join(walks: readonly Walk[]): Walk[] {
  const joined: Walk[] = [{ count: 1, fromStep: 1, toStep: 1 }];
  for (const walk of walks) {
    const last = joined[joined.length - 1];
    if (walk.count === 1) continue;
    if (last.count === 1) {
      joined[joined.length - 1] = { ...walk };
    } else if (
      walk.fromStep === last.fromStep * last.count &&
      walk.toStep === last.toStep * last.count
    ) {
      last.count *= walk.count;
    } else {
      joined.push({ ...walk });
    }
  }
  return joined;
}

function copyRow(input: VoxelArray, from: number, output: VoxelArray, to: number, row: Walk): void {
  const { count, fromStep } = row;
  if (fromStep === 1) {
    output.set(input.subarray(from, from + count), to);
  } else if (fromStep === -1) {
    output.set(input.subarray(from - count + 1, from + 1), to);
    output.subarray(to, to + count).reverse();
  } else {
    for (let i = 0; i < count; i++, from += fromStep) output[to + i] = input[from];
  }
}

/**
 * Copies voxels into another order. `walks` are the axes of the output, the fastest first, and
 * `from` is the place of the first output voxel in the input.
 */
export function reorder(
  input: VoxelArray,
  from: number,
  output: VoxelArray,
  walks: readonly Walk[],
): void {
  const inputBits = bitsOf(input);
  const outputBits = bitsOf(output);
  const [row, ...others] = join(walks);
  // The innermost loops read neighbours in the input, which are in the cache.
  others.sort((a, b) => Math.abs(b.fromStep) - Math.abs(a.fromStep));

  const copy = (depth: number, start: number, to: number) => {
    if (depth === others.length) return copyRow(inputBits, start, outputBits, to, row);
    const { count, fromStep, toStep } = others[depth];
    for (let i = 0; i < count; i++) copy(depth + 1, start + i * fromStep, to + i * toStep);
  };
  copy(0, from, 0);
}
