/*
 * Reduces a series of frames to one image by a statistic that the user picks. The description
 * offers the entries of `operations` as a dropdown, with "mean" as the default. The run hands the
 * input and the chosen entry to `reduceSeries`, whose result becomes the output.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { operations, reduceSeries } from "./framestatistics.js";

export class process4DImageModule extends BaseModule {
  override name = "process4DImage";

  /**
   * The dropdown and the permitted answers are both copied from `operations`, so an operation
   * added in `framestatistics.js` can be picked here without a change to this description.
   */
  override createDescription(): ModuleDescription {
    return {
      name: "Processs a 4D Image",
      description: "This algorithm computes the single frame from a 4D image",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "comb4d",
      inputs: baseutils.getImageToImageInputs("The image to be processed"),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Operation",
          description: "The operation to perform",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "operation",
          type: "string",
          default: "mean",
          fields: [...operations],
          restrictAnswer: [...operations],
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log(`oooo invoking: process4DImage ${JSON.stringify(vals)}`);
    this.outputs.output = reduceSeries(this.getInput(QivWebImage), vals.operation);
  }
}
