/*
 * Computes the pairwise correlations between the columns of a matrix, optionally weighted and
 * converted to z-scores. A run looks up the matrix and the weights, checks that they fit together
 * and leaves the calculation to the library.
 */
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { checkWeights } from "./sizechecks.js";

export class ComputeCorrelationModule extends BaseModule {
  override name = "computeCorrelation";

  override createDescription(): ModuleDescription {
    return {
      name: "Compute Correlation",
      description: "Computes the correlation matrix for an input matrix (pairwise) with weights",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Calculate",
      shortname: "cor",
      inputs: baseutils.getMatrixToMatrixInputs(true),
      outputs: baseutils.getMatrixToMatrixOutputs(),
      params: [
        {
          name: "Z-Score",
          description: "Convert correlations to z-score.",
          priority: 1,
          advanced: false,
          gui: "check",
          varname: "zscore",
          type: "boolean",
          default: true,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const zscore = this.parseBoolean(vals.zscore);
    return this.makeOutput(vals, (library) => {
      const series = this.getInput(QivWebMatrix);
      // Weights are optional, so they are looked up with findInput and may be absent, unlike the
      // series.
      const weights = this.findInput(QivWebMatrix, "weight");
      // The weights are checked against the number of rows, as each row is one point in time. This
      // comes before the library call, so weights that do not fit stop the run early.
      checkWeights(weights, series.getDimensions()[0]);
      // The library takes 0 in the place of a matrix when there are no weights.
      return library.computeCorrelationMatrixWASM(series, weights ?? 0, { zscore }, vals.debug);
    });
  }
}
