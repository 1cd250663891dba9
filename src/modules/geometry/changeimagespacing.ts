/*
 * Writes a new voxel spacing into a copy of an image, without resampling. Values pass through
 * `parseValuesAndAddDefaults`, which turns unreadable texts into 0, and `directInvokeAlgorithm`
 * then takes anything not above 0 as "keep this axis". The two methods rely on this shared meaning
 * of 0.
 */
import { deriveImage } from "../../dataobjects/derivedimage.js";
import { roundSpacing } from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getSpacingParam, SpacingModule } from "./spacingmodule.js";

/**
 * Starting limits for all three axes; `getRange` gives limits that suit the spacing of a real
 * input.
 */
const range = { default: 1.0, low: 0.1, high: 10.0, step: 0.1 };

/** Corrects the spacing in the header. The voxels stay as they are. */
export class ChangeImageSpacingModule extends SpacingModule {
  override name = "changeImageSpacing";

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
        getSpacingParam("X", "X Spacing", "Desired voxel spacing in X direction", range),
        getSpacingParam("Y", "Y Spacing", "Desired voxel spacing in Y direction", range),
        getSpacingParam("Z", "Z Spacing", "Desired voxel spacing in the z-direction", range),
      ],
    };
  }

  /**
   * The limits scale with the present spacing: 2 gives a low of about 0.4, a high of 10 and a step
   * of about 0.2.
   */
  protected override getRange(spacing: number): ParameterChange {
    return {
      low: roundSpacing(0.2 * spacing),
      high: 5.0 * spacing,
      step: roundSpacing(0.1 * spacing),
    };
  }

  /** Changes texts that hold no number to 0, which keeps the spacing of an axis. */
  override parseValuesAndAddDefaults(
    cmd: ParameterValues,
    extra?: ParameterValues,
  ): ParameterValues {
    // Done before the base class sees the values. "abc" becomes 0, "1.5" stays the text it was,
    // and null or undefined pass through unchanged.
    const numbers = Object.entries(cmd).map(([name, value]) => [
      name,
      Number.isNaN(this.parseNumber(value ?? 0)) ? 0 : value,
    ]);
    return super.parseValuesAndAddDefaults(Object.fromEntries(numbers), extra);
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log(`oooo invoking: changeImageSpacing with vals ${JSON.stringify(vals)}`);
    const input = this.findInput(QivWebImage);
    if (!input) throw new Error("Bad Input");
    const spacing = input.getSpacing();
    console.log("oooo Original spacing to ", spacing);
    // The position in this list is the index into the spacing, so the order x, y, z matters. With
    // 0, 0 and 3, a spacing of 1, 1, 1 becomes 1, 1, 3. Entries after the third, such as the time
    // between frames, aren't touched.
    [vals.xsp, vals.ysp, vals.zsp].forEach((value, axis) => {
      const wanted = this.parseNumber(value);
      if (wanted > 0) spacing[axis] = wanted;
    });
    console.log("oooo Setting spacing to ", spacing);
    // Only the spacing differs from the input, so the dimensions agree and the voxels can be
    // copied one to one.
    const output = deriveImage(input, { spacing });
    output.voxels.set(input.voxels);
    this.outputs.output = output;
  }
}
