import type { ColorMapping } from "../core/qiv_util.js";
import type { Vec3 } from "../core/types.js";
import { forEachBlock } from "../core/voxelblocks.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";

/** An intensity v becomes the byte nearest to (v − minintensity) · intensityscale. */
export interface ByteMapping {
  minintensity: number;
  intensityscale: number;
}

const smallTypes = ["uchar", "schar", "ushort", "sshort"];

/**
 * Spreads the image's range over the bytes. For an overlay with negative values, 0 is in their
 * middle.
 */
export function chooseByteMapping(image: QivWebImage, isoverlay: boolean): ByteMapping {
  const [low, high] = image.getIntensityRange();
  if (low === 0 && high <= 255 && smallTypes.includes(image.getDataType())) {
    return { minintensity: 0, intensityscale: 1 };
  }
  if (isoverlay && low < 0 && high > 0) {
    const limit = Math.max(high, -low);
    return { minintensity: -limit, intensityscale: 255 / (2 * limit) };
  }
  return { minintensity: low, intensityscale: high > low ? 255 / (high - low) : 1 };
}

/**
 * The first frame of an image as bytes. Infinite values become the ends of the range. `voxels` may
 * replace the image's own.
 */
export function makeVolumeBytes(
  image: QivWebImage,
  mapping: ByteMapping,
  voxels = image.voxels,
): Uint8ClampedArray<ArrayBuffer> {
  const { minintensity, intensityscale } = mapping;
  const [x, y, z] = image.getDimensions();
  const bytes = new Uint8ClampedArray(x * y * z);
  forEachBlock([voxels.subarray(0, bytes.length)], ([values], start) => {
    for (let i = 0; i < values.length; i++) {
      bytes[start + i] = Math.ceil((values[i] - minintensity) * intensityscale - 0.5);
    }
  });
  return bytes;
}

/**
 * The first frame of a label map as bytes: for each voxel, the place of its label's colour in the
 * palette.
 */
export function makeLabelBytes(
  image: QivWebImage,
  mapping: ColorMapping,
): Uint8ClampedArray<ArrayBuffer> {
  const [x, y, z] = image.getDimensions();
  const bytes = new Uint8ClampedArray(x * y * z);
  const voxels = mapping.voxels ?? image.voxels;
  forEachBlock([voxels.subarray(0, bytes.length)], ([values], start) => {
    for (let i = 0; i < values.length; i++) bytes[start + i] = mapping.entryOf(values[i]);
  });
  return bytes;
}

/**
 * The corners of the part that is shown, from 0 to 1 along each axis. `crop` holds the first and
 * last voxel index along i, j and k.
 */
export function cropBounds(crop: readonly number[], dimensions: Vec3): [low: Vec3, high: Vec3] {
  const bounds = dimensions.map((count, axis) => {
    if (count < 2) return [0, 1];
    const ends = [crop[2 * axis], crop[2 * axis + 1]].map((index) => index / (count - 1));
    return ends.sort((a, b) => a - b);
  });
  return [bounds.map(([low]) => low) as Vec3, bounds.map(([, high]) => high) as Vec3];
}
