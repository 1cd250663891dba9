/** Adds a margin of one voxel around an image, so that all its own voxels have neighbours. */
import { elementBytes, writeDoubles } from "../base/elements";
import { ImageBlock, createImage } from "../base/image";
import { allocate } from "../base/memory";

/**
 * Copies the first volume into an image with a margin of `value`. A single slice stays one slice.
 */
export function withMargin(image: ImageBlock, value: f64): ImageBlock {
  const nx = image.nx + 2;
  const ny = image.ny + 2;
  const nz = image.nz + 2 * depthOf(image);
  const wide = createImage(image.type, nx, ny, nz, 1, 1, image.sx, image.sy, image.sz);
  const line = allocate(8 * nx);
  for (let i = 0; i < nx; i++) store<f64>(line + 8 * i, value);
  writeDoubles(wide.type, line, wide.data, nx);
  const bytes = nx * elementBytes(wide.type);
  for (let at: usize = bytes; at < wide.dataBytes; at += bytes) {
    memory.copy(wide.data + at, wide.data, bytes);
  }
  copyRows(image, wide, true);
  return wide;
}

/** Copies the inner part of `wide`, without its margin, back into the first volume of an image. */
export function takeBack(image: ImageBlock, wide: ImageBlock): void {
  copyRows(image, wide, false);
}

function depthOf(image: ImageBlock): i32 {
  return image.nz > 1 ? 1 : 0;
}

function copyRows(image: ImageBlock, wide: ImageBlock, outwards: bool): void {
  const bytes = image.nx * elementBytes(image.type);
  for (let k = 0; k < image.nz; k++) {
    for (let j = 0; j < image.ny; j++) {
      const own = image.at(image.nx * (j + image.ny * k));
      const other = wide.at(1 + wide.nx * (j + 1 + wide.ny * (k + depthOf(image))));
      memory.copy(outwards ? other : own, outwards ? own : other, bytes);
    }
  }
}
