import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

const distance = (first: number[], second: number[]) =>
  first.reduce((sum, value, axis) => sum + Math.abs(value - second[axis]), 0);

/** Checks that two images have the same grid. Fails with an error that says how they differ. */
export function checkimages(
  image1: QivWebImage | null | undefined,
  image2: QivWebImage | null | undefined,
  checksameframes = false,
): boolean {
  if (!image1 || !image2) {
    console.log("null images in checkimages");
    return false;
  }
  const orientations = [image1, image2].map((image) => image.getOrientationName());
  if (orientations[0] !== orientations[1])
    throw new Error(
      `Cannot process images that have different orientations ${orientations.join(" vs ")}`,
    );
  const dimensions = [image1, image2].map((image) => image.getDimensions());
  const axes = checksameframes ? 4 : 3;
  if (distance(dimensions[0].slice(0, axes), dimensions[1]) > 0.01)
    throw new Error(
      `Cannot process images that have different dimensions ${dimensions.join(" vs ")}`,
    );
  const spacing = [image1, image2].map((image) => image.getSpacing());
  if (distance(spacing[0].slice(0, 3), spacing[1]) > 0.01)
    throw new Error(`Cannot process images that have different spacing ${spacing.join(" vs ")}`);
  return true;
}

/** The mean of each region of a label map over time. */
export interface RegionMeans {
  /** A row for each frame, with a column for each region from 1 to the highest. */
  means: number[][];
  /** The number of voxels in each region. A region without voxels has means of 0. */
  numvoxels: Int32Array;
}

/** Averages each frame over the regions of a label map. Labels are rounded down. */
export function roimean(input: QivWebImage, roi: QivWebImage): RegionMeans {
  try {
    checkimages(input, roi);
  } catch (error) {
    console.log((error as Error).message);
    throw error;
  }
  roi.computeIntensityRange();
  const [lowest, highest] = roi.getIntensityRange();
  if (highest > 999 || lowest < -3)
    throw new Error(
      `Bad ROI Image. It has largest value > 999 (max=${highest}) or min value <-3 ( min=${lowest})`,
    );
  if (highest < 0) throw new Error(`Bad ROI Image. Its largest value is ${highest}.`);
  const count = Math.floor(highest);
  const [x, y, z, frames] = input.getDimensions();
  const volsize = x * y * z;
  console.log(
    `+++++ Computing ROI: volsize=${volsize} numrois=${count} numframes=${frames} range=${lowest}:${highest}`,
  );

  const numvoxels = new Int32Array(count);
  /** The indices of the voxels in regions, and the columns of their regions. */
  const places: number[] = [];
  const columns: number[] = [];
  const labels = Float32Array.from(roi.voxels.subarray(0, volsize));
  labels.forEach((label, voxel) => {
    if (!(label >= 1)) return;
    const column = Math.floor(label) - 1;
    numvoxels[column]++;
    places.push(voxel);
    columns.push(column);
  });

  const means = Array.from({ length: frames }, (_, frame) => {
    const volume = input.voxels.subarray(frame * volsize, (frame + 1) * volsize);
    const sums = new Float64Array(count);
    for (let i = 0; i < places.length; i++) sums[columns[i]] += volume[places[i]];
    return Array.from(sums, (sum, column) => (numvoxels[column] ? sum / numvoxels[column] : 0));
  });
  return { means, numvoxels };
}
