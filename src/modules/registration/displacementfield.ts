/*
 * Computes a displacement field by joining up to several transformations into one and letting the
 * library evaluate it on the grid of an image. The image supplies the grid and takes part in the
 * joining, but its intensities aren't passed on to the computation. The inversion of
 * transformations uses this module for its first step.
 */
import { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { chainTransformations } from "../../dataobjects/transformationchain.js";
import {
  BaseModule,
  type InputItem,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";

/**
 * One list serves both the description and the run, so an input added here is also looked up and
 * joined. Its order is the order in which the transformations are handed to the chain.
 */
const transformationInputs: InputItem[] = [
  {
    type: "transform",
    name: "Transformation 1",
    description: "Load the transformation to compute the displacement field for",
    varname: "xform",
    shortname: "x",
    required: true,
  },
  ...baseutils.getFurtherTransformationInputs(),
];

/**
 * Computes how far transformations move each voxel of an image: a frame each for x, y and z, in
 * millimetres.
 */
export class DisplacementFieldModule extends BaseModule {
  override name = "displacementField";

  /**
   * The entries for the transformations are copied, so that a change to one description can't
   * reach the shared list.
   */
  override createDescription(): ModuleDescription {
    return {
      name: "Displacement Field",
      description:
        "Calculates the displacement field for a given transformation for the volume specified by the given image.",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Calculate",
      shortname: "dsp",
      inputs: [
        ...baseutils.getImageToImageInputs("Image that defines the output size"),
        ...transformationInputs.map((item) => ({ ...item })),
      ],
      outputs: baseutils.getImageToImageOutputs("Output displacement field image"),
      params: [baseutils.getDebugParam()],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const image = this.findInput(QivWebImage);
    // The further transformations are optional and may be missing from the result. Just the first
    // is checked below.
    const registered = transformationInputs.map(({ varname }) =>
      this.findInput(QivWebBaseTransformation, varname),
    );
    if (!image || !registered[0]) throw new Error("Either no image or no transformation specified");
    const transformation = chainTransformations(registered, image, null);
    // A time series has a fourth dimension, which is dropped: 64 x 64 x 30 x 200 becomes 64 x 64 x
    // 30.
    const grid = {
      dimensions: image.getDimensions().slice(0, 3),
      spacing: image.getSpacing().slice(0, 3),
    };
    await this.makeOutput(vals, (library) =>
      library.computeDisplacementFieldWASM(transformation, grid, vals.debug),
    );
  }
}
