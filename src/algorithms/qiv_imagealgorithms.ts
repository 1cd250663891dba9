/** Algorithms on label maps and statistical maps, under one name for scripts. */
export { clusterFilter, createClusterNumberImage, type ClusterRecord } from "./filters/clusters.js";
export { regularizeObjectmap } from "./filters/objectmapsmoothing.js";
export {
  maskImage,
  multiplyImages,
  processDiffSPECTImageTmap,
  spectNormalize,
  spectTmap,
  type SpectCluster,
} from "./spect/spectstatistics.js";
