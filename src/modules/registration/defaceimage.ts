/*
 * Registers a head to a template and uses the template's face mask to clear the face. The mask is
 * brought to the grid of the input, never the other way round, so the voxels that stay keep their
 * exact values. The result is either the defaced image or the mask itself, and both use the same
 * limit.
 */
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { loadSystemImages } from "../framework/systemimages.js";
import { isSlice } from "./registrationstart.js";
import { registerToTemplate } from "./templateregistration.js";

/** A voxel stays where the face mask has at least this value. */
const leastKept = 50;

/** Removes the face from a head, so that nobody can recognise the person. */
export class DefaceImageModule extends BaseModule {
  override name = "defaceImage";
  /** The default of "Output Mask", to be set before the first use. */
  outputmask = false;

  override createDescription(): ModuleDescription {
    const [output] = baseutils.getImageToImageOutputs("", "viewer1", "overlay");
    // A mask shows no face, so it needs no caution. This follows the field outputmask, not the
    // value that a single run gets for the parameter.
    if (!this.outputmask) output.caution = "The image still shows the face.";
    return {
      name: "Deface",
      description:
        "This module uses data from the openfmri project to deface an image by first affinely registering it to a template",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Deface",
      shortname: "defaced",
      inputs: baseutils.getImageToImageInputs(),
      outputs: [output],
      params: [
        ...baseutils.getTemplateSearchParams(),
        {
          name: "Smoothing",
          description: "Amount of image smoothing to perform",
          priority: 4,
          advanced: true,
          gui: "slider",
          varname: "imagesmoothing",
          type: "float",
          default: 2.0,
          low: 0.0,
          high: 4.0,
          step: 0.5,
        },
        baseutils.getMaskChoiceParam(this.outputmask),
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The images and the library load side by side. If a template can't be loaded, the run fails
    // here, before the work on the input begins.
    const [[template, facemask]] = await Promise.all([
      loadSystemImages("mean_reg2mean.nii.gz", "facemask_char.nii.gz"),
      dovozavadi_wrapper.initialize(),
    ]);
    await this.makeOutput(vals, (library) => {
      const input = this.getInput(QivWebImage);
      // Refused before the registration, which would otherwise spend its time on an image that
      // can't be placed.
      if (isSlice(input))
        throw new Error(
          "A single slice doesn't show where the face is. Deface the whole head, then take the slice from that.",
        );
      // Smoothing serves the registration. The output is made from the input as it came.
      const smoothing = this.parseNumber(vals.imagesmoothing);
      const toTemplate = registerToTemplate(this, vals, input, template, smoothing);
      // The transformation leads from the input to the template, so the face mask can be read at
      // each voxel of the input.
      const kept = baseutils.resliceRegistrationOutput(library, input, facemask, toTemplate);
      return this.parseBoolean(vals.outputmask) ? createMask(kept) : removeFace(input, kept);
    });
  }
}

/**
 * Gives 1 where the head stays and 0 on the face. Reslicing can yield values in between: 49.9
 * becomes 0 and 50 becomes 1.
 */
function createMask(kept: QivWebImage): QivWebImage {
  const mask = forgetIntensities(deriveImage(kept, { type: "uchar" }));
  for (let i = 0; i < mask.voxels.length; i++) mask.voxels[i] = Number(kept.voxels[i] >= leastKept);
  return mask;
}

/** Sets the voxels of the face to 0 in every volume. */
function removeFace(input: QivWebImage, kept: QivWebImage): QivWebImage {
  const output = deriveImage(input);
  // Works on a copy, so the input keeps its face.
  output.voxels.set(input.voxels);
  const volume = kept.voxels.length;
  let masked = 0;
  for (let voxel = 0; voxel < volume; voxel++) {
    if (kept.voxels[voxel] >= leastKept) continue;
    masked++;
    // Clears the same place in each further volume. With 1000 voxels per volume and two volumes,
    // voxel 7 clears 7 and 1007. This needs a mask of one volume on the grid of the input, and
    // volumes stored one after the other.
    for (let i = voxel; i < output.voxels.length; i += volume) output.voxels[i] = 0;
  }
  // The count refers to one volume, however many the image has.
  console.log(`Done masked=${masked}/${volume} voxels`);
  return output;
}
