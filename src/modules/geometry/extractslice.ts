/*
 * Cuts one flat image out of a volume, chosen by plane, slice, frame and component. The
 * description declares the controls, of which slice, frame and component have no limits until
 * getChanges derives them from the dimensions of the input. On a run the values become integers,
 * the slice number is fitted to the chosen plane, the processing library copies the voxels, and
 * placeSlice then gives the flat result its position within the volume.
 */
import * as util from "../../core/qiv_util.js";
import type { Dimensions } from "../../core/types.js";
import { placeSlice } from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { SizeBoundModule } from "../framework/sizeboundmodule.js";

export class ExtractSliceModule extends SizeBoundModule {
  override name = "extractSlice";

  override createDescription(): ModuleDescription {
    return {
      name: "Extract Slice",
      description: "This element will extract a slice from a single frame of a time-series.",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Extract",
      shortname: "sl",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Plane",
          description:
            "Which plane to extract from the image (0 = Sagittal, 1 = Coronal, 2 = Axial)",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "plane",
          type: "int",
          default: 2,
          low: 0,
          high: 2,
          restrictAnswer: [0, 1, 2],
          codes: true,
        },
        {
          name: "Slice",
          description: "Which slice in the given plane to extract",
          priority: 2,
          advanced: false,
          gui: "slider",
          varname: "slice",
          type: "int",
          default: -1,
        },
        {
          name: "Frame",
          description: "Which frame in the input image to extract (fourth dimension)",
          priority: 3,
          advanced: false,
          gui: "slider",
          varname: "frame",
          type: "int",
          default: 0,
        },
        {
          name: "Component",
          description: "Which component to extract a frame from (fifth dimension)",
          priority: 4,
          advanced: true,
          gui: "slider",
          varname: "component",
          type: "int",
          default: 0,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  /** The slider covers the longest axis, so that it reaches every slice of every plane. */
  protected override getChanges(dimensions: Dimensions): Record<string, ParameterChange> {
    const [x, y, z, frames, components] = dimensions;
    // Slices count from 0, so an image of 91 x 109 x 91 gives a slider from 0 to 108 that starts
    // at 54. For the shorter axes this reaches past the end, which directInvokeAlgorithm has to
    // correct once the plane is known.
    const last = Math.max(x, y, z) - 1;
    return {
      slice: { low: 0, high: last, default: Math.round(last / 2) },
      frame: { low: 0, high: frames - 1 },
      component: { low: 0, high: components - 1 },
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    return this.makeOutput(vals, (library) => {
      const input = this.getInput(QivWebImage);
      const plane = this.parseInteger(vals.plane);
      // The plane number doubles as the index into the dimensions, so it must be an integer even
      // when the panel delivers the text "1".
      const last = input.getDimensions()[plane] - 1;
      const wanted = this.parseInteger(vals.slice);
      // A slice of -1 stands for the middle one, rounded up: 4 slices have last = 3 and give 2.
      // Other numbers are limited to the plane, so 20 becomes 4 in a plane of 5 slices.
      const parameters = {
        frame: this.parseInteger(vals.frame),
        component: this.parseInteger(vals.component),
        slice: wanted === -1 ? Math.ceil(last / 2) : util.range(wanted, 0, last),
        plane,
      };
      // The extraction and the placing below must use the same corrected slice number, or the
      // result would lie at a slice that it does not show.
      const slice = library.extractImageSliceWASM(input, parameters, vals.debug);
      // The library keeps the header of the volume, as if every slice were its first axial one.
      placeSlice(slice.internal, input.internal, plane, parameters.slice);
      return slice;
    });
  }
}
