/*
 * Keeps an image where a mask reaches a threshold, and sets the rest to 0. In a panel the
 * threshold's slider follows the intensities of the mask. A run brings the mask to the grid of the
 * image, makeMask turns it into zeros and ones, and applyMask lays these over each volume.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { applyMask, makeMask } from "./masking.js";
import { RangeBoundModule } from "../framework/rangeboundmodule.js";
import { bringToGrid } from "../framework/secondimage.js";

export class maskModule extends RangeBoundModule {
  override name = "maskImage";
  /**
   * The threshold is compared with the mask's values, so its range has to come from the mask and
   * not from the image.
   */
  protected override watchedInput = "mask";

  override createDescription(): ModuleDescription {
    return {
      name: "Mask Image",
      description: "This algorithm masks an image",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Mask",
      shortname: "msk",
      inputs: [
        {
          type: "image",
          name: "Input Image",
          description: "The image to mask",
          varname: "input",
          shortname: "i",
          required: true,
          guiviewer: "viewer1",
          guiviewerinput: "image",
        },
        {
          type: "image",
          name: "Mask Image",
          description: "The mask",
          varname: "mask",
          shortname: "m",
          required: true,
          guiviewer: "viewer1",
          guiviewertype: "overlay",
          colortype: "Orange",
        },
      ],
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Threshold",
          description: "The threshold below which values will be masked out",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "threshold",
          type: "float",
          default: 1,
        },
        {
          name: "Inverse",
          description: "If true, mask the image where the mask is not zero",
          priority: 2,
          advanced: false,
          gui: "check",
          varname: "inverse",
          type: "boolean",
          default: false,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  /** A new mask also switches "Inverse" off in a panel. */
  protected override getChanges([low, high]: [number, number]): Record<string, ParameterChange> {
    // The default lies 1% above the lowest value: for a mask of 0 and 1 it is 0.01, which leaves
    // out the background and takes in the ones.
    return {
      threshold: { low, high, default: 0.99 * low + 0.01 * high },
      inverse: {},
      debug: {},
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log(`oooo invoking: maskImage ${JSON.stringify(vals)}`);
    const image = this.getInput(QivWebImage);
    // Has to come first, because applyMask pairs the voxels of mask and image by index alone.
    const mask = await bringToGrid(image, this.getInput(QivWebImage, "mask"), "mask");
    const threshold = this.parseNumber(vals.threshold);
    // With the threshold 0.01, the mask values 0 and 1 give 0 and 1, or 1 and 0 if inverse is set.
    // A value equal to the threshold counts as reaching it.
    const allowed = makeMask(mask, threshold, this.parseBoolean(vals.inverse));
    console.log(`oooo Beginning ${allowed.length} thr=${threshold}`);
    this.outputs.output = applyMask(image, allowed);
  }
}
