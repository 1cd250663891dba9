/*
 * Corrects uneven brightness slice by slice, along one axis or all three, or returns the estimated
 * field instead. The parameters are turned into the numbers and flags that the library's filter
 * takes, and the filter runs in the callback of makeOutput. What was asked for also decides
 * whether the output keeps the header's scale of intensities.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";

/**
 * The choices of the dropdown. Their order here doesn't matter to the library, as
 * directInvokeAlgorithm has its own list for the axis numbers.
 */
const axes = ["x", "y", "z", "triple"];

export class SliceBiasCorrectModule extends BaseModule {
  override name = "sliceBiasCorrect";

  override createDescription(): ModuleDescription {
    return {
      name: "Bias Field Correct",
      description:
        "Performs slice-based intensity inhomogeneity (bias field) correction on an image",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "slb",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Axis",
          description: "Which axis to correct along ('x', 'y', 'z', 'triple')",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "axis",
          type: "string",
          default: "z",
          fields: [...axes],
          restrictAnswer: [...axes],
        },
        {
          name: "Threshold",
          description:
            "This sets the threshold (percentage of max intensity), below which the image is masked",
          priority: 2,
          advanced: true,
          gui: "slider",
          varname: "threshold",
          type: "float",
          default: 0.05,
          low: 0.0,
          high: 0.5,
          step: 0.01,
        },
        {
          name: "Return Bias Field",
          description:
            "If false (default), this returns the the corrected image. Otherwise (true) it returns the estimated bias field.",
          priority: 3,
          advanced: true,
          gui: "check",
          varname: "returnbiasfield",
          type: "boolean",
          default: false,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The library takes the axis as a number: "y" gives 1. "triple" isn't in this list, so
    // findIndex gives -1, which becomes 3 below.
    const axis = ["x", "y", "z"].findIndex((name) => name === vals.axis);
    const parameters = {
      axis: axis < 0 ? 3 : axis,
      threshold: this.parseNumber(vals.threshold),
      returnbiasfield: this.parseBoolean(vals.returnbiasfield),
    };
    return this.makeOutput(vals, (library) => {
      const input = this.getInput(QivWebImage);
      const output = library.sliceBiasFieldCorrectImageWASM(input, parameters, vals.debug);
      // A corrected image still holds intensities in the input's units, so its header stays valid.
      // The bias field describes how the brightness varies, and the input's slope and intercept
      // don't apply to it.
      return parameters.returnbiasfield ? forgetIntensities(output) : output;
    });
  }
}
