/*
 * Resamples an image to a voxel spacing chosen per axis. When an input arrives,
 * updateOnChangedInput centres the three spacing sliders on the spacing of that image and
 * remembers it in lastInputSpacing, so the sliders move only when the spacing really changes. On a
 * run, directInvokeAlgorithm gathers the panel values into one parameter object and hands it to
 * the library with the image.
 */
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterItem,
  type ParameterValues,
} from "./basemodule.js";
import * as baseutils from "./baseutils.js";
import { getInterpolationParam } from "./interpolationparam.js";

/** Without a spacing of its own an axis keeps that of the input. */
function getSpacingParam(axis: "X" | "Y" | "Z", name: string, priority: number): ParameterItem {
  // The varname is built from the axis, so "X" gives "xsp". The other methods use xsp, ysp and zsp
  // as keys, so the pattern must stay in step with them. No bounds are set here, since they depend
  // on the input.
  return {
    name,
    description: `Desired voxel spacing in ${axis} direction`,
    priority,
    advanced: false,
    gui: "slider",
    varname: `${axis.toLowerCase()}sp`,
    type: "float",
    default: -1.0,
  };
}

/** The largest of 0.1, 0.01 and so on that is no more than a tenth of the spacing. */
function stepFor(spacing: number): number {
  // For a spacing of 0.5 the limit is 0.05, so 0.1 is divided once and 0.01 comes back. For a
  // spacing of 2.0 the limit is 0.2 and 0.1 stays.
  let step = 0.1;
  while (step > 0.1 * spacing) step /= 10;
  return step;
}

export class ResampleImageModule extends BaseModule {
  override name = "resampleImage";
  lastInputSpacing = [1.0, 1.0, 1.0];

  override createDescription(): ModuleDescription {
    return {
      name: "Resample Image",
      description: "Resamples an existing image",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Resample",
      shortname: "rsp",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        getSpacingParam("X", "XSpacing", 1),
        getSpacingParam("Y", "Y Spacing", 2),
        getSpacingParam("Z", "Z Spacing", 3),
        getInterpolationParam(
          "Type of interpolation to use (0 = nearest-neighbor, 1 = linear, 3 = cubic)",
          4,
        ),
        {
          name: "Background Value",
          description: "value to use for outside the image",
          priority: 100,
          advanced: true,
          gui: "entrywidget",
          varname: "backgroundvalue",
          type: "float",
          default: 0.0,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  /** The sliders stand around the spacing of the input. */
  override updateOnChangedInput(
    inputs: NamedObjects | null = null,
    guiVars: ParameterValues | null = null,
  ): ModuleDescription {
    const spacing = this.findInput(QivWebImage, "input", inputs)?.getSpacing();
    // Without an image, or with nearly the same spacing as before, the description goes back as it
    // is, so values set in the panel are not reset.
    if (!spacing || this.compareArrays(spacing, this.lastInputSpacing, 0, 2) < 0.01)
      return this.getDescription();
    this.lastInputSpacing = spacing;
    // A spacing of 2.0 gives a slider from 0.66 to 6.0 in steps of 0.1 that starts at 2.0. Only
    // the first three entries are taken, in the order x, y, z.
    const [xsp, ysp, zsp] = spacing.map((size) => {
      return { low: 0.33 * size, high: 3.0 * size, step: stepFor(size), default: size };
    });
    return this.adaptParameters({ xsp, ysp, zsp }, guiVars);
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const parameters = {
      spacing: [vals.xsp, vals.ysp, vals.zsp].map((value) => this.parseNumber(value)),
      interpolation: this.parseInteger(vals.interpolation),
      backgroundValue: this.parseNumber(vals.backgroundvalue),
    };
    return this.callLibrary(vals, (library) =>
      library.resampleImageWASM(this.getInput(QivWebImage), parameters, vals.debug),
    );
  }
}
