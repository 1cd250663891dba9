/** Work on all frames of each voxel, and on several images of the same grid. */
import { addMultiple } from "./algebra";
import { FLOAT32, readDoubles, writeDoubles } from "./elements";
import { ImageBlock, createLike } from "./image";
import { maskOf } from "./mask";
import { allocate, release } from "./memory";

/** How many voxels are handled at once, so that they stay in the cache. */
const GROUP: u32 = 1024;

/** Reads an image; fails unless it has as many voxels on each axis as `grid`. */
export function imageOnGrid(block: usize, grid: ImageBlock): ImageBlock {
  const image = new ImageBlock(block);
  if (image.nx !== grid.nx || image.ny !== grid.ny || image.nz !== grid.nz) {
    throw new Error("The images have different sizes.");
  }
  return image;
}

/**
 * A mask with a byte for each voxel of the grid, 0 outside. Gives address 0 when there is no mask.
 */
export function maskOnGrid(block: usize, grid: ImageBlock): usize {
  return block === 0 ? 0 : maskOf(imageOnGrid(block, grid), 0);
}

/**
 * Combines the frames of an image linearly. Each row of `matrix` gives one frame of the result: the
 * sum of all frames, each times its element of the row. Voxels outside the mask are 0; a mask of 0
 * leaves none out.
 */
export function combineFrames(
  image: ImageBlock,
  matrix: usize,
  rows: i32,
  mask: usize,
): ImageBlock {
  const frames = image.frames;
  const output = createLike(image, FLOAT32, rows);
  const values = allocate(8 * GROUP);
  const sums = allocate(8 * GROUP * rows);
  for (let component = 0; component < image.components; component++) {
    for (let start: u32 = 0; start < image.volume; start += GROUP) {
      const count = min(GROUP, image.volume - start);
      memory.fill(sums, 0, 8 * GROUP * rows);
      for (let t = 0; t < frames; t++) {
        const from = image.at((component * frames + t) * image.volume + start);
        readDoubles(image.type, from, values, count);
        for (let row = 0; row < rows; row++) {
          const factor = load<f64>(matrix + 8 * (row * frames + t));
          addMultiple(values, factor, sums + 8 * GROUP * row, count);
        }
      }
      for (let row = 0; row < rows; row++) {
        const line = sums + 8 * GROUP * row;
        if (mask !== 0) clearOutside(mask + start, line, count);
        const to = output.at((component * rows + row) * output.volume + start);
        writeDoubles(FLOAT32, line, to, count);
      }
    }
  }
  release(values);
  release(sums);
  return output;
}

function clearOutside(mask: usize, line: usize, count: u32): void {
  for (let i: u32 = 0; i < count; i++) {
    if (load<u8>(mask + i) === 0) store<f64>(line + 8 * i, 0);
  }
}

/**
 * Calls `work` for each voxel with the values of all its volumes. `work` gets the address of these
 * values, the address for its results, and `setting`. The result has `frames` frames of floats.
 * Voxels outside the mask are 0.
 */
export function eachVoxel(
  image: ImageBlock,
  mask: usize,
  frames: i32,
  work: (values: usize, results: usize, setting: f64) => void,
  setting: f64 = 0,
): ImageBlock {
  const output = createLike(image, FLOAT32, frames, 1);
  const voxel = allocate(8 * (image.volumes + frames));
  const results = voxel + 8 * image.volumes;
  const values = allocate(8 * GROUP * image.volumes);
  const lines = allocate(8 * GROUP * frames);
  for (let start: u32 = 0; start < image.volume; start += GROUP) {
    const count = min(GROUP, image.volume - start);
    for (let n = 0; n < image.volumes; n++) {
      readDoubles(image.type, image.at(n * image.volume + start), values + 8 * GROUP * n, count);
    }
    for (let i: u32 = 0; i < count; i++) {
      for (let n = 0; n < image.volumes; n++) {
        store<f64>(voxel + 8 * n, load<f64>(values + 8 * (GROUP * n + i)));
      }
      memory.fill(results, 0, 8 * frames);
      if (mask === 0 || load<u8>(mask + start + i) !== 0) work(voxel, results, setting);
      for (let n = 0; n < frames; n++) {
        store<f64>(lines + 8 * (GROUP * n + i), load<f64>(results + 8 * n));
      }
    }
    for (let n = 0; n < frames; n++) {
      writeDoubles(FLOAT32, lines + 8 * GROUP * n, output.at(n * image.volume + start), count);
    }
  }
  release(voxel);
  release(values);
  release(lines);
  return output;
}
