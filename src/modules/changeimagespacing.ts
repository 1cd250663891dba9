import * as util from "../core/qiv_util.js";
import { deriveImage } from "../dataobjects/derivedimage.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterItem,
  type ParameterValues,
} from "./basemodule.js";
import * as baseutils from "./baseutils.js";

function getSpacingParam(axis: "X" | "Y" | "Z", priority: number, place: string): ParameterItem {
  return {
    name: `${axis} Spacing`,
    description: `Desired voxel spacing in ${place}`,
    priority,
    advanced: false,
    gui: "slider",
    varname: `${axis.toLowerCase()}sp`,
    type: "float",
    default: 1.0,
    low: 0.1,
    high: 10.0,
    step: 0.1,
  };
}

/** Corrects a header: the voxels stay as they are. */
export class ChangeImageSpacingModule extends BaseModule {
  override name = "changeImageSpacing";
  lastInputSpacing = [1.0, 1.0, 1.0];

  override createDescription(): ModuleDescription {
    return {
      name: "Change Image Spacing",
      description: "Changes the image header to have new spacing",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Change Header",
      shortname: "sp",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        getSpacingParam("X", 1, "X direction"),
        getSpacingParam("Y", 2, "Y direction"),
        getSpacingParam("Z", 3, "the z-direction"),
      ],
    };
  }

  /** The sliders stand around the spacing of the input. */
  override updateOnChangedInput(
    inputs: NamedObjects | null = null,
    guiVars: ParameterValues | null = null,
  ): ModuleDescription {
    const spacing = this.findInput(QivWebImage, "input", inputs)?.getSpacing();
    if (!spacing || this.compareArrays(spacing, this.lastInputSpacing, 0, 2) < 0.01)
      return this.getDescription();
    this.lastInputSpacing = spacing;
    const [xsp, ysp, zsp] = spacing.map((size) => ({
      low: util.scaledround(0.2 * size, 1000),
      high: 5.0 * size,
      step: util.scaledround(0.1 * size, 1000),
      default: size,
    }));
    return this.adaptParameters({ xsp, ysp, zsp }, guiVars);
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log(`oooo invoking: changeImageSpacing with vals ${JSON.stringify(vals)}`);
    const input = this.findInput(QivWebImage);
    if (!input) throw new Error("Bad Input");
    const spacing = input.getSpacing();
    console.log("oooo Original spacing to ", spacing);
    [vals.xsp, vals.ysp, vals.zsp].forEach((value, axis) => {
      const wanted = this.parseNumber(value);
      if (wanted > 0) spacing[axis] = wanted;
    });
    console.log("oooo Setting spacing to ", spacing);
    const output = deriveImage(input, { spacing });
    output.voxels.set(input.voxels);
    this.outputs.output = output;
  }
}
