/*
 * Fits a grid transformation to an image of displacements, and on request to the inverse mapping.
 * The image plays two parts: its size sets the default and the limits of the control point
 * spacing, and its voxels are what the library fits. The inversion of transformations runs this
 * module as its second step, with the field that it has just computed.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterChange,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { fitFieldSpacing, getFieldFittingParams } from "./fieldfitting.js";

/** Fits a smooth grid transformation to a displacement field, or to its inverse. */
export class ApproximateFieldModule extends BaseModule {
  override name = "approximateField";

  override createDescription(): ModuleDescription {
    const fitting = getFieldFittingParams();
    // The spacing is the last entry of the shared list. It is taken out here so that it can be put
    // back after "Inverse". An entry added behind it in that list would be moved in its place.
    const spacing = fitting.pop()!;
    // Settings for the parameters of the optimiser. directInvokeAlgorithm reads all five back
    // under these same names, so a name changed here must change there too.
    const search = { stepsize: 0.5, steps: 1, iterations: 20, levels: 2, resolution: 2.0 };
    return {
      name: "Approximate Displacement Field",
      description:
        "Calculates the displacement field for a given transformation for a given image.",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "apprx",
      inputs: baseutils.getImageToImageInputs("Load the displacement field image to approximate"),
      outputs: [
        {
          type: "transform",
          name: "Output Grid Transformation",
          description: "Stores the fitted transformation to the input displacement field",
          varname: "output",
          shortname: "o",
          required: true,
        },
      ],
      params: [
        ...fitting,
        {
          name: "Inverse",
          description: "if true approximate inverse displacement field",
          priority: 10,
          advanced: false,
          gui: "check",
          varname: "inverse",
          type: "boolean",
          default: false,
        },
        spacing,
        ...baseutils.getOptParams(search),
      ],
    };
  }

  /**
   * Only the spacing depends on the image. Without an image the result is empty, and the usual
   * spacing stands.
   */
  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    return fitFieldSpacing(this.findInput(QivWebImage, "input", inputs));
  }

  protected override isNewInput(inputs: NamedObjects | null): boolean {
    return this.hasNewDefaults(inputs);
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The library takes its settings as one object of numbers and flags, so the values are parsed
    // first. A flag, for instance, may arrive as true or as the text "true". The name of the
    // optimisation method becomes a code.
    const parameters = {
      spacing: this.parseNumber(vals.spacing),
      steps: this.parseInteger(vals.steps),
      stepsize: this.parseNumber(vals.stepsize),
      lambda: this.parseNumber(vals.lambda),
      iterations: this.parseInteger(vals.iterations),
      tolerance: this.parseNumber(vals.tolerance),
      optimization: baseutils.getOptimizationCode(vals.optimization),
      windowsize: this.parseNumber(vals.windowsize),
      levels: this.parseInteger(vals.levels),
      resolution: this.parseNumber(vals.resolution),
      inverse: this.parseBoolean(vals.inverse),
    };
    // The debug value is handed over separately and isn't part of the parsed settings.
    return this.makeOutput(vals, (library) =>
      library.approximateDisplacementFieldWASM2(this.getInput(QivWebImage), parameters, vals.debug),
    );
  }
}
