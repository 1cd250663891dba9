import type { QivWebImage } from "../dataobjects/qivweb_image.js";

export interface ClusterRecord {
  /** The number of each voxel's cluster from 1 on, or −1; only the first volume is filled. */
  clusterimage: QivWebImage;
  /** Voxels of each cluster, by its number. */
  clusterhist: number[];
  maxsize: number;
  /** The number that the next cluster would have had. */
  numclusters: number;
}

/**
 * Numbers the connected clusters of voxels whose absolute value reaches the threshold. A cluster
 * holds values of one sign. Voxels touch by their corners, or by their faces only.
 */
export function createClusterNumberImage(
  _input: QivWebImage,
  _threshold: number,
  _oneconnected = false,
): ClusterRecord {
  throw new Error("not built yet");
}

/** The first volume of an image, with zeros outside clusters of so many voxels and more. */
export function clusterFilter(
  _input: QivWebImage,
  _clusterOutput: ClusterRecord,
  _clustersizethreshold: number,
): QivWebImage {
  throw new Error("not built yet");
}
