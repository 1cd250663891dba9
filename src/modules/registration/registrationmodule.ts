/*
 * Does the work that the kinds of registration share and leaves the search itself to `register` of
 * a subclass. The search gets single frames and one initial transformation, while reslicing
 * afterwards gets the images as they came in, with all their frames. Results go to `outputs`: the
 * transformation under `output`, and the resliced target, or null, under `resliced`.
 */
import { platform } from "#platform";
import { reasonText } from "../../core/reasontext.js";
import { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { chainTransformations, isPlaceholder } from "../../dataobjects/transformationchain.js";
import { imageExtractFrame } from "../../algorithms/filters/frameextraction.js";
import {
  BaseModule,
  type ParameterItem,
  type ParameterValues,
  type ProcessingLibrary,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";

export function getHeaderParam(): ParameterItem {
  return {
    name: "Header Orient",
    description:
      "use header orientation for initial matrix. Without it half turns are tried as well, but a head that is stored as a mirror image keeps left and right exchanged",
    priority: 10,
    advanced: false,
    gui: "check",
    varname: "useheader",
    type: "boolean",
    default: true,
  };
}

/**
 * The first frame of an image. Registrations compare nothing else, and a long series would fill the
 * library's memory.
 */
function firstFrameOf(image: QivWebImage): QivWebImage {
  // Several components count like frames: one frame with three components gives 3 and is cut too.
  // An image that is single already is returned itself, not as a copy.
  const [, , , frames, components] = image.getDimensions();
  return frames * components > 1 ? imageExtractFrame(image) : image;
}

/** Finds the transformation from a reference to a target, and can reslice the target with it. */
export abstract class RegistrationModule extends BaseModule {
  /** Finds the transformation between two single frames. */
  protected abstract register(
    reference: QivWebImage,
    target: QivWebImage,
    initial: QivWebBaseTransformation | null,
    vals: ParameterValues,
    library: ProcessingLibrary,
  ): QivWebBaseTransformation;

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // Writes into the values that were passed in, so this has to come before the callback below
    // reads them, and it overrules the caller's choice.
    if (platform.environment !== "node") {
      // Pages show the resliced image, and their log tells how the search goes on.
      vals.doreslice = true;
      vals.debug = true;
    }
    return this.makeOutput(vals, (library) => {
      const reference = this.getInput(QivWebImage, "reference");
      const target = this.getInput(QivWebImage, "target");
      const given = this.findInput(QivWebBaseTransformation, "initial");
      // A missing transformation or a placeholder is passed on as it is. Any other is first
      // chained with regard to both images.
      const initial =
        given && !isPlaceholder(given) ? chainTransformations([given], reference, target) : given;
      // `as const` makes this a tuple of two, which TypeScript needs to spread it into the fixed
      // parameters of `register`.
      const stills = [firstFrameOf(reference), firstFrameOf(target)] as const;
      const transformation = this.register(...stills, initial, vals, library);
      // Stored before the reslicing, so the transformation is still there if that fails. Setting
      // `resliced` to null keeps an image of an earlier run from being taken for this one's.
      this.outputs.output = transformation;
      this.outputs.resliced = null;
      if (!this.parseBoolean(vals.doreslice)) return transformation;
      try {
        this.outputs.resliced = baseutils.resliceRegistrationOutput(library, reference, target, transformation); // prettier-ignore
      } catch (reason) {
        const text = `The transformation was found, but the target can't be resliced with it. ${reasonText(reason)}`;
        throw new Error(text, { cause: reason });
      }
      return transformation;
    });
  }

  /** Parameters for the library that all kinds of registration share. */
  protected getSearchParameters(vals: ParameterValues) {
    // Some names change on the way: `imagesmoothing` becomes `smoothing`, and `norm` becomes
    // `normalize`. Subclasses spread the result into their own parameters and also pass `debug` on
    // as a separate argument.
    return {
      intscale: this.parseInteger(vals.intscale),
      numbins: this.parseInteger(vals.numbins),
      levels: this.parseInteger(vals.levels),
      smoothing: this.parseNumber(vals.imagesmoothing),
      optimization: baseutils.getOptimizationCode(vals.optimization),
      stepsize: this.parseNumber(vals.stepsize),
      metric: baseutils.getMetricCode(vals.metric),
      steps: this.parseInteger(vals.steps),
      iterations: this.parseInteger(vals.iterations),
      resolution: this.parseNumber(vals.resolution),
      normalize: this.parseBoolean(vals.norm),
      debug: this.parseBoolean(vals.debug),
    };
  }
}
