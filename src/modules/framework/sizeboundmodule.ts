import type { Dimensions } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { BaseModule, type NamedObjects, type ParameterChange } from "./basemodule.js";

/** A module whose parameters follow the dimensions of its input. */
export abstract class SizeBoundModule extends BaseModule {
  lastInputDimensions = [0, 0, 0, 0, 0];
  /** First and last dimension of the input that the parameters depend on. */
  protected watched: [first: number, last: number] = [0, 2];

  protected abstract getChanges(dimensions: Dimensions): Record<string, ParameterChange>;

  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    const dimensions = this.findInput(QivWebImage, "input", inputs)?.getDimensions();
    return dimensions ? this.getChanges(dimensions) : {};
  }

  protected override isNewInput(inputs: NamedObjects | null): boolean {
    const dimensions = this.findInput(QivWebImage, "input", inputs)?.getDimensions();
    const last = this.lastInputDimensions;
    if (!dimensions || this.compareArrays(dimensions, last, ...this.watched) < 1) return false;
    this.lastInputDimensions = dimensions;
    return true;
  }
}
