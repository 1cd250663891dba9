import type { VoxelTypeName } from "../src/core/types.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";

interface Shape {
  /** Voxels along x, y and z, then frames and components. */
  dimensions?: number[];
  spacing?: number[];
  type?: VoxelTypeName;
}

/** An image with a value for each place, given in voxels, and for each volume. */
export function sampleImage(
  valueAt: (i: number, j: number, k: number, volume: number) => number,
  { dimensions = [6, 5, 4], spacing = [1, 1, 1], type = "sshort" }: Shape = {},
): QivWebImage {
  const [x, y, z, numframes = 1, numcomponents = 1] = dimensions;
  const image = new QivWebImage();
  image.createImage({ type, dimensions: [x, y, z], spacing, numframes, numcomponents });
  image.voxels.forEach((_, n, voxels) => {
    const row = Math.floor(n / x);
    const slice = Math.floor(row / y);
    voxels[n] = valueAt(n % x, row % y, slice % z, Math.floor(slice / z));
  });
  return image;
}
