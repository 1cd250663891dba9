import { parseNRRD } from "../core/nrrd.js";
import * as tiff2 from "../core/tiff2.js";
import { rangeOf } from "../core/voxelblocks.js";
import type { Dimensions, OrientationRequest } from "../core/types.js";

/** An image from a microscope's file. */
export interface ImportedStack {
  dimensions: Dimensions;
  type: "ushort" | "sshort" | "uchar";
  /** The matrix from voxel indices to millimetres, as rows for x, y and z. */
  affine: [x: number[], y: number[], z: number[]];
  voxels: Uint8Array | Uint16Array | Int16Array;
}

/** The size of a pixel in millimetres, for files that don't tell it. */
const usualPixelSize = 0.025;

function pixelSize(resolution: number | undefined): number {
  return resolution && Number.isFinite(resolution) ? resolution : usualPixelSize;
}

const mostBrightness = 65535;

/**
 * Turns floats into 16-bit numbers. Values from 0 to 1 are scaled to the whole range; others are
 * only rounded.
 */
function toWholeNumbers(values: Float32Array): Uint16Array {
  const [min, max] = rangeOf(values);
  if (min < 0 || max > mostBrightness) {
    throw new Error(
      `The values of this TIFF file, ${min} to ${max}, don't fit into 16 bits. ` +
        `Please save it with values from 0 to 1 or from 0 to ${mostBrightness}.`,
    );
  }
  const factor = max <= 1 ? mostBrightness : 1;
  return Uint16Array.from(values, (value) => Math.round(value * factor));
}

/**
 * Reads the pages of a TIFF file as frames. The pages are taken as LPS. For RAS, each page is
 * rotated by 180 degrees in its plane. The resolution fields are taken as the pixel size itself.
 */
export function importTIFF(
  file: Uint8Array,
  orientation: OrientationRequest,
  frames = tiff2.pageCount(file),
): ImportedStack {
  const decoder = tiff2.newobject(file);
  decoder.decodeHeader();
  const first = decoder.decodeIFD();
  const { width = 0, height = 0, size } = first;
  const isSigned = first.data instanceof Int16Array;
  const isFloat = first.data instanceof Float32Array;
  if (frames * first.data.byteLength > file.length)
    throw new RangeError(`The ${frames} pages of this TIFF file are larger than the file.`);

  const values = new (isFloat ? Float32Array : isSigned ? Int16Array : Uint16Array)(frames * size);
  const isRAS = orientation === "RAS";
  for (let frame = 0; frame < frames; frame++) {
    const page = frame === 0 ? first : decoder.decodeIFD();
    if (page.width !== width || page.height !== height)
      throw new Error(`Page ${frame + 1} of this TIFF file differs in size from the first.`);
    if (page.data.constructor !== first.data.constructor)
      throw new Error(
        `Page ${frame + 1} of this TIFF file has another number format than the first.`,
      );
    const target = values.subarray(frame * size, (frame + 1) * size);
    target.set(page.data);
    if (isRAS) target.reverse();
  }

  const voxels = values instanceof Float32Array ? toWholeNumbers(values) : values;
  const sign = isRAS ? 1 : -1;
  return {
    dimensions: [width, height, 1, frames, 1],
    type: isSigned ? "sshort" : "ushort",
    affine: [
      [sign * pixelSize(first.xResolution), 0, 0, 0],
      [0, sign * pixelSize(first.yResolution), 0, 0],
      [0, 0, 1, 0],
    ],
    voxels,
  };
}

const byteTypes = ["uchar", "unsigned char", "uint8", "uint8_t"];

/**
 * Reads an NRRD file of a microscope. Its axes run to anterior, left and inferior. The caller
 * reorders the voxels if needed.
 */
export function importNRRD(file: Uint8Array): ImportedStack {
  const { version, type, encoding, sizes, spaceDirections, data } = parseNRRD(file);
  if (version !== 4 || !byteTypes.includes(type) || encoding !== "raw")
    throw new Error("Not Microscope NRRD ");
  const [x, y, z] = sizes;
  const [sx, sy, sz] = [0, 1, 2].map((axis) => spaceDirections[axis]?.[axis]);
  const isVolume = [x, y, z].every((size) => Number.isInteger(size) && size > 0);
  if (!(isVolume && sx && sy && sz))
    throw new Error("This NRRD file does not describe three axes in space.");
  const count = x * y * z;
  if (count > data.length)
    throw new RangeError(`This NRRD file holds ${data.length} of its ${count} voxels.`);

  return {
    dimensions: [x, y, z, 1, 1],
    type: "uchar",
    affine: [
      [0, -sx, 0, 0],
      [sy, 0, 0, 0],
      [0, 0, -sz, 0],
    ],
    voxels: new Uint8Array(data.subarray(0, count)),
  };
}
