/*
 * Holds what the fitting of a field and the inversion of a transformation have in common: their
 * parameters, and the rule that fits the grid spacing to an image. Both modules thus offer the
 * same limits and change them alike.
 */
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ParameterChange, ParameterItem } from "../framework/basemodule.js";
import { fitPointSpacing, type PointSpacing } from "./controlpoints.js";

/**
 * In millimetres. These are the slider's first values and also the base that is scaled for small
 * images.
 */
const usualSpacing: PointSpacing = { default: 25, low: 2, high: 50 };

/** Fits the spacing of the grid to the image on which the displacements were measured. */
export function fitFieldSpacing(image: QivWebImage | null): Record<string, ParameterChange> {
  // An image whose longest side is 40 mm has the scale 40 / 200 = 0.2, so the default becomes 5
  // and the limits 0.4 and 10. From 100 mm on, the usual values stay.
  return image ? { spacing: fitPointSpacing(usualSpacing, image) } : {};
}

/** Parameters for fitting a grid transformation to a displacement field. */
export function getFieldFittingParams(): ParameterItem[] {
  // The list is new on each call, so a caller may change it. Spacing must stay last, because
  // ApproximateFieldModule takes it off the end.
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
      ...usualSpacing,
    },
  ];
}
