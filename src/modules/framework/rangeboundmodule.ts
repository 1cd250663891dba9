import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterChange,
  type ParameterValues,
} from "./basemodule.js";

type Range = [min: number, max: number];

/** Maps of probabilities differ by far less than images of millions of counts. */
function hasChanged(difference: number, [min, max]: Range): boolean {
  return difference > 0 && difference >= Math.min(1, 0.01 * (max - min));
}

/** A module whose parameters follow the intensities of an input. */
export abstract class RangeBoundModule extends BaseModule {
  lastInputRange: Range = [0, 0];
  protected watchedInput = "input";

  protected abstract getChanges(range: Range, image: QivWebImage): Record<string, ParameterChange>;

  override updateOnChangedInput(
    inputs: NamedObjects | null = null,
    guiVars: ParameterValues | null = null,
  ): ModuleDescription {
    const image = this.findInput(QivWebImage, this.watchedInput, inputs);
    const range = image?.getIntensityRange();
    if (!image || !range) return this.getDescription();
    const difference = this.compareArrays(range, this.lastInputRange);
    if (!hasChanged(difference, range)) return this.getDescription();
    this.lastInputRange = range;
    return this.adaptParameters(this.getChanges(range, image), guiVars);
  }
}
