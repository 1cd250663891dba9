/**
 * The grid that all images of the system share: RAS with voxels of 1 mm. Its data are in flat
 * arrays in which x varies fastest.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { templateOrigin, templateSize } from "../../src/core/braintemplate.js";
import type { VoxelArray } from "../../src/core/types.js";
import { smoothImage } from "../../src/algorithms/filters/gaussiansmoothing.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";

export const [size, origin] = [templateSize, templateOrigin];
export const voxelCount = size[0] * size[1] * size[2];

export type SampleInMm = (x: number, y: number, z: number) => number;

/**
 * Reads a template on any grid that is parallel to the axes. Gives a function for the voxel nearest
 * to a place; 0 outside.
 */
export async function readTemplate(path: string): Promise<SampleInMm> {
  const template = new QivWebImage();
  await template.load(path, "None");
  const { voxels } = template;
  const [countX, countY, countZ] = template.getDimensions();
  const { srow_x, srow_y, srow_z } = template.getHeader().struct;
  return (x, y, z) => {
    const i = Math.round((x - srow_x[3]) / srow_x[0]);
    const j = Math.round((y - srow_y[3]) / srow_y[1]);
    const k = Math.round((z - srow_z[3]) / srow_z[2]);
    if (i < 0 || j < 0 || k < 0 || i >= countX || j >= countY || k >= countZ) return 0;
    return voxels[i + countX * (j + countY * k)];
  };
}

export function forEachVoxel(
  visit: (place: number, x: number, y: number, z: number) => void,
): void {
  let place = 0;
  for (let k = 0; k < size[2]; k++)
    for (let j = 0; j < size[1]; j++)
      for (let i = 0; i < size[0]; i++) visit(place++, i - origin[0], j - origin[1], k - origin[2]);
}

/** Fills the grid with the values of a function: whole numbers from 0 to 255. */
export function fillGrid(valueAt: SampleInMm): Uint8Array {
  const voxels = new Uint8Array(voxelCount);
  forEachVoxel((place, x, y, z) => (voxels[place] = valueAt(x, y, z)));
  return voxels;
}

/** Keeps every second voxel along each axis, which gives 91 × 109 × 91 voxels of 2 mm. */
export function halved<Voxels extends VoxelArray>(voxels: Voxels): Voxels {
  const [x, y, z] = size.map((count) => Math.ceil(count / 2));
  const result = voxels.slice(0, x * y * z) as Voxels;
  let place = 0;
  for (let k = 0; k < size[2]; k += 2)
    for (let j = 0; j < size[1]; j += 2)
      for (let i = 0; i < size[0]; i += 2)
        result[place++] = voxels[i + size[0] * (j + size[1] * k)];
  return result;
}

/** Blurs voxels with a Gaussian. `sigma` is its standard deviation in voxels. */
export function blur(voxels: VoxelArray, sigma: number): Float32Array {
  const image = toImage(voxels);
  return smoothImage(image, [sigma, sigma, sigma], false, 3).voxels as Float32Array;
}

function toImage(voxels: VoxelArray): QivWebImage {
  const types = { Uint8Array: "uchar", Int16Array: "short", Float32Array: "float" };
  const type = types[voxels.constructor.name as keyof typeof types];
  const isWhole = voxels.length % voxelCount === 0;
  const spacing = isWhole ? 1 : 2;
  const dimensions = size.map((count) => Math.ceil(count / spacing));
  const image = new QivWebImage();
  const numframes = isWhole ? voxels.length / voxelCount : 1;
  image.createImage({ type, dimensions, spacing: [spacing, spacing, spacing], numframes });
  const { struct } = image.getHeader();
  [struct.srow_x[3], struct.srow_y[3], struct.srow_z[3]] = origin.map((offset) => -offset);
  /** The code for MNI coordinates. */
  struct.sform_code = 4;
  image.voxels.set(voxels);
  return image;
}

/** The texts in a header. Some programs store names of folders and people there. */
function textsOf(image: QivWebImage): string {
  const { data_type, db_name, descrip, aux_file } = image.getHeader().struct;
  return [data_type, db_name, descrip, aux_file].join("\n");
}

/**
 * Saves voxels on the common grid, of 1 mm or `halved`. A file that already has these voxels is not
 * changed, as every version stays in the repository's history.
 */
export async function saveImage(
  folder: string,
  name: string,
  voxels: VoxelArray,
  history: string,
): Promise<void> {
  const image = toImage(voxels);
  const path = join(folder, name);
  if (existsSync(path)) {
    const present = new QivWebImage();
    await present.load(path, "None");
    const isSame =
      present.hasSameSizeAndOrientation(image) &&
      present.computeHash() === image.computeHash() &&
      textsOf(present) === textsOf(image);
    if (isSame) return;
  }
  image.setCommentList([{ Import: history }]);
  writeFileSync(path, gzipSync(image.serializeToNII(), { level: 9 }));
  console.log(`made ${name}`);
}
