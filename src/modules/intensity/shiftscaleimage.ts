/*
 * Adds a shift to each voxel, multiplies the sum by a scale and stores it in the chosen type. The
 * slider of the shift follows the intensities of the input, through getChanges. A run hands the
 * parsed values to the library, then decides whether the header's scale still holds for the
 * output.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getDataType, getOutputTypeParam, type OutputType } from "../framework/outputtype.js";
import { RangeBoundModule } from "../framework/rangeboundmodule.js";

/**
 * Used for the choice offered as well as for reading the answer, so both know the same types.
 */
const outputTypes: OutputType[] = ["UChar", "Short", "Int", "Float", "Double"];

export class ShiftScaleImageModule extends RangeBoundModule {
  override name = "shiftScaleImage";

  override createDescription(): ModuleDescription {
    return {
      name: "ShiftScale",
      description: "This element will shift and scale an image and cast to desired output",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Shift+Scale",
      shortname: "shsc",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Shift",
          description: "The Shift value to add to all voxels",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "shift",
          type: "float",
          default: 0.0,
        },
        {
          name: "Scale",
          description: "The Scale to multiple all voxels post shift",
          priority: 2,
          advanced: false,
          gui: "slider",
          varname: "scale",
          type: "float",
          default: 1.0,
          low: 0.001,
          high: 1000.0,
        },
        getOutputTypeParam(outputTypes, 3, false),
        baseutils.getDebugParam(),
      ],
    };
  }

  /**
   * An image from -50 to 20 has the largest magnitude 50, so the shift runs from -100 to 100, with
   * its default 0 in the middle.
   */
  protected override getChanges(range: [number, number]): Record<string, ParameterChange> {
    const largest = Math.max(...range.map(Math.abs));
    return { shift: { low: -2 * largest, high: 2 * largest, default: 0.0 } };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The shift is added before the scale applies: with 2 and 1.5, a voxel of -10 becomes (-10 +
    // 2) * 1.5 = -12.
    const parameters = {
      shift: this.parseNumber(vals.shift),
      scale: this.parseNumber(vals.scale),
      datatype: getDataType(vals.outtype, outputTypes),
    };
    return this.makeOutput(vals, (library) => {
      const output = library.shiftScaleImageWASM(
        this.getInput(QivWebImage),
        parameters,
        vals.debug,
      );
      // Shift 0 and scale 1 change only the data type, so the stored values keep their meaning and
      // the header its scale.
      const isSame = parameters.shift === 0 && parameters.scale === 1;
      return isSame ? output : forgetIntensities(output);
    });
  }
}
