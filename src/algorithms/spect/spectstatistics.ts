/** Makes two SPECT scans of a patient comparable, and finds where they differ. */
import type { Vec3, VoxelArray } from "../../core/types.js";
import { forEachBlock } from "../../core/voxelblocks.js";
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { clusterFilter, createClusterNumberImage } from "../filters/clusters.js";

const isSameGrid = (image: QivWebImage, other: QivWebImage) => {
  const dimensions = other.getDimensions();
  return [0, 1, 2].every((axis) => image.getDimensions()[axis] === dimensions[axis]);
};

/**
 * Combines two images voxel by voxel into a new float image. `combine` changes `values` with the
 * help of `others`. Frames that one image lacks are left out.
 */
function combineWith(
  image: QivWebImage,
  other: QivWebImage,
  combine: (values: Float64Array, others: Float64Array) => void,
): QivWebImage {
  const output = deriveImage(image, { type: "float" });
  if (!isSameGrid(image, other))
    throw new Error(
      `Cannot mask image, as mask and image have different dimensions ` +
        `${image.getDimensions()} vs ${other.getDimensions()}`,
    );
  const shared = Math.min(image.voxels.length, other.voxels.length);
  forEachBlock(
    [image.voxels.subarray(0, shared), other.voxels.subarray(0, shared)],
    ([values, others], start) => {
      combine(values, others);
      output.voxels.set(values, start);
    },
  );
  return output;
}

/** Keeps the voxels where the mask is above 0, and sets the others to 0. */
export function maskImage(image: QivWebImage, mask: QivWebImage): QivWebImage {
  return combineWith(image, mask, (values, marks) => {
    for (let i = 0; i < values.length; i++) if (!(marks[i] > 0)) values[i] = 0;
  });
}

/** Multiplies two images voxel by voxel. Frames that `image2` lacks become 0. */
export function multiplyImages(image1: QivWebImage, image2: QivWebImage): QivWebImage {
  return combineWith(image1, image2, (values, factors) => {
    for (let i = 0; i < values.length; i++) values[i] *= factors[i];
  });
}

function meanAbove(voxels: VoxelArray, limit: number): number {
  let sum = 0;
  let count = 0;
  forEachBlock([voxels], ([values]) => {
    for (let i = 0; i < values.length; i++) {
      if (!(values[i] > limit)) continue;
      sum += values[i];
      count++;
    }
  });
  return sum / count;
}

function meanOf(voxels: VoxelArray): number {
  let sum = 0;
  forEachBlock([voxels], ([values]) => {
    for (let i = 0; i < values.length; i++) sum += values[i];
  });
  return sum / voxels.length;
}

/**
 * Scales a scan so that the mean of its brain is 50, and then sets everything up to 40 to 0. Voxels
 * belong to the brain if they are brighter than an eighth of the mean of the whole image.
 */
export function spectNormalize(image: QivWebImage): QivWebImage {
  const output = forgetIntensities(deriveImage(image, { type: "float" }));
  const scale = 50 / meanAbove(image.voxels, meanOf(image.voxels) / 8);
  forEachBlock([image.voxels], ([values], start) => {
    for (let i = 0; i < values.length; i++) {
      const value = values[i] * scale;
      values[i] = value > 40 ? value : 0;
    }
    output.voxels.set(values, start);
  });
  return output;
}

/**
 * For each voxel, how much the difference of two scans deviates from the mean difference in healthy
 * people, in standard deviations. It is 0 where either scan or the deviation is not above 0.
 */
export function spectTmap(
  ictal: QivWebImage,
  interictal: QivWebImage,
  templatesigma: QivWebImage,
  templatemean: QivWebImage | null = null,
): QivWebImage {
  const images = [ictal, interictal, templatesigma, ...(templatemean ? [templatemean] : [])];
  if (!images.every((image) => isSameGrid(ictal, image)))
    throw new Error(
      `Cannot process spect images that have different dimensions ${ictal.getDimensions()} vs ` +
        `${interictal.getDimensions()} vs template=${templatesigma.getDimensions()},` +
        `${(templatemean ?? templatesigma).getDimensions()}`,
    );
  const output = forgetIntensities(deriveImage(templatesigma, { type: "float" }));
  const shared = Math.min(...images.map(({ voxels }) => voxels.length));
  const voxels = images.map((image) => image.voxels.subarray(0, shared));
  forEachBlock(voxels, ([during, between, sigma, mean], start) => {
    for (let i = 0; i < sigma.length; i++) {
      const isKnown = sigma[i] > 0 && during[i] > 0 && between[i] > 0;
      sigma[i] = isKnown ? (during[i] - between[i] - (mean ? mean[i] : 0)) / sigma[i] : 0;
    }
    output.voxels.set(sigma, start);
  });
  return output;
}

/** The known significance levels, each with its t value at 13 degrees of freedom. */
const levels = [
  { level: 0.01, threshold: 2.64951 },
  { level: 0.005, threshold: 3.00977 },
  { level: 0.001, threshold: 3.85352 },
];
const otherLevel = { level: 0.05, threshold: 1.76885 };

/**
 * The smoothness of the scans along x, y and z: the voxels in a resolution element (resel), and the
 * reciprocals of its sides, as given by the method.
 */
const reselVolume = 8.6 * 8.3 * 9.15;
const [fx, fy, fz] = [0.11627907, 0.120481928, 0.109289617];

/** The expected Euler characteristic of a t field above a threshold, for 0 to 3 dimensions. */
function eulerDensities(level: number, t: number): number[] {
  const q = (1 + t ** 2 / 13) ** -6;
  return [level, 0.265 * q, 0.1727 * t * q, 0.1169 * q * ((12 * t ** 2) / 13 - 1)];
}

/**
 * The number of clusters that are expected by chance. It depends on the size and shape of the part
 * of the map that isn't 0.
 */
function spectComputeExpectedNumberOfClusters(tmap: QivWebImage, eulerDensity: number[]): number {
  const [x, y, z] = tmap.getDimensions();
  const inside = new Uint8Array(x * y * z);
  forEachBlock([tmap.voxels.subarray(0, inside.length)], ([values], start) => {
    for (let i = 0; i < values.length; i++) inside[start + i] = Number(values[i] !== 0);
  });

  // Voxels, edges between neighbours, faces of four and cubes of eight.
  let [V, Ex, Ey, Ez, Fxy, Fyz, Fxz, C] = [0, 0, 0, 0, 0, 0, 0, 0];
  const [dy, dz] = [x, x * y];
  for (let k = 0; k < z - 1; k++)
    for (let j = 0; j < y - 1; j++)
      for (let i = 0, n = j * dy + k * dz; i < x - 1; i++, n++) {
        if (!inside[n]) continue;
        const ex = inside[n + 1];
        const ey = inside[n + dy];
        const ez = inside[n + dz];
        const fxy = ex & ey & inside[n + 1 + dy];
        const fyz = ey & ez & inside[n + dy + dz];
        const fxz = ex & ez & inside[n + 1 + dz];
        V++;
        Ex += ex;
        Ey += ey;
        Ez += ez;
        Fxy += fxy;
        Fyz += fyz;
        Fxz += fxz;
        C += fxy & fyz & fxz & inside[n + 1 + dy + dz];
      }

  const resels = [
    V - Ex - Ey - Ez + Fxy + Fxz + Fyz - C,
    (Ex - Fxy - Fxz + C) * fx + (Ey - Fxy - Fyz + C) * fy + (Ez - Fyz - Fxz + C) * fz,
    (Fxy - C) * fx * fy + (Fxz - C) * fx * fz + (Fyz - C) * fy * fz,
    C * fx * fy * fz,
  ];
  return resels.reduce((sum, count, dimension) => sum + count * eulerDensity[dimension], 0);
}

/** A cluster of voxels in which two scans differ more than by chance. */
export interface SpectCluster {
  /**
   * The cluster's row in a table. Index, place, size, peak and both p-values are separated by tabs.
   */
  string: string;
  /** The cluster's number, from 1, in the order in which they were found. */
  index: number;
  /** The number of voxels. */
  size: number;
  /** The voxel with the highest peak. */
  coords: Vec3;
  clusterPvalue: number;
  /** The p-value, corrected for the many places where a cluster could have been. */
  correctPvalue: number;
  /** The t value at the peak; negative where the scan is darker. */
  maxt: number;
}

/** Finds the index and the absolute value of the strongest voxel in each cluster. */
function findPeaks(tmap: QivWebImage, clusters: QivWebImage, count: number) {
  const [x, y, z] = tmap.getDimensions();
  const peaks = Array.from({ length: count }, () => ({ voxel: 0, value: 0 }));
  const volumes = [tmap, clusters].map(({ voxels }) => voxels.subarray(0, x * y * z));
  forEachBlock(volumes, ([values, marks], start) => {
    for (let i = 0; i < values.length; i++) {
      if (marks[i] < 1) continue;
      const peak = peaks[marks[i]];
      const value = Math.abs(values[i]);
      if (value > peak.value) Object.assign(peak, { voxel: start + i, value });
    }
  });
  return peaks;
}

/**
 * Finds clusters in the first volume of a t-map. With `positive`, voxels must be above the
 * threshold of a significance level, else below its negative. The levels are 0.01, 0.005 and 0.001;
 * other numbers mean 0.05. `image` keeps clusters of at least `extent` voxels. `stats` lists only
 * larger ones, the largest first.
 */
export function processDiffSPECTImageTmap(
  tmapimage: QivWebImage,
  sigThr: number,
  extent: number,
  positive: boolean,
): { image: QivWebImage; stats: SpectCluster[] } {
  const { level, threshold } =
    levels.find((known) => Math.abs(sigThr - known.level) < 0.001) ?? otherLevel;
  console.log(`+++++ thresholding using tscore=${threshold}( pvalue =${level})`);
  const densities = eulerDensities(level, threshold);
  const expectedResels = level / densities[3];
  const expectedClusters = spectComputeExpectedNumberOfClusters(tmapimage, densities);

  const oneSided = deriveImage(tmapimage);
  const [x, y, z] = tmapimage.getDimensions();
  forEachBlock([tmapimage.voxels.subarray(0, x * y * z)], ([values], start) => {
    for (let i = 0; i < values.length; i++)
      if (positive ? values[i] < 0 : values[i] > 0) values[i] = 0;
    oneSided.voxels.set(values, start);
  });
  const clusters = createClusterNumberImage(oneSided, threshold, true);
  const image = clusterFilter(oneSided, clusters, extent);

  const stats: SpectCluster[] = [];
  const { clusterhist, clusterimage, numclusters } = clusters;
  const peaks = findPeaks(tmapimage, clusterimage, numclusters);
  for (let cluster = 1; cluster < numclusters; cluster++) {
    const size = clusterhist[cluster];
    if (size <= extent) continue;
    const { voxel, value } = peaks[cluster];
    const row = Math.floor(voxel / x);
    const coords: Vec3 = [voxel % x, row % y, Math.floor(row / y)];
    const resels = size / reselVolume;
    const clusterPvalue = Math.exp(-(((1.3378 / expectedResels) * resels) ** (2 / 3)));
    const correctPvalue = 1 - Math.exp(-expectedClusters * clusterPvalue);
    const index = stats.length + 1;
    const maxt = positive ? value : -value;
    const pvalues = [clusterPvalue, correctPvalue].map((p) => p.toFixed(12));
    const string = [index, ...coords, size, value.toFixed(4), ...pvalues].join("\t");
    stats.push({ string, index, size, coords, clusterPvalue, correctPvalue, maxt });
  }
  stats.sort((first, second) => second.size - first.size);
  return { image, stats };
}
