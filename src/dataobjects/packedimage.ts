import type { Bytes, VoxelArray } from "../core/types.js";
import { QivWebImage } from "./qivweb_image.js";

/** An image stored as runs of equal voxels. This makes an objectmap very small. */
export interface PackedImage {
  filename: string;
  head: Bytes;
  /** The number of voxels. */
  length: number;
  values: VoxelArray;
  /** The number of voxels in each run. */
  lengths: Uint32Array;
}

type VoxelArrayClass = new (length: number) => VoxelArray;

/** Packs an image. Null if the result would need more than `mostBytes`. */
export function packImage(image: QivWebImage, mostBytes: number): PackedImage | null {
  const { voxels } = image;
  const kind = voxels.constructor as VoxelArrayClass;
  const most = Math.floor(mostBytes / (voxels.BYTES_PER_ELEMENT + 4));
  let values = new kind(1024);
  let lengths = new Uint32Array(1024);
  let count = 0;
  for (let start = 0, end = 0; start < voxels.length; start = end) {
    const value = voxels[start];
    // NaN doesn't even equal itself.
    do end++;
    while (end < voxels.length && voxels[end] === value);
    if (count === most) return null;
    if (count === lengths.length) {
      const [shorter, before] = [values, lengths];
      values = new kind(2 * count);
      lengths = new Uint32Array(2 * count);
      values.set(shorter);
      lengths.set(before);
    }
    values[count] = value;
    lengths[count++] = end - start;
  }
  return {
    filename: image.getFilename(),
    head: image.serializeHead(),
    length: voxels.length,
    values: values.slice(0, count),
    lengths: lengths.slice(0, count),
  };
}

export function unpackImage({ filename, head, length, values, lengths }: PackedImage): QivWebImage {
  const voxels = new (values.constructor as VoxelArrayClass)(length);
  let start = 0;
  for (let run = 0; run < lengths.length; run++) {
    voxels.fill(values[run], start, (start += lengths[run]));
  }
  const image = new QivWebImage();
  image.takeParts(head, voxels);
  image.setFilename(filename);
  return image;
}
