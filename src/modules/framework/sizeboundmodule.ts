import type { Dimensions } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterChange,
  type ParameterValues,
} from "./basemodule.js";

/** A module whose parameters follow the dimensions of its input. */
export abstract class SizeBoundModule extends BaseModule {
  lastInputDimensions = [0, 0, 0, 0, 0];
  /** The first and the last dimension that matter. */
  protected watched: [first: number, last: number] = [0, 2];

  protected abstract getChanges(dimensions: Dimensions): Record<string, ParameterChange>;

  override updateOnChangedInput(
    inputs: NamedObjects | null = null,
    guiVars: ParameterValues | null = null,
  ): ModuleDescription {
    const dimensions = this.findInput(QivWebImage, "input", inputs)?.getDimensions();
    if (
      !dimensions ||
      this.compareArrays(dimensions, this.lastInputDimensions, ...this.watched) < 1
    )
      return this.getDescription();
    this.lastInputDimensions = dimensions;
    return this.adaptParameters(this.getChanges(dimensions), guiVars);
  }
}
