/**
 * Checks that weights and regressors fit their series. The processing library would only say that
 * it fails.
 */
import type { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";

/** There must be one weight for each frame, or none at all. */
export function checkWeights(weights: QivWebMatrix | null, frames: number): void {
  const count = weights?.getDataArray().length ?? frames;
  if (count !== frames)
    throw new Error(`There must be one weight for each of the ${frames} frames, not ${count}.`);
}

export function checkRegressors(regressors: QivWebMatrix, frames: number): void {
  const [rows] = regressors.getDimensions();
  if (rows !== frames)
    throw new Error(
      `There must be one row of regressors for each of the ${frames} frames, not ${rows}.`,
    );
}
