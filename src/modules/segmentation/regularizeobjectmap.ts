/*
 * Smooths the labels of an object map with a Markov random field, so that neighbouring voxels tend
 * to agree. The parameters come from getMarkovParams, and a run parses them and passes them to the
 * library with the image.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getMarkovParams } from "./markovparams.js";

export class RegularizeObjectmapModule extends BaseModule {
  override name = "regularizeObjectmap";

  override createDescription(): ModuleDescription {
    // No prefix is given, so the shared parameters are named "convergence" and "iterations", the
    // names read on a run. Smoothness starts at 2.0 and cannot be set below 1.0 with the slider,
    // so some smoothing is part of each ordinary run.
    return {
      name: "Regularize Objectmap ",
      description: "Performs Objectmap regularization",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Smooth",
      shortname: "reg",
      inputs: baseutils.getImageToImageInputs(
        "The binary mask to be regularized",
        "viewer1",
        "overlay",
      ),
      outputs: baseutils.getImageToImageOutputs("The output mask", "viewer1", "overlay"),
      params: [
        ...getMarkovParams({ default: 2.0, low: 1.0, high: 32.0 }),
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const parameters = {
      smoothness: this.parseNumber(vals.smoothness),
      convergence: this.parseNumber(vals.convergence),
      iterations: this.parseInteger(vals.iterations),
      internaliterations: this.parseInteger(vals.internaliterations),
    };
    return this.makeOutput(vals, (library) =>
      library.regularizeObjectmapWASM(this.getInput(QivWebImage), parameters, vals.debug),
    );
  }
}
