/*
 * Cuts a box out of an image, in space and time, optionally taking only every n-th voxel or frame.
 * `getChanges` fits the sliders to the input, and `directInvokeAlgorithm` collects their values
 * into a box for the library. Afterwards it corrects the header of the result, so that the time
 * between frames and the place in the head still hold for the part.
 */
import type { Dimensions } from "../../core/types.js";
import {
  moveFirstVoxel,
  parseHeaderAndComputeOrientation,
} from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getBoxParam, voxelAxes } from "./boxparameters.js";
import { SizeBoundModule } from "../framework/sizeboundmodule.js";

export class CropImageModule extends SizeBoundModule {
  override name = "cropImage";
  /**
   * Wider than the usual 0 to 2, because the sliders for frames depend on dimension 3. Otherwise a
   * series of the same size but another length wouldn't count as a new input.
   */
  protected override watched: [number, number] = [0, 4];

  override createDescription(): ModuleDescription {
    const range = { low: -10, high: 200 };
    return {
      name: "Crop",
      description: "This algorithm performs image cropping",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Crop",
      shortname: "crp",
      inputs: baseutils.getImageToImageInputs("Load the image to be cropped"),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        ...(["i", "j", "k", "t"] as const).flatMap((axis) => [
          getBoxParam(axis, "Start", { ...range, default: 0 }),
          getBoxParam(axis, "End", { ...range, default: 10 }),
          getBoxParam(axis, "Step", { ...range, default: 1 }),
        ]),
        baseutils.getDebugParam(),
      ],
    };
  }

  /** The box may reach beyond the input by a fifth of its size, but takes only frames that exist. */
  protected override getChanges(dimensions: Dimensions): Record<string, ParameterChange> {
    const frames = dimensions[3];
    // For 100 voxels along i the margin is 20: `i0` runs from -20 to 99, `i1` from 0 to 119 and
    // `di` from 1 to 20. With 2 voxels the margin rounds to 0, and the step still may be 1.
    const changes = voxelAxes.flatMap(([place, axis]) => {
      const last = dimensions[place] - 1;
      const margin = Math.round(dimensions[place] / 5);
      return [
        [`${axis}0`, { low: -margin, high: last, default: 0 }],
        [`${axis}1`, { low: 0, high: last + margin, default: last }],
        [`d${axis}`, { low: 1, high: Math.max(1, margin), default: 1 }],
      ];
    });
    return {
      ...Object.fromEntries(changes),
      t0: { low: 0, high: frames - 1, default: 0, step: 1 },
      t1: { low: 0, high: frames - 1, default: frames - 1, step: 1 },
      dt: { low: 1, high: frames, default: 1 },
      debug: {},
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The names come from the description, so a parameter added there also goes into the box.
    // `debug` is left out, as it is no edge and is passed separately.
    const names = this.getDescription().params.map(({ varname }) => varname);
    const box = Object.fromEntries(
      names.filter((name) => name !== "debug").map((name) => [name, this.parseInteger(vals[name])]),
    );
    return this.makeOutput(vals, (library) => {
      const input = this.getInput(QivWebImage);
      const part = library.cropImageWASM(input, box, this.parseBoolean(vals.debug));
      // Filters and models of series read the time between two frames from here.
      part.getHeader().struct.pixdim[4] *= box.dt || 1;
      // Has to follow the change of `pixdim`, so that what is computed from the header includes
      // it: with a `dt` of 3, frames 2 seconds apart are now 6 apart.
      parseHeaderAndComputeOrientation(part.internal);
      // The library leaves the header's origin where it was. The new first voxel is given in units
      // of the new voxels.
      const first = voxelAxes.map(([, axis]) => (box[`${axis}0`] || 0) / (box[`d${axis}`] || 1));
      moveFirstVoxel(part.internal, first);
      return part;
    });
  }
}
