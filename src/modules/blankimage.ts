import { QivWebImage } from "../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterValues,
} from "./basemodule.js";
import * as baseutils from "./baseutils.js";
import { getBoxParam, voxelAxes } from "./boxparameters.js";

/** These stand for the first and the last voxel of whatever image comes. */
const defaultMin = -1;
const defaultMax = 10001;

export class BlankImageModule extends BaseModule {
  override name = "blankImage";
  lastInputDimensions = [0, 0, 0];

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
  override updateOnChangedInput(
    inputs: NamedObjects | null = null,
    guiVars: ParameterValues | null = null,
  ): ModuleDescription {
    const dimensions = this.findInput(QivWebImage, "input", inputs)?.getDimensions();
    if (!dimensions || this.compareArrays(dimensions, this.lastInputDimensions, 0, 2) < 1)
      return this.getDescription();
    this.lastInputDimensions = dimensions;
    const changes = voxelAxes.flatMap(([place, axis]) => {
      const range = { low: 0, high: dimensions[place] - 1 };
      return [
        [`${axis}0`, { ...range, default: range.low }],
        [`${axis}1`, { ...range, default: range.high }],
      ];
    });
    return this.adaptParameters(Object.fromEntries(changes), guiVars);
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const image = this.getInput(QivWebImage);
    const box: Record<string, number> = {};
    for (const [place, axis] of voxelAxes) {
      const [start, end] = [`${axis}0`, `${axis}1`];
      if (this.parseInteger(vals[start]) === defaultMin) vals[start] = 0;
      if (this.parseInteger(vals[end]) === defaultMax) vals[end] = image.getDimensions()[place] - 1;
      for (const edge of [start, end]) box[edge] = this.parseInteger(vals[edge]);
    }
    await this.callLibrary(vals, (library) =>
      library.blankImageWASM(image, box, this.parseBoolean(vals.debug)),
    );
  }
}
