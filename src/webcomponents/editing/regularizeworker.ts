/** A worker that regularizes one objectmap. */
import { reasonText } from "../../core/reasontext.js";
import type { Vec3, VoxelArray, VoxelTypeName } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { regularizeObjectmap } from "../../algorithms/filters/objectmapsmoothing.js";

export interface RegularizeSettings {
  /** The weight of neighbours with other labels. */
  smoothness: number;
  iterations: number;
  /** The labels are smooth enough when fewer voxels than this change, in per cent. */
  convergence: number;
}

export interface RegularizeJob extends RegularizeSettings {
  voxels: VoxelArray;
  type: VoxelTypeName;
  dimensions: number[];
  spacing: Vec3;
}

export type RegularizeAnswer = { labels: Int16Array<ArrayBuffer> } | { error: string };

addEventListener("message", ({ data: job }: MessageEvent<RegularizeJob>) => {
  try {
    const { type, dimensions, spacing, iterations, smoothness, convergence } = job;
    const objectmap = new QivWebImage();
    objectmap.createImage({ type, dimensions, spacing });
    objectmap.voxels.set(job.voxels);
    const output = regularizeObjectmap(objectmap, iterations, smoothness, convergence);
    const labels = output.voxels as Int16Array<ArrayBuffer>;
    postMessage({ labels } satisfies RegularizeAnswer, { transfer: [labels.buffer] });
  } catch (error) {
    postMessage({ error: reasonText(error) } satisfies RegularizeAnswer);
  }
});
