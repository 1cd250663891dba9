/** Masks: a byte a voxel, 0 where it doesn't count. */
import { CHUNK, Chunks } from "./chunks";
import { ImageBlock } from "./image";
import { allocate } from "./memory";

/** 1 where a volume reaches a level, and `negative` where it is as far below 0. */
function mask(image: ImageBlock, volume: i32, level: f64, negative: u8): usize {
  const result = allocate(image.volume);
  const chunks = new Chunks<f64>(image);
  const first = volume * image.volume;
  for (let start: u32 = 0; start < image.volume; start += CHUNK) {
    const count = min(CHUNK, image.volume - start);
    const from = chunks.read(first + start, count);
    for (let i: u32 = 0; i < count; i++) {
      const value = load<f64>(from + 8 * i);
      store<u8>(result + start + i, value >= level ? 1 : -value >= level ? negative : 0);
    }
  }
  return result;
}

/** The voxels of a volume that reach a level, which is 1, or its negative, which is 2. */
export function signsFrom(image: ImageBlock, volume: i32, level: f64): usize {
  // A level below 0, as for air in a CT scan, has only one side.
  return mask(image, volume, level, level > 0 ? 2 : 0);
}

/** The voxels of a volume that are not 0, as 1. */
export function maskOf(image: ImageBlock, volume: i32): usize {
  return mask(image, volume, f64.MIN_VALUE, 1);
}
