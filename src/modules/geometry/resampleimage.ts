/*
 * Resamples an image to another voxel spacing and fits its controls to the image at hand.
 * `isNewInput` compares the image's spacing and suitable interpolation with those remembered from
 * earlier inputs, while `fitParameters` supplies slider ranges and defaults that match the image.
 * `directInvokeAlgorithm` parses the chosen values and hands them with the image to the WASM
 * library inside `makeOutput`. The spacing part of this comes from `SpacingModule`, and the
 * interpolation is added here.
 */
import { toRecordedSpacing } from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  NamedObjects,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getInterpolationParam, suitableInterpolation } from "../framework/interpolationparam.js";
import { getSpacingParam, SpacingModule } from "./spacingmodule.js";

/** A spacing of -1 keeps that of the input. */
const ofInput = { default: -1.0 };

/** The largest of 0.1, 0.01 and so on that is no more than a tenth of the spacing. */
function stepFor(spacing: number): number {
  // A spacing of 2 keeps the step 0.1, since that is below 0.2. A spacing of 0.5 goes on to 0.01,
  // since 0.1 is above 0.05.
  let step = 0.1;
  while (step > 0.1 * spacing) step /= 10;
  return step;
}

export class ResampleImageModule extends SpacingModule {
  override name = "resampleImage";
  private lastInterpolation = 1;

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
        getSpacingParam("X", "XSpacing", "Desired voxel spacing in X direction", ofInput),
        getSpacingParam("Y", "Y Spacing", "Desired voxel spacing in Y direction", ofInput),
        getSpacingParam("Z", "Z Spacing", "Desired voxel spacing in Z direction", ofInput),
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

  protected override getRange(spacing: number): ParameterChange {
    // A spacing of 2 gives a slider from 0.66 to 6 in steps of 0.1.
    return { low: 0.33 * spacing, high: 3.0 * spacing, step: stepFor(spacing) };
  }

  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    const image = this.findInput(QivWebImage, "input", inputs);
    if (!image) return {};
    const interpolation = { default: suitableInterpolation(image) };
    return { ...super.fitParameters(inputs), interpolation };
  }

  /** A change between labels and intensities counts as new, since it needs another interpolation. */
  protected override isNewInput(inputs: NamedObjects | null): boolean {
    const image = this.findInput(QivWebImage, "input", inputs);
    const before = this.lastInterpolation;
    if (image) this.lastInterpolation = suitableInterpolation(image);
    // The inherited check must stand first, because it also stores the present spacing. Behind a
    // true left side of `||` it would be skipped, and the next call with the same image would
    // report a new input again.
    return super.isNewInput(inputs) || this.lastInterpolation !== before;
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The order x, y, z has to match the axes of the spacing array.
    const wanted = [vals.xsp, vals.ysp, vals.zsp].map((value) => this.parseNumber(value));
    const sampling = {
      interpolation: this.parseInteger(vals.interpolation),
      backgroundValue: this.parseNumber(vals.backgroundvalue),
    };
    return this.makeOutput(vals, (library) => {
      const input = this.getInput(QivWebImage);
      const spacing = toRecordedSpacing(input.internal, wanted);
      return library.resampleImageWASM(input, { spacing, ...sampling }, vals.debug);
    });
  }
}
