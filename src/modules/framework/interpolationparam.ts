import type { ParameterItem } from "./description.js";

export function getInterpolationParam(description: string, priority: number): ParameterItem {
  return {
    name: "Interpolation",
    description,
    priority,
    advanced: false,
    gui: "dropdown",
    varname: "interpolation",
    type: "int",
    default: 1,
    fields: [0, 1, 3],
    restrictAnswer: [0, 1, 3],
  };
}
