import { decode } from "fast-png";
import { DIMENSIONS } from "../../coreweb/qivweb_mni2talbase.js";

const [sizeX, sizeY, sizeZ] = DIMENSIONS;

/**
 * The colours of the brain template's voxels, read from a picture that has all axial slices side by
 * side. Such pictures are wider than a canvas may be, and a canvas could change their colours.
 */
export class BrainMosaic {
  private readonly values: ArrayLike<number>;
  private readonly channels: number;
  private readonly palette: number[][] | undefined;

  /** Reads a PNG file. */
  constructor(file: Uint8Array) {
    const { width, height, data, channels, depth, palette } = decode(file);
    if (width !== sizeX * sizeZ || height !== sizeY || depth !== 8)
      throw new Error(`The picture has ${width} × ${height} pixels of ${depth} bits.`);
    this.values = data;
    this.channels = channels;
    this.palette = palette;
  }

  /** Copies red, green and blue of a voxel, given by its slice indices, to `target`. */
  copyColor(x: number, y: number, z: number, target: Uint8ClampedArray, start = 0): void {
    const place = this.channels * ((y * sizeZ + z) * sizeX + x);
    const { values, palette } = this;
    const isGrey = this.channels < 3;
    for (let part = 0; part < 3; part++) {
      const value = values[isGrey ? place : place + part];
      target[start + part] = palette ? (palette[value]?.[part] ?? 0) : value;
    }
  }
}
