/*
 * Removes from a time series matrix what the columns of a second matrix explain, with optional
 * weights. The module collects the inputs once `makeOutput` supplies the library, and leaves size
 * checks and the case of zero regressors to `removeRegressors`.
 */
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { removeRegressors } from "./regression.js";

export class WeightedRegressOutModule extends BaseModule {
  override name = "regressOut";

  override createDescription(): ModuleDescription {
    return {
      name: "Weighted Regress Out",
      description:
        "Regresses one time signal from another with the option to specify a weight matrix",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Regress",
      shortname: "rgr",
      inputs: [...baseutils.getMatrixToMatrixInputs(true), baseutils.getRegressorInput()],
      outputs: baseutils.getMatrixToMatrixOutputs(),
      params: [baseutils.getDebugParam()],
    };
  }

  /**
   * A missing regressor makes `getInput` fail, while `findInput` gives null for a missing weight,
   * which stands for no weighting.
   */
  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    return this.makeOutput(vals, (library) =>
      removeRegressors(
        library,
        this.getInput(QivWebMatrix),
        this.getInput(QivWebMatrix, "regressor"),
        this.findInput(QivWebMatrix, "weight"),
        this.parseBoolean(vals.debug),
      ),
    );
  }
}
