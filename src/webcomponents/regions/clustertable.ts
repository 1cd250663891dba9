import type { Vec3 } from "../../core/types.js";
import { forEachBlock } from "../../core/voxelblocks.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ClusterRecord } from "../../algorithms/filters/clusters.js";
import type { SignChoice } from "../colors/colormapsettings.js";

export interface ClusterRow {
  /** The number of the cluster's voxels. */
  size: number;
  /** The voxel indices of the overlay's strongest value in the cluster. */
  peak: Vec3;
  /** The overlay's value at the peak. */
  value: number;
}

/** Finds the strongest voxel of each cluster. Its index is −1 if no value has the chosen sign. */
function findPeaks(
  { clusterimage, numclusters }: ClusterRecord,
  overlay: QivWebImage,
  sign: SignChoice,
): { places: Int32Array; values: Float64Array } {
  const places = new Int32Array(numclusters).fill(-1);
  const strengths = new Float64Array(numclusters);
  const values = new Float64Array(numclusters);
  const isBoth = sign === "Both";
  const direction = sign === "Negative" ? -1 : 1;
  const [x, y, z] = clusterimage.getDimensions();
  const volumes = [clusterimage, overlay].map((image) => image.voxels.subarray(0, x * y * z));
  forEachBlock(volumes, ([numbers, found], start) => {
    for (let i = 0; i < numbers.length; i++) {
      const cluster = numbers[i];
      if (cluster <= 0) continue;
      const value = found[i];
      const strength = isBoth ? Math.abs(value) : direction * value;
      if (!(strength > strengths[cluster])) continue;
      strengths[cluster] = strength;
      values[cluster] = value;
      places[cluster] = start + i;
    }
  });
  return { places, values };
}

/** The clusters with at least `smallest` voxels and a value of the chosen sign, largest first. */
export function listClusters(
  clusters: ClusterRecord,
  overlay: QivWebImage,
  smallest: number,
  sign: SignChoice,
): ClusterRow[] {
  const { places, values } = findPeaks(clusters, overlay, sign);
  const [width, height] = clusters.clusterimage.getDimensions();
  const rows: ClusterRow[] = [];
  places.forEach((place, cluster) => {
    const size = clusters.clusterhist[cluster];
    if (place < 0 || size < smallest) return;
    const row = Math.floor(place / width);
    const peak: Vec3 = [place % width, row % height, Math.floor(row / height)];
    rows.push({ size, peak, value: values[cluster] });
  });
  return rows.sort((a, b) => b.size - a.size);
}

/**
 * The table as a CSV file. `coordinates` are three numbers joined by commas, so they fill three
 * columns.
 */
export function clusterCSV(
  description: string,
  rows: readonly { coordinates: string; size: number; value: number }[],
): string {
  return [
    `,${description.replace(/[\r\n]+/g, " ")}`,
    "#, ,Coordinates of Peak, , Size (voxels), Value at Peak",
    ...rows.map(({ coordinates, size, value }, i) => `${i + 1},${coordinates},${size},${value}`),
  ].join("\n");
}
