/** Shared by the modules that project volumes to flat images and back. */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterChange,
  type ParameterItem,
} from "../framework/basemodule.js";

const axes = ["x", "y", "z", "auto"];

export function getAxisParam(): ParameterItem {
  return {
    name: "Axis",
    description: "Which axis to project along ('x', 'y', 'z', 'auto')",
    priority: 1,
    advanced: false,
    gui: "dropdown",
    varname: "axis",
    type: "string",
    default: "y",
    fields: [...axes],
    restrictAnswer: [...axes],
  };
}

/** The axis that a text names, -1 for none: the processing library then chooses by itself. */
export function axisOf(text: unknown): number {
  return ["x", "y", "z"].findLastIndex((axis) => String(text).includes(axis));
}

export function getWindowParam(high: number): ParameterItem {
  return {
    name: "Windowsize",
    description: "Number of voxels to average in 'average' or 'project' mode",
    priority: 20,
    advanced: false,
    gui: "slider",
    varname: "window",
    type: "int",
    default: 3,
    low: 1,
    high,
  };
}

export function getThresholdParam(
  range: Pick<ParameterItem, "low" | "high"> & { default: number },
): ParameterItem {
  return {
    name: "Threshold",
    description: "The intensity threshold to detect background in shaded projection",
    priority: 100,
    advanced: true,
    gui: "slider",
    varname: "threshold",
    type: "float",
    ...range,
    step: 0.1,
  };
}

export abstract class ProjectionModule extends BaseModule {
  /**
   * Direction of the rays for the processing library. In LPS images the x and y axes run the other
   * way.
   */
  protected getDirection(flip: unknown, volume: QivWebImage): { flip: boolean; lps: boolean } {
    const lps = volume.getOrientationName() === "LPS";
    return { flip: this.parseBoolean(flip) !== lps, lps };
  }

  /** The threshold follows the intensities of the input. */
  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    const range = this.findInput(QivWebImage, "input", inputs)?.getIntensityRange();
    if (!range) return {};
    const [low, high] = range;
    return { threshold: { low, high, default: 0.95 * low + 0.05 * high } };
  }

  /** Leaves the panel's values as they are. */
  override updateOnChangedInput(inputs: NamedObjects | null = null): ModuleDescription {
    return super.updateOnChangedInput(inputs);
  }
}
