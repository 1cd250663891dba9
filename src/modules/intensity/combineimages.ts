/*
 * Combines two images into one, either by weighted arithmetic on their voxels or by putting the
 * volumes of the second behind those of the first. The module describes its inputs and parameters,
 * and a run first brings the second image to the grid of the first. After that the mode alone
 * decides whether appendImages or combineImages gets the pair, and the result goes into
 * `outputs.output`.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterItem,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import type { InputItem } from "../framework/description.js";
import { suitableInterpolation } from "../framework/interpolationparam.js";
import { bringToGrid } from "../framework/secondimage.js";
import { appendImages, combineImages } from "./imagearithmetic.js";

/**
 * The last two go to appendImages, the others to combineImages. The description copies the list
 * twice, for the dropdown and for the permitted answers.
 */
const modes = ["add", "subtract", "multiply", "divide", "append", "scaledappend"];

/**
 * directInvokeAlgorithm fetches the second image by the varname "second", so the two must change
 * together.
 */
function getInput(number: 1 | 2): InputItem {
  return {
    type: "image",
    name: `Input ${number}`,
    description: number === 1 ? "The first input image" : "The second input image",
    varname: number === 1 ? "input" : "second",
    shortname: number === 1 ? "i" : "s",
    required: true,
    guiviewer: `viewer${number}`,
    guiviewerinput: "image",
  };
}

/**
 * The varnames `weight1` and `weight2` are the keys that directInvokeAlgorithm reads. A weight of
 * 1 leaves the values of its image as they are.
 */
function getWeightParam(number: 1 | 2): ParameterItem {
  return {
    name: `Weight ${number}`,
    description: `Scalar to multiply Image ${number} before operation`,
    priority: 10,
    advanced: true,
    gui: "slider",
    varname: `weight${number}`,
    type: "int",
    default: 1.0,
    low: -100,
    high: 100,
    step: 0.1,
  };
}

export class CombineImageModule extends BaseModule {
  override name = "combineImages";

  override createDescription(): ModuleDescription {
    return {
      name: "Math Operations",
      description: "Performs Math Operations on a pair of Images",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "comb",
      inputs: [getInput(1), getInput(2)],
      outputs: baseutils.getImageToImageOutputs("The combined image", "viewer2", "overlay"),
      params: [
        {
          name: "Operation",
          description: "Operation to perform (one of add,subtract,multiply,divide)",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "mode",
          type: "string",
          default: "add",
          fields: [...modes],
          restrictAnswer: [...modes],
        },
        getWeightParam(1),
        getWeightParam(2),
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log(`oooo invoking: combineImages with vals ${JSON.stringify(vals)}`);
    const first = this.getInput(QivWebImage);
    const given = this.getInput(QivWebImage, "second");
    // Must come before any arithmetic, which pairs the voxels of both images by their index. The
    // interpolation is chosen from the image as given, before it is resampled.
    const second = await bringToGrid(first, given, "second image", suitableInterpolation(given));
    // With slopes 1 and 2 and no intercepts, a stored 100 stands for 100 in one image and for 200
    // in the other, so the sum of the stored values has no common unit.
    const [one, other] = [first, second].map((image) => image.getIntensityScale());
    const isSum = vals.mode === "add" || vals.mode === "subtract";
    if (isSum && (one.slope !== other.slope || one.inter !== other.inter))
      console.log("---- The headers of the two images scale their values differently. Their stored values are combined, as they are: only the mode append brings them to one scale."); // prettier-ignore
    const weights = [this.parseNumber(vals.weight1), this.parseNumber(vals.weight2)] as const;
    // Plain append leaves the weights out, so appendImages takes its default of 1 for both images,
    // whatever the sliders say.
    if (vals.mode === "append") this.outputs.output = appendImages(first, second);
    else if (vals.mode === "scaledappend")
      this.outputs.output = appendImages(first, second, weights);
    else this.outputs.output = combineImages(first, second, vals.mode, weights);
  }
}
