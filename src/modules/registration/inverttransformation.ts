/*
 * Inverts transformations in one of two ways. A linear one is inverted directly. For others the
 * displacements are computed on the grid of a reference image, and a grid transformation is then
 * fitted to their inverse. These two steps are complete modules of their own, run in sequence,
 * with the field passed from the first to the second.
 */
import { invertLinear } from "../../dataobjects/qiv_transformationutil.js";
import {
  QivWebBaseTransformation,
  swapGrids,
} from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { chainTransformations } from "../../dataobjects/transformationchain.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterChange,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { ApproximateFieldModule } from "./approximatefield.js";
import { DisplacementFieldModule } from "./displacementfield.js";
import { fitFieldSpacing, getFieldFittingParams } from "./fieldfitting.js";

/**
 * Runs another module as a step of this one and returns its default output. Parameters that aren't
 * passed, such as the iterations of the fit, are left to that module.
 */
async function runStep(
  module: BaseModule,
  inputs: NamedObjects,
  parameters: ParameterValues,
): Promise<NonNullable<ReturnType<BaseModule["getOutputObject"]>>> {
  module.makeInternal();
  await module.execute(inputs, parameters);
  return module.getOutputObject()!;
}

/** Inverts a transformation: exactly if it is linear, else by fitting a grid transformation. */
export class InvertTransformationModule extends BaseModule {
  override name = "invertTransformation";

  override createDescription(): ModuleDescription {
    return {
      name: "Invert Transformation",
      description: "Calculates the inverse transformatio for a given transformation",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Calculate",
      shortname: "inv",
      inputs: [
        {
          type: "transform",
          name: "Transformation",
          description: "Load the transformation to invert",
          varname: "input",
          shortname: "i",
          required: true,
        },
        {
          type: "image",
          name: "Ref Image",
          description: "The Reference image (defines the coordinate space)",
          varname: "ref",
          shortname: "r",
          required: false,
          guiviewer: "viewer1",
          guiviewerinput: "image",
        },
      ],
      outputs: [
        {
          type: "transform",
          name: "Output Transformation",
          description: "The output (inverse transformation)",
          varname: "output",
          shortname: "o",
          required: true,
        },
      ],
      params: [...getFieldFittingParams(), baseutils.getDebugParam()],
    };
  }

  /**
   * The spacing follows the reference image, since the input is a transformation. The field will
   * be computed on the grid of that image.
   */
  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    return fitFieldSpacing(this.findInput(QivWebImage, "ref", inputs));
  }

  protected override isNewInput(inputs: NamedObjects | null): boolean {
    return this.hasNewDefaults(inputs);
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const transformation = this.getInput(QivWebBaseTransformation);
    // This way needs no reference and ignores the fitting parameters. That is why the reference is
    // declared as optional but demanded further down.
    if (transformation instanceof QivWebLinearTransformation) {
      this.outputs.output = invertLinear(transformation);
      return;
    }
    const reference = this.findInput(QivWebImage, "ref");
    if (!reference) throw new Error("Must specify ref image");
    // A chain of one. It ties the transformation to the reference, and its joined grids are needed
    // again at the end.
    const xform = chainTransformations([transformation], reference, null);
    // Passed on as they came, because the modules of the steps parse their values themselves.
    const { debug, spacing, lambda, tolerance, windowsize } = vals;
    const field = await runStep(
      new DisplacementFieldModule(),
      { xform, input: reference },
      { debug },
    );
    // The field counts as one third of the work and the fit as the other two. Nobody has to listen
    // to the progress.
    this.onProgress?.(1 / 3);
    // The flag inverse makes the fit go against the measured displacements. Without it the result
    // would approximate the given transformation itself.
    const back = await runStep(
      new ApproximateFieldModule(),
      { input: field },
      { spacing, lambda, tolerance, windowsize, inverse: true, debug },
    );
    // The inverse leads the opposite way, so the two grids change places. The type check is needed
    // because the output of a step may be of another kind.
    if (back instanceof QivWebBaseTransformation) back.joinedGrids = swapGrids(xform.joinedGrids);
    this.outputs.output = back;
  }
}
