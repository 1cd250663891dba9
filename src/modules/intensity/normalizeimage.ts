/*
 * Stretches the intensities between two points of the histogram to the range from 0 to a chosen
 * maximum. The module only describes and parses the parameters: the library's filter does the work
 * inside the callback given to makeOutput.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";

export class NormalizeImageModule extends BaseModule {
  override name = "normalizeImage";

  /**
   * Low and High are fractions, so 0.02 means 2%. Their sliders don't overlap, 0 to 0.7 and 0.75
   * to 1, which keeps Low below High in a panel.
   */
  override createDescription(): ModuleDescription {
    return {
      name: "Normalize",
      description:
        "This element will normalize an image by thresholding below low threshold and saturating above high",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "nrm",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Low",
          description: "The percentage of the cumulative histogram to threshold below",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "perlow",
          type: "float",
          default: 0.02,
          low: 0.0,
          high: 0.7,
        },
        {
          name: "High",
          description: "The percentage of the cumulative histogram to saturate above",
          priority: 2,
          advanced: false,
          gui: "slider",
          varname: "perhigh",
          type: "float",
          default: 0.98,
          low: 0.75,
          high: 1.0,
        },
        {
          name: "Max Value",
          description: "Maximum value for the normalized image",
          priority: 3,
          advanced: false,
          gui: "slider",
          varname: "maxval",
          type: "int",
          default: 255,
          low: 16,
          high: 255,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // With the bounds 0 and 1 and the maximum 62, an image from -10 to 300 is multiplied by 62 /
    // 310 = 0.2 after its minimum is taken off, so 20 becomes 6.
    const parameters = {
      perlow: this.parseNumber(vals.perlow),
      perhigh: this.parseNumber(vals.perhigh),
      outmaxvalue: this.parseInteger(vals.maxval),
    };
    const debug = this.parseBoolean(vals.debug);
    // The new values depend on the histogram, so the header's old slope and intercept no longer
    // turn them into the units of the input.
    return this.makeOutput(vals, (library) =>
      forgetIntensities(library.normalizeImageWASM(this.getInput(QivWebImage), parameters, debug)),
    );
  }
}
