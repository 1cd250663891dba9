import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import type { ProcessingLibrary } from "../framework/basemodule.js";
import { checkRegressors, checkWeights } from "./sizechecks.js";

/** What the regressors don't explain of the series; without any regressor that is all of it. */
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
