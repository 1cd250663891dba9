/*
 * Reslices a series with up to three optional transformations and the motion of each frame,
 * chained so that the voxels are interpolated just once. The motion collection is first turned
 * into a list with one transformation for each frame, and its length is checked against the
 * series. An empty output is made on the grid of the reference, at a coarser or finer resolution.
 * resliceFrames then fills it, asking for the chain of one frame at a time.
 */
import { deriveImage } from "../../dataobjects/derivedimage.js";
import {
  joinGrids,
  QivWebBaseTransformation,
} from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebTransformationCollection } from "../../dataobjects/qivweb_transformationcollection.js";
import { chainTransformations } from "../../dataobjects/transformationchain.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getResliceParams } from "../framework/interpolationparam.js";
import { resliceFrames } from "./framewise.js";

/**
 * The transformation of each frame, as motion correction found it. Older files don't name the images
 * that it joins. Here these are frames of the series, which is added.
 */
function readMotion(
  collection: QivWebDataObjectCollection,
  series: QivWebImage,
): QivWebBaseTransformation[] {
  // The position of an item in the collection counts as its frame number. Its metadata is not
  // read.
  return collection.getItems().map(({ data }, frame) => {
    if (!(data instanceof QivWebBaseTransformation))
      throw new Error(`The motion parameters hold no transformation for frame ${frame}.`);
    if (data.joinedGrids) return data;
    // The transformation is wrapped in a new collection, so that the grids are noted there and the
    // loaded object stays as it was. Both sides are the series, since motion leads from one of its
    // frames to another.
    const known = new QivWebTransformationCollection();
    known.addTransformation(data);
    known.joinedGrids = joinGrids(series, series);
    return known;
  });
}

/** Corrects a series for motion and brings it into another space, in a single step. */
export class MotionResliceModule extends BaseModule {
  override name = "motionReslice";

  override createDescription(): ModuleDescription {
    return {
      name: "Motion Reslices data",
      description: "Reslices following motion correction",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "motresl",
      inputs: [
        {
          type: "image",
          name: "Image to Reslice",
          description: "Load the image to reslice",
          varname: "input",
          shortname: "i",
          required: true,
          guiviewertype: "image",
          guiviewer: "viewer2",
          colortype: "Orange",
        },
        {
          type: "image",
          name: "Reference Image",
          description: "Load the reference image (if not specified use input)",
          varname: "reference",
          shortname: "r",
          required: false,
          guiviewertype: "image",
          guiviewer: "viewer1",
        },
        {
          type: "transformation",
          name: "Reslice Transform (Atlas->Ref)",
          description: "Load the transformation used to reslice the image",
          varname: "xform",
          shortname: "x",
          required: false,
          guiviewer: "current",
        },
        ...baseutils.getFurtherTransformationInputs([" (Ref->Conv)", " (Conv->EPI)"]),
        {
          type: "collection",
          name: "Motion Correction Collection",
          description: "The output of the motion Correction",
          varname: "motionparam",
          shortname: "m",
          required: true,
        },
      ],
      outputs: [
        {
          type: "image",
          name: "Output Image",
          description: "Save the motion resliced image",
          varname: "output",
          shortname: "o",
          required: false,
          guiviewertype: "overlay",
          guiviewer: "viewer1",
          colortype: "Orange",
          extension: ".nii.gz",
        },
      ],
      params: [
        ...getResliceParams(3),
        {
          name: "Res factor",
          description: "The amount to downsample the reference by",
          priority: 2,
          advanced: false,
          gui: "slider",
          varname: "res",
          type: "float",
          default: 2.0,
          low: 1.0,
          high: 4.0,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const input = this.findInput(QivWebImage);
    const collection = this.findInput(QivWebDataObjectCollection, "motionparam");
    if (!input || !collection) throw new Error("Either input or motion params is not specified");
    const motion = readMotion(collection, input);
    // The chain below takes `motion[frame]` for each frame of the output. With too few
    // transformations, the last frames would have none.
    if (input.getDimensions()[3] !== motion.length)
      throw new Error("Either input has different number of frames than motion parameters");
    console.log(`oooo Motion Parameters=${collection.getDescription()}`);

    // The three are optional. A missing one leaves an empty place in the list, and the others keep
    // their order.
    const registered = ["xform", "xform2", "xform3"].map((name) =>
      this.findInput(QivWebBaseTransformation, name),
    );
    // One is added for the motion, which is there in any case: with `xform` and `xform2` given,
    // the count is 3.
    const count = registered.filter(Boolean).length + 1;
    console.log(`oooo Using ${count} transformations to reslice`);

    // This choice is used twice, for the frames that the library makes and for the series into
    // which they are copied, so both have to follow the same setting.
    const isFloat = this.parseBoolean(vals.forcefloat);
    const options = {
      interpolation: this.parseInteger(vals.interpolation),
      datatype: isFloat ? "float" : -1,
      backgroundValue: this.parseNumber(vals.backgroundvalue),
    };
    // Without a reference the series stays in its own space, and just the motion, the given
    // transformations and the resolution have an effect.
    const reference = this.findInput(QivWebImage, "reference") ?? input;
    const output = this.createOutput(input, reference, this.parseNumber(vals.res), isFloat);
    await this.makeOutput(vals, (library) => {
      // The order matters. The chain goes from the reference through the given transformations
      // towards the series, and motion comes last because it leads to the single frame.
      const transformationOf = (frame: number) =>
        chainTransformations([...registered, motion[frame]], reference, input);
      // The frames are written straight into `output`, which is why nothing is taken from this
      // call and the series made before is returned.
      resliceFrames(
        library,
        input,
        output,
        options,
        transformationOf,
        this.parseBoolean(vals.debug),
      );
      return output;
    });
  }

  /**
   * An empty series with the input's frames, on the reference's grid with voxels `res` times as
   * wide.
   */
  private createOutput(
    input: QivWebImage,
    reference: QivWebImage,
    res: number,
    isFloat: boolean,
  ): QivWebImage {
    // Smaller values are raised to 0.5, so no axis gets more than twice its voxels, and a `res` of
    // 0 does not lead to a division by zero.
    const factor = Math.max(res, 0.5);
    const size = reference.getDimensions();
    // With a factor of 2, an axis of 91 voxels gets 46, as 45.5 is rounded up. A single slice with
    // a factor of 4 would round to 0, so at least one voxel is kept.
    const dimensions = size.map((count, axis) =>
      axis < 3 ? Math.max(1, Math.round(count / factor)) : count,
    );
    // The reference may have another number of frames, or just one, but the output needs a place
    // for each frame of the input.
    dimensions[3] = input.getDimensions()[3];
    // The width grows by the same factor by which the count shrinks, so the grid covers about the
    // same space: 91 voxels of 2 mm become 46 of 4 mm, which is 184 mm instead of 182.
    const spacing = reference
      .getSpacing()
      .map((width, axis) => (axis < 3 ? width * factor : width));
    console.log("oooo Original dimensions:", size, reference.getSpacing());
    console.log(`oooo Scaled (${factor}) dimensions:`, dimensions, spacing);
    const type = isFloat ? "float" : "same";
    const output = deriveImage(input, { dimensions, spacing, type });
    // The output is derived from the input but lies on the grid of the reference, so it needs the
    // orientation of the reference.
    output.copyOrientationInfo(reference);
    return output;
  }
}
