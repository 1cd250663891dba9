/*
 * Chooses an interpolation for an image and builds the parameters with which users can set it when
 * an image is resampled. The code from `suitableInterpolation` can serve as the `choice` of either
 * builder, and the reslice list takes its first entry from the single-parameter builder.
 */
import { holdsLabels } from "../../dataobjects/labelmap.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ParameterItem } from "./description.js";

/**
 * Interpolation that suits an image: nearest-neighbour (0) for labels, since no other label lies
 * between two; linear (1) for all others.
 */
export function suitableInterpolation(image: QivWebImage): 0 | 1 {
  return holdsLabels(image) ? 0 : 1;
}

export function getInterpolationParam(
  description: string,
  priority: number,
  choice: 0 | 1 | 3 = 1,
): ParameterItem {
  // With `codes` set, `choicesOf` returns the list, so `readValue` turns "3" into 3 and refuses 2.
  // Without it, any number would pass.
  return {
    name: "Interpolation",
    description,
    priority,
    advanced: false,
    gui: "dropdown",
    varname: "interpolation",
    type: "int",
    default: choice,
    fields: [0, 1, 3],
    restrictAnswer: [0, 1, 3],
    codes: true,
  };
}

/** Parameters for bringing an image onto another grid. */
export function getResliceParams(choice: 0 | 1 | 3 = 1): ParameterItem[] {
  // Panels sort by `priority`, so "Fill Value" (2) comes before "Force Float" (100) despite the
  // order here.
  return [
    getInterpolationParam(
      "Which type of interpolation to use (3 = cubic, 1 = linear, 0 = nearest-neighbor)",
      1,
      choice,
    ),
    {
      name: "Force Float",
      description: "If true force output to float",
      priority: 100,
      advanced: true,
      gui: "check",
      varname: "forcefloat",
      type: "boolean",
      default: false,
    },
    {
      name: "Fill Value",
      description: "Value to use for outside the image",
      priority: 2,
      advanced: true,
      gui: "slider",
      varname: "backgroundvalue",
      type: "float",
      default: 0.0,
    },
  ];
}
