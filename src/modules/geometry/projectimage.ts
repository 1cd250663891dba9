/*
 * Turns a volume into a flat image along one axis, by maximum intensity, shading or averaging.
 * directInvokeAlgorithm settles the mask, the axis and the ray direction first, lets the
 * processing library cast the rays, and then places the result in the middle of the volume. Axis,
 * threshold and window controls come from the shared projection code, as does the rule for the
 * viewing direction.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { placeSlice } from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ModuleDescription, ParameterValues } from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { bringToGrid } from "../framework/secondimage.js";
import {
  axisOf,
  getAxisParam,
  getThresholdParam,
  getWindowParam,
  ProjectionModule,
} from "./projectionmodule.js";

/**
 * Both lists in the description are copies of this one, so changing one of them leaves the others
 * alone. directInvokeAlgorithm compares against the same texts.
 */
const modes = ["mip", "project", "average"];

/** The axis along which an image is shortest, in millimetres. */
function thinnestAxis(image: QivWebImage): number {
  // Voxel counts alone would mislead when the spacing differs: 10 voxels of 1.5 mm are thinner
  // than 8 of 3 mm. When sides are equal the first one wins, so 182 x 218 x 182 mm gives x.
  const spacing = image.getSpacing();
  const [x, y, z] = image.getDimensions().map((count, axis) => count * spacing[axis]);
  return [x, y, z].indexOf(Math.min(x, y, z));
}

export class ProjectImageModule extends ProjectionModule {
  override name = "projectImage";

  override createDescription(): ModuleDescription {
    return {
      name: "Project 3D->2D",
      description: "Projects an image to a 2D image, by maximum intensity or shaded projection",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Project",
      shortname: "prj",
      inputs: [
        {
          type: "image",
          name: "Input Image",
          description: "The image to be projected",
          varname: "input",
          shortname: "i",
          required: true,
          guiviewer: "viewer1",
          guiviewerinput: "image",
        },
        {
          type: "image",
          name: "Mask Image",
          description: "The mask used to estimate the boundary",
          varname: "mask",
          shortname: "m",
          required: false,
          guiviewer: "viewer1",
          guiviewertype: "overlay",
          colortype: "Red",
        },
      ],
      outputs: baseutils.getImageToImageOutputs("", "viewer2"),
      params: [
        {
          name: "Mode",
          description:
            "The mode of projection: maximum intensity (mip), shaded (project) or average",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "mode",
          type: "string",
          default: "mip",
          fields: [...modes],
          restrictAnswer: [...modes],
        },
        {
          name: "UseMask",
          description:
            "If true use the mask for the projection. The result is then no maximum intensity projection",
          priority: 1,
          advanced: false,
          gui: "check",
          varname: "usemask",
          type: "boolean",
          default: false,
        },
        {
          name: "Sigma",
          description: "The gaussian kernel standard deviation (either in voxels or mm)",
          priority: 1,
          advanced: true,
          gui: "slider",
          varname: "sigma",
          type: "float",
          default: 0.0,
          low: 0.0,
          high: 3.0,
        },
        {
          name: "Flip",
          description: "If true project along the increasing axis",
          priority: 10,
          advanced: false,
          gui: "check",
          varname: "flip",
          type: "boolean",
          default: false,
        },
        getAxisParam(),
        {
          name: "Gradient Sigma",
          description:
            "The gaussian kernel standard deviation for gradient computation (in 'project' mode)",
          priority: 8,
          advanced: true,
          gui: "slider",
          varname: "gradsigma",
          type: "float",
          default: 2.0,
          low: 0.0,
          high: 4.0,
          step: 0.5,
        },
        getThresholdParam({ default: 1, low: 0, high: 100000 }),
        getWindowParam(10),
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    return this.makeOutput(vals, async (library) => {
      const image = this.getInput(QivWebImage);
      // A loaded mask is ignored unless the box is ticked. If it is ticked without a mask, the run
      // goes on and the library receives 0 in its place.
      const given = this.parseBoolean(vals.usemask) ? this.findInput(QivWebImage, "mask") : null;
      const mask = given && (await bringToGrid(image, given, "mask"));
      // The text "auto" gives -1. The axis is settled here and not left to the library, because
      // the placing below must know along which axis the rays ran.
      const named = axisOf(vals.axis);
      const axis = named >= 0 ? named : thinnestAxis(image);
      // The library gets no mode as such. Both "project" and "average" clear domip, and a
      // gradsigma of 0 is what marks averaging, so "project" with its Gradient Sigma at 0 sends
      // the same parameters as "average". The flip from getDirection is already reversed for LPS
      // images, so that the same side of the patient is shown.
      const parameters = {
        domip: vals.mode === "mip",
        ...this.getDirection(vals.flip, image),
        axis,
        sigma: this.parseNumber(vals.sigma),
        gradsigma: vals.mode === "average" ? 0.0 : this.parseNumber(vals.gradsigma),
        window: this.parseInteger(vals.window),
        threshold: this.parseNumber(vals.threshold),
      };
      const debug = this.parseBoolean(vals.debug);
      const output = library.projectImageWASM(image, mask ?? 0, parameters, debug);
      // The projection shows all slices, so it gets the place of the middle one.
      const middle = (image.getDimensions()[axis] - 1) / 2;
      placeSlice(output.internal, image.internal, axis, middle);
      // Shaded values are no longer on the intensity scale of the input, whereas a maximum or an
      // average still is.
      return vals.mode === "project" ? forgetIntensities(output) : output;
    });
  }
}
