import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type NamedObjects,
  type ParameterChange,
  type ParameterItem,
} from "../framework/basemodule.js";

/** A slider for the voxel size along an axis in millimetres: `xsp`, `ysp` or `zsp`. */
export function getSpacingParam(
  axis: "X" | "Y" | "Z",
  name: string,
  description: string,
  range: ParameterChange & { default: number },
): ParameterItem {
  return {
    name,
    description,
    priority: "XYZ".indexOf(axis) + 1,
    advanced: false,
    gui: "slider",
    varname: `${axis.toLowerCase()}sp`,
    type: "float",
    ...range,
  };
}

/** A module that changes the spacing of an image. Its sliders range around the present spacing. */
export abstract class SpacingModule extends BaseModule {
  lastInputSpacing = [1.0, 1.0, 1.0];

  protected abstract getRange(spacing: number): ParameterChange;

  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    const spacing = this.findInput(QivWebImage, "input", inputs)?.getSpacing();
    if (!spacing) return {};
    const [xsp, ysp, zsp] = spacing.map((size) => ({ ...this.getRange(size), default: size }));
    return { xsp, ysp, zsp };
  }

  protected override isNewInput(inputs: NamedObjects | null): boolean {
    const spacing = this.findInput(QivWebImage, "input", inputs)?.getSpacing();
    if (!spacing) return false;
    const difference = this.compareArrays(spacing, this.lastInputSpacing, 0, 2);
    if (difference < 0.01 * Math.min(1, ...spacing.slice(0, 3))) return false;
    this.lastInputSpacing = spacing;
    return true;
  }
}
