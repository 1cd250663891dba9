/*
 * Starts a fresh worker for one job and turns its single answer into a promise, which resolves
 * with the labels or rejects with the error text.
 */
import type { Vec3, VoxelArray } from "../../core/types.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { RegularizeAnswer, RegularizeJob, RegularizeSettings } from "./regularizeworker.js";

/**
 * Smooths the labels of an objectmap in a worker, since a large one takes minutes. Gives the new
 * labels of all voxels.
 */
export async function regularizeInBackground(
  objectmap: QivWebImage,
  settings: RegularizeSettings,
): Promise<VoxelArray> {
  const worker = new Worker(new URL("./regularizeworker.ts", import.meta.url), { type: "module" });
  try {
    // The `await` matters: without it, `finally` would terminate the worker before it could
    // answer.
    return await new Promise((resolve, reject) => {
      // Covers a script that fails to load or throws outside its own `try`. No answer arrives
      // then, so the promise would otherwise stay pending.
      worker.onerror = ({ message }) => reject(new Error(message || "The worker has stopped."));
      worker.onmessage = ({ data }: MessageEvent<RegularizeAnswer>) => {
        if ("labels" in data) resolve(data.labels);
        else reject(new Error(data.error));
      };
      const job: RegularizeJob = {
        ...settings,
        voxels: objectmap.voxels,
        type: objectmap.getDataType(),
        dimensions: objectmap.getDimensions(),
        spacing: objectmap.getSpacing().slice(0, 3) as Vec3,
      };
      worker.postMessage(job);
    });
  } finally {
    worker.terminate();
  }
}
