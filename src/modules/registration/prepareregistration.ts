/*
 * Runs the library's preparation of an image as a step of its own. The description offers the
 * settings, `fitParameters` fits the frame slider to the chosen image, and `directInvokeAlgorithm`
 * checks the frame again, because values can also come from callers without a panel. The wanted
 * frame is cut out before the library is called, so the library gets one frame however long the
 * series is.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { imageExtractFrame } from "../../algorithms/filters/frameextraction.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterChange,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";

/** Prepares an image as registrations do before they compare it with another one. */
export class PrepareRegistrationModule extends BaseModule {
  override name = "prepareRegistration";

  override createDescription(): ModuleDescription {
    // The list is used twice. `restrictAnswer` gets a copy, so a change to one of the two leaves
    // the other as it is.
    const bins = [16, 32, 64, 128, 256, 512, 1024];
    return {
      name: "Prepare Registration",
      description:
        "Prepares an image for registration by extracting a frame from the image then smoothing, resampling, and normalizing it.",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "prp",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Number of Bins",
          description: "Number of bins in histogram",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "numbins",
          type: "int",
          default: 64,
          fields: bins,
          restrictAnswer: [...bins],
        },
        {
          name: "Normalize",
          description: "Perform intensity normalization using the cumulative histogram",
          priority: 2,
          advanced: true,
          gui: "check",
          varname: "normal",
          type: "boolean",
          default: true,
        },
        {
          name: "Resolution Factor",
          description:
            "Factor to shrink the resolution (increase the spacing) of the output image relative to the input",
          priority: 3,
          advanced: false,
          gui: "slider",
          varname: "resolution",
          type: "float",
          default: 2.0,
          low: 1.0,
          high: 6.0,
          step: 0.25,
        },
        {
          name: "Smoothing",
          description:
            "Amount of smoothing to perform (values of 0 or less will perform no smoothing)",
          priority: 4,
          advanced: false,
          gui: "slider",
          varname: "sigma",
          type: "float",
          default: 1.0,
          low: 0.0,
          high: 5.0,
        },
        {
          name: "Int Scale",
          description: "Determines the maximum value of the normalized image",
          priority: 5,
          advanced: true,
          gui: "slider",
          varname: "intscale",
          type: "int",
          default: 1,
          low: 1,
          high: 4,
        },
        {
          name: "Frame",
          description: "Which frame to extract from a time series (fourth dimension)",
          priority: 6,
          advanced: true,
          gui: "slider",
          varname: "frame",
          type: "int",
          default: 0,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  /**
   * The description gives the frame slider no limits, since they depend on the image. A series of
   * 20 frames gives 0 to 19, and a single volume gives 0 to 0. Without an image no limits are set.
   */
  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    const image = this.findInput(QivWebImage, "input", inputs);
    return image ? { frame: { low: 0, high: image.getDimensions()[3] - 1, default: 0 } } : {};
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // `frame` is fixed at 0 because the image that reaches the library has been cut to one frame
    // already. Passing on the user's number would point past its end: frame 1 of a series is frame
    // 0 of the extracted image.
    const parameters = {
      numbins: this.parseInteger(vals.numbins),
      normalize: this.parseBoolean(vals.normal),
      resolution: this.parseNumber(vals.resolution),
      sigma: this.parseNumber(vals.sigma),
      intscale: this.parseInteger(vals.intscale),
      frame: 0,
    };
    return this.makeOutput(vals, (library) => {
      const series = this.getInput(QivWebImage);
      // If the value parses to NaN, the first frame is taken. Without this fallback NaN would slip
      // through the check below, since both of its comparisons are false for NaN.
      const frame = this.parseInteger(vals.frame) || 0;
      const frames = series.getDimensions()[3];
      // Frames count from 0, so a series of two accepts 0 and 1 and refuses 2. Throwing inside the
      // callback makes the returned promise reject.
      if (frame < 0 || frame >= frames)
        throw new Error(`The image has no frame ${frame}, only 0 to ${frames - 1}.`);
      // Pass a single frame, since a long series would fill the library's memory.
      const image = imageExtractFrame(series, frame);
      return forgetIntensities(
        library.prepareImageForRegistrationWASM(image, parameters, vals.debug),
      );
    });
  }
}
