/** Masks with a byte for each voxel; 0 means outside. */
import { CHUNK, Chunks } from "./chunks";
import { ImageBlock } from "./image";
import { allocate } from "./memory";

/** Marks voxels that reach `level` with 1, and voxels that reach -`level` with `negative`. */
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

/** Marks voxels that reach a level with 1, and voxels that are as far below 0 with 2. */
export function signsFrom(image: ImageBlock, volume: i32, level: f64): usize {
  // A level below 0, as for air in a CT scan, has only one side.
  return mask(image, volume, level, level > 0 ? 2 : 0);
}

/** Marks the voxels of a volume that are not 0. */
export function maskOf(image: ImageBlock, volume: i32): usize {
  return mask(image, volume, f64.MIN_VALUE, 1);
}
