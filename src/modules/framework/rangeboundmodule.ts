import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterChange,
  type ParameterValues,
} from "./basemodule.js";

/** A module whose parameters follow the intensities of an input. */
export abstract class RangeBoundModule extends BaseModule {
  lastInputRange: [min: number, max: number] = [0, 0];
  protected watchedInput = "input";

  protected abstract getChanges(
    range: [min: number, max: number],
    image: QivWebImage,
  ): Record<string, ParameterChange>;

  override updateOnChangedInput(
    inputs: NamedObjects | null = null,
    guiVars: ParameterValues | null = null,
  ): ModuleDescription {
    const image = this.findInput(QivWebImage, this.watchedInput, inputs);
    const range = image?.getIntensityRange();
    if (!image || !range || this.compareArrays(range, this.lastInputRange) < 1.0)
      return this.getDescription();
    this.lastInputRange = range;
    return this.adaptParameters(this.getChanges(range, image), guiVars);
  }
}
