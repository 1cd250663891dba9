/*
 * Runs the smoothing module with another filter of the library: the parent parses the parameters
 * and looks the filter up by the field overridden here.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ModuleDescription, ParameterValues } from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { SmoothImageModule } from "./smoothimage.js";

/** Computes the gradients of an image. The parameters are those of smoothing. */
export class GradientImageModule extends SmoothImageModule {
  override name = "gradientImage";
  /**
   * Without `as const` the type would widen to string, which the parent's field doesn't admit.
   */
  protected override filter = "gradientImageWASM" as const;

  override createDescription(): ModuleDescription {
    return {
      ...super.createDescription(),
      name: "Gradient",
      description: "This algorithm computes image gradients using a 2D/3D Gaussian kernel",
      buttonName: "Gradient",
      shortname: "grad",
      inputs: baseutils.getImageToImageInputs("Input image"),
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The output exists only once this has finished.
    await super.directInvokeAlgorithm(vals);
    // Differences between voxels don't contain the header's intercept, so its scale can't apply to
    // them.
    forgetIntensities(this.getOutputObject() as QivWebImage);
  }
}
