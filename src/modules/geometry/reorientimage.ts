/*
 * Stores the voxels of an image in one of three fixed orders and writes a short report about it.
 * The reordering happens in reorient, without the processing library, so directInvokeAlgorithm
 * fills the outputs itself: the new image, and a text that describes the image before and after.
 */
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import { clearNaN } from "../../core/voxelblocks.js";
import { escapeMarkup } from "../../dataobjects/commentmarkup.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import * as orientation from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebTextObject } from "../../dataobjects/qivweb_textobject.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";

const orientations = ["RAS", "LPS", "LAS"];

/** The image with its voxels in the wanted order. NaN becomes 0. */
function reorient(input: QivWebImage, wanted: string): QivWebImage {
  const output = deriveImage(input);
  const { internal, voxels } = output;
  // If the voxels already lie in the wanted order they are copied as they are, otherwise they are
  // rearranged. Both ways read from the input and write to the voxels of the derived image.
  if (orientation.keepsOrder(internal, wanted)) voxels.set(input.voxels);
  else orientation.permuteDataToMatchDesiredOrientation(internal, input.voxels, 0, voxels, wanted);
  // This comes after both branches, so NaN also disappears when the order stays the same, and it
  // works on the output, not on the input's voxels.
  clearNaN(voxels);
  return output;
}

export class ReorientImageModule extends BaseModule {
  override name = "reorientImage";

  override createDescription(): ModuleDescription {
    return {
      name: "Reorient Image",
      description: "This algorithm reorients an image to a fixed orientation",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "reornt",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs("", "viewer1", "image", true),
      params: [
        {
          name: "Orientation",
          description: "Output image orientation",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "orient",
          type: "string",
          default: "RAS",
          fields: [...orientations],
          restrictAnswer: [...orientations],
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log(`oooo invoking: reorientImage with vals ${JSON.stringify(vals)}`);
    const input = this.getInput(QivWebImage);
    // The requested orientation passes through the check in the user preferences before it is
    // used, so reorient does not work with the raw panel value.
    const output = reorient(input, userpreferences.sanitizeOrientationOnLoad(vals.orient));
    if (this.parseBoolean(vals.debug)) {
      console.log("-- input ", input.getDescription(), input.getHeader().getDescription());
      console.log("-- output ", output.getDescription(), output.getHeader().getDescription());
    }
    // Callers fetch the results by these keys, the image as output and the report as logoutput.
    this.outputs.output = output;
    // The report is shown as markup, and file names may hold anything.
    const [before, after] = [input, output].map((image) => escapeMarkup(image.getDescription()));
    // The layout of this text is compared character by character in the geometry tests, including
    // the line breaks and tabs.
    this.outputs.logoutput = new QivWebTextObject(
      `Reoriented\n---\n\t input:${before}\n---\n\t output:${after}`,
    );
  }
}
