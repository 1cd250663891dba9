/*
 * Passes an image and a box of voxels to the blanking of the library. The sliders start with
 * placeholder edges, since the size of the image isn't known yet; `getChanges` fits them to an
 * input once there is one. Runs without fitted sliders still work, because `directInvokeAlgorithm`
 * replaces the placeholders itself.
 */
import type { Dimensions } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getBoxParam, voxelAxes } from "./boxparameters.js";
import { SizeBoundModule } from "../framework/sizeboundmodule.js";

/** Defaults that stand for the first and the last voxel of any image. */
const defaultMin = -1;
/**
 * Only exactly this number means the last voxel; 10000 would go to the library as it is.
 */
const defaultMax = 10001;

export class BlankImageModule extends SizeBoundModule {
  override name = "blankImage";

  override createDescription(): ModuleDescription {
    return {
      name: "Blank Image",
      description: "This algorithm performes image blanking",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "blk",
      inputs: baseutils.getImageToImageInputs("Load the image to be blanked"),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        ...voxelAxes.flatMap(([, axis]) => [
          getBoxParam(axis, "Start", { default: defaultMin }),
          getBoxParam(axis, "End", { default: defaultMax }),
        ]),
        baseutils.getDebugParam(),
      ],
    };
  }

  /** The box may be as large as the input. */
  protected override getChanges(dimensions: Dimensions): Record<string, ParameterChange> {
    // The keys must match the `varname`s made by `getBoxParam`. For 64 voxels along i, both edges
    // range from 0 to 63, `i0` starts at 0 and `i1` at 63.
    const changes = voxelAxes.flatMap(([place, axis]) => {
      const range = { low: 0, high: dimensions[place] - 1 };
      return [
        [`${axis}0`, { ...range, default: range.low }],
        [`${axis}1`, { ...range, default: range.high }],
      ];
    });
    return Object.fromEntries(changes);
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const image = this.getInput(QivWebImage);
    const box: Record<string, number> = {};
    for (const [place, axis] of voxelAxes) {
      const [start, end] = [`${axis}0`, `${axis}1`];
      // The real edges are written back into `vals`, so `makeOutput` receives them in place of the
      // placeholders. With 30 slices, a `k1` of 10001 becomes 29.
      if (this.parseInteger(vals[start]) === defaultMin) vals[start] = 0;
      if (this.parseInteger(vals[end]) === defaultMax) vals[end] = image.getDimensions()[place] - 1;
      for (const edge of [start, end]) box[edge] = this.parseInteger(vals[edge]);
    }
    await this.makeOutput(vals, (library) =>
      library.blankImageWASM(image, box, this.parseBoolean(vals.debug)),
    );
  }
}
