/** Masks: a byte a voxel, 0 or 1. */
import { CHUNK, Chunks } from "./chunks";
import { ImageBlock } from "./image";
import { allocate } from "./memory";

function mask(image: ImageBlock, volume: i32, level: f64, magnitudes: bool): usize {
  const result = allocate(image.volume);
  const chunks = new Chunks<f64>(image);
  const first = volume * image.volume;
  for (let start: u32 = 0; start < image.volume; start += CHUNK) {
    const count = min(CHUNK, image.volume - start);
    const from = chunks.read(first + start, count);
    for (let i: u32 = 0; i < count; i++) {
      const value = load<f64>(from + 8 * i);
      store<u8>(result + start + i, (magnitudes ? Math.abs(value) : value) >= level ? 1 : 0);
    }
  }
  return result;
}

/** The voxels of a volume that reach a level. */
export function maskFrom(image: ImageBlock, volume: i32, level: f64): usize {
  return mask(image, volume, level, false);
}

/** The voxels of a volume that are not 0. */
export function maskOf(image: ImageBlock, volume: i32): usize {
  return mask(image, volume, f64.MIN_VALUE, true);
}
