/*
 * Removes the average signal from a time series matrix by a call to the processing library, with
 * an optional weight for each frame.
 */
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { checkWeights } from "./sizechecks.js";

export class WeightedRegressGlobalModule extends BaseModule {
  override name = "regressGlobal";

  override createDescription(): ModuleDescription {
    return {
      name: "Regress Global Signal",
      description:
        "Regresses the global signal (average) from a time series with the option to specify a weight matrix",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Regress",
      shortname: "glb",
      inputs: baseutils.getMatrixToMatrixInputs(true),
      outputs: baseutils.getMatrixToMatrixOutputs(),
      params: [baseutils.getDebugParam()],
    };
  }

  /**
   * Rows are frames, so the number of weights is compared with the first dimension before the
   * library runs. Without a weight input, `findInput` gives null, which passes the check and
   * reaches the library as 0.
   */
  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    return this.makeOutput(vals, (library) => {
      const series = this.getInput(QivWebMatrix);
      const weights = this.findInput(QivWebMatrix, "weight");
      checkWeights(weights, series.getDimensions()[0]);
      return library.weightedRegressGlobalSignalWASM(series, weights ?? 0, vals.debug);
    });
  }
}
