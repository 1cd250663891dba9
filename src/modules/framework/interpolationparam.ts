import type { ParameterItem } from "./description.js";

export function getInterpolationParam(
  description: string,
  priority: number,
  choice: 0 | 1 | 3 = 1,
): ParameterItem {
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
  };
}
