/** Algorithms on label maps and statistical maps that run in script. */
export { clusterFilter, createClusterNumberImage, type ClusterRecord } from "./clusters.js";
export { regularizeObjectmap } from "./objectmapsmoothing.js";
export {
  maskImage,
  multiplyImages,
  processDiffSPECTImageTmap,
  spectNormalize,
  spectTmap,
  type SpectCluster,
} from "./spectstatistics.js";
