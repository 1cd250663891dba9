/*
 * Reverses the voxel order of an image along any combination of its three axes. getFlipParam
 * builds one checkbox for each axis, and directInvokeAlgorithm turns their values into booleans
 * for the processing library, which does the flipping.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterItem,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";

/**
 * The varname is put together from the axis letter, "i" giving flipi. directInvokeAlgorithm reads
 * the values by these names, so both places must change together.
 */
function getFlipParam(axis: string, direction: string): ParameterItem {
  return {
    name: `Flip the ${axis}-axis`,
    description: `Determines if the ${axis}-axis (${direction}) will be flipped`,
    priority: 1,
    advanced: false,
    gui: "check",
    varname: `flip${axis}`,
    type: "boolean",
    default: false,
  };
}

export class FlipImageModule extends BaseModule {
  override name = "flipImage";

  override createDescription(): ModuleDescription {
    return {
      name: "Flip",
      description: "This algorithm performes image fliping",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Flip",
      shortname: "flp",
      inputs: baseutils.getImageToImageInputs("Load the image to be fliped"),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        getFlipParam("i", "x"),
        getFlipParam("j", "y"),
        getFlipParam("k", "z"),
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // Values may arrive as text such as "On" or "1", hence the parsing. With flipi set, a row of 4
    // voxels holding 0, 1, 2, 3 becomes 3, 2, 1, 0.
    const parameters = {
      flipi: this.parseBoolean(vals.flipi),
      flipj: this.parseBoolean(vals.flipj),
      flipk: this.parseBoolean(vals.flipk),
    };
    return this.makeOutput(vals, (library) =>
      library.flipImageWASM(this.getInput(QivWebImage), parameters, this.parseBoolean(vals.debug)),
    );
  }
}
