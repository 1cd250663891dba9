/** Algorithms on label maps and statistical maps that run in script. */
export { clusterFilter, createClusterNumberImage, type ClusterRecord } from "./clusters.js";
