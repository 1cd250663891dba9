/*
 * Smooths an image with a Gaussian kernel, and serves as the base of the gradient module. A run
 * parses the parameters once and passes them to the filter named by the `filter` field, so a
 * subclass can swap the filter without repeating this.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";

export class SmoothImageModule extends BaseModule {
  override name = "smoothImage";
  /** The library's filter that does the work. */
  protected filter: "gaussianSmoothImageWASM" | "gradientImageWASM" = "gaussianSmoothImageWASM";

  /**
   * GradientImageModule spreads this description into its own, so a parameter added or changed
   * here also appears there.
   */
  override createDescription(): ModuleDescription {
    return {
      name: "Smooth",
      description: "This algorithm performes image smoothing using a 2D/3D Gaussian kernel",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Smooth",
      shortname: "sm",
      inputs: baseutils.getImageToImageInputs("Load the image to be smoothed"),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Sigma",
          description: "The gaussian kernel standard deviation (either in voxels or mm)",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "sigma",
          type: "float",
          default: 1.0,
          low: 0.0,
          high: 8.0,
        },
        {
          name: "In mm?",
          description:
            "Determines whether kernel standard deviation (sigma) will be measured in millimeters or voxels",
          priority: 7,
          advanced: false,
          gui: "check",
          varname: "inmm",
          type: "boolean",
          default: true,
        },
        {
          name: "Radius Factor",
          description:
            "This affects the size of the convolution kernel which is computed as sigma*radius+1",
          priority: 2,
          advanced: true,
          gui: "slider",
          varname: "radiusfactor",
          type: "float",
          default: 2.0,
          lowbound: 1.0,
          highbound: 4.0,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const sigma = this.parseNumber(vals.sigma);
    // One sigma serves the three axes, so 2 becomes [2, 2, 2]. In mm that is the same width in
    // space: on voxels of 1 x 1 x 2 mm it spans two voxels in x and y, but one in z.
    const parameters = {
      sigmas: [sigma, sigma, sigma],
      inmm: this.parseBoolean(vals.inmm),
      radiusfactor: this.parseNumber(vals.radiusfactor),
    };
    // The filter is looked up by name at each run, after a subclass has set its own. Both filters
    // must therefore take the same arguments.
    return this.makeOutput(vals, (library) =>
      library[this.filter](this.getInput(QivWebImage), parameters, this.parseBoolean(vals.debug)),
    );
  }
}
