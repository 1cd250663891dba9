import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { BaseModule, type NamedObjects, type ParameterChange } from "./basemodule.js";

type Range = [min: number, max: number];

/**
 * Whether a range of intensities has changed enough to matter. For small ranges, such as that of
 * probabilities, a hundredth of the range is enough.
 */
function hasChanged(difference: number, [min, max]: Range): boolean {
  return difference > 0 && difference >= Math.min(1, 0.01 * (max - min));
}

/** A module whose parameters follow the intensities of an input. */
export abstract class RangeBoundModule extends BaseModule {
  lastInputRange: Range = [0, 0];
  protected watchedInput = "input";

  protected abstract getChanges(range: Range, image: QivWebImage): Record<string, ParameterChange>;

  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    const image = this.findInput(QivWebImage, this.watchedInput, inputs);
    const range = image?.getIntensityRange();
    return image && range ? this.getChanges(range, image) : {};
  }

  protected override isNewInput(inputs: NamedObjects | null): boolean {
    const range = this.findInput(QivWebImage, this.watchedInput, inputs)?.getIntensityRange();
    if (!range || !hasChanged(this.compareArrays(range, this.lastInputRange), range)) return false;
    this.lastInputRange = range;
    return true;
  }
}
