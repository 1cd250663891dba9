import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import type { ProcessingLibrary } from "../framework/basemodule.js";
import { checkRegressors, checkWeights } from "./sizechecks.js";

/**
 * Removes from a series what the regressors explain. Without any regressor the series stays as it
 * is.
 */
export function removeRegressors(
  library: ProcessingLibrary,
  series: QivWebMatrix,
  regressors: QivWebMatrix,
  weights: QivWebMatrix | null,
  debug: unknown,
): QivWebMatrix {
  const [frames, columns] = series.getDimensions();
  checkWeights(weights, frames);
  checkRegressors(regressors, frames);
  if (regressors.getDimensions()[1] > 0)
    return library.weightedRegressOutWASM(series, regressors, weights ?? 0, debug);
  const copy = new QivWebMatrix();
  copy.allocate(frames, columns);
  copy.data.set(series.data);
  return copy;
}
