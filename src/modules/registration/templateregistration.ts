import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import type { BaseModule, ParameterValues } from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { startFromHeaders } from "./registrationstart.js";

/**
 * Finds the affine transformation from a head to the template. `vals` are the values of a module with
 * the parameters of `getTemplateSearchParams`. The processing library must have started.
 */
export function registerToTemplate(
  module: BaseModule,
  vals: ParameterValues,
  image: QivWebImage,
  template: QivWebImage,
  smoothing: number,
): QivWebLinearTransformation {
  const { initial, ...start } = startFromHeaders(image, template);
  const parameters = {
    intscale: 1,
    numbins: 64,
    levels: module.parseInteger(vals.levels),
    ...start,
    smoothing,
    optimization: baseutils.getOptimizationCode("ConjugateGradient"),
    stepsize: 1.0,
    metric: baseutils.getMetricCode("NMI"),
    steps: 1,
    iterations: module.parseInteger(vals.iterations),
    mode: baseutils.getLinearModeCode("Affine"),
    resolution: module.parseNumber(vals.resolution),
    normalize: true,
    debug: true,
    return_vector: false,
  };
  const debug = module.parseBoolean(vals.debug);
  return dovozavadi_wrapper.runLinearRegistrationWASM(image, template, initial, parameters, debug);
}
