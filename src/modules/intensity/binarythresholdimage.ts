/*
 * Turns the general threshold module into one that makes masks. The form offers only the two
 * thresholds and the debug switch; directInvokeAlgorithm fixes the remaining settings and leaves
 * the computation to the parent class. A new setting of the parent that affects the output has to
 * be fixed there too.
 */
import type { ModuleDescription, ParameterValues } from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { ThresholdImageModule } from "./thresholdimage.js";

/** Makes masks: 1 between the thresholds, 0 elsewhere. */
export class BinaryThresholdImageModule extends ThresholdImageModule {
  override name = "binaryThresholdImage";

  override createDescription(): ModuleDescription {
    return {
      name: "Create Mask",
      description: "This element will threshold an image and force to binary",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Create",
      shortname: "bthr",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs("The output mask", "viewer1", "overlay"),
      params: [
        {
          name: "Low Threshold",
          description: "The threshold below which values will be zeroed",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "low",
          type: "float",
          default: 1,
        },
        {
          name: "High Threshold",
          description: "The value above which values will be zeroed",
          priority: 2,
          advanced: false,
          gui: "slider",
          varname: "high",
          type: "float",
          default: 1000,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  /**
   * The fixed settings are written into the caller's own object and replace entries of the same
   * names. With the default thresholds 1 and 1000, a voxel of 500 becomes 1 and one of 1200
   * becomes 0, both stored as bytes.
   */
  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const binary = { replacein: true, replaceout: true, inval: 1, outval: 0, outtype: "UChar" };
    return super.directInvokeAlgorithm(Object.assign(vals, binary));
  }
}
