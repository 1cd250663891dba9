import type { ParameterItem } from "../framework/basemodule.js";

/** Parameters for fitting a grid transformation to a displacement field. */
export function getFieldFittingParams(): ParameterItem[] {
  return [
    {
      name: "Smoothness",
      description: "Extra regularization smoothness term weight",
      priority: 12,
      advanced: false,
      gui: "slider",
      varname: "lambda",
      type: "float",
      default: 0.1,
      low: 0.0,
      high: 1.0,
    },
    {
      name: "Tolerance",
      description: "Fitting to tolerance",
      priority: 5,
      advanced: false,
      gui: "slider",
      varname: "tolerance",
      type: "float",
      default: 0.001,
    },
    {
      name: "Window Size",
      description: "Fitting quality",
      priority: 7,
      advanced: false,
      gui: "slider",
      varname: "windowsize",
      type: "float",
      default: 2.0,
      low: 1.0,
      high: 2.0,
    },
    {
      name: "Spacing",
      description: "The control point spacing of the output grid transform",
      priority: 2,
      advanced: false,
      gui: "slider",
      varname: "spacing",
      type: "float",
      default: 25.0,
      low: 2.0,
      high: 50.0,
    },
  ];
}
