/*
 * Divides an image into classes by its histogram and can smooth the labels with a Markov random
 * field. The panel combines parameters of its own with those of getMarkovParams. The work is done
 * in segment, which takes a library that is already running and returns the labels without storing
 * them. A run from the panel goes through directInvokeAlgorithm, which wraps segment in makeOutput
 * to get the library and deliver the result.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
  type ProcessingLibrary,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getMarkovParams } from "./markovparams.js";

export class SegmentImageModule extends BaseModule {
  override name = "segmentImage";

  override createDescription(): ModuleDescription {
    // The prefix "MRF" turns the shared names into "mrfconvergence" and "mrfiterations", while
    // "smoothness" and "internaliterations" stay without it. Smoothness starts at 0.0, so by
    // default the classes come from the histogram alone. The priorities of the shared parameters,
    // 6 to 8, fit between those of the smoothed histogram and the noise.
    return {
      name: "Segment Image",
      description:
        "Segments an image into classes by its histogram, and if smoothness is above 0.0 with MRF segmentation on top of this",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Segment",
      shortname: "sgm",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs("", "viewer1", "overlay"),
      params: [
        {
          name: "Num Classes",
          description: "Number of classes to segment image into",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "numclasses",
          type: "int",
          default: 3,
          low: 2,
          high: 8,
        },
        {
          name: "Maximum Sigma Ratio",
          description:
            "The ratio enforced between the smallest and the largest standard deviation of the classes",
          priority: 2,
          advanced: true,
          gui: "slider",
          varname: "maxsigmaratio",
          type: "float",
          default: 0.2,
          low: 0.0,
          high: 1.0,
        },
        {
          name: "Robust",
          description: "If true, use a robust range that leaves out outliers before segmenting",
          priority: 3,
          advanced: true,
          gui: "check",
          varname: "robust",
          type: "boolean",
          default: false,
        },
        {
          name: "Number of Bins",
          description: "Number of bins in the histogram",
          priority: 4,
          advanced: false,
          gui: "slider",
          varname: "numbins",
          type: "int",
          default: 256,
          low: 32,
          high: 1024,
        },
        {
          name: "Smooth Histogram",
          description: "If true (default), smooth the histogram",
          priority: 5,
          advanced: true,
          gui: "check",
          varname: "smoothhisto",
          type: "boolean",
          default: true,
        },
        ...getMarkovParams({ default: 0.0, low: 0.0, high: 100.0 }, "MRF"),
        {
          name: "Noise Sigma",
          description:
            "An estimate of the standard deviation of the noise, which makes the method more robust",
          priority: 9,
          advanced: true,
          gui: "slider",
          varname: "noisesigma2",
          type: "float",
          default: 0.0,
          low: 0.0,
          high: 1000,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  /** The labels of the first volume, 0 for the darkest class. The library must have started. */
  segment(image: QivWebImage, vals: ParameterValues, library: ProcessingLibrary): QivWebImage {
    // Frame and component are fixed at 0, so further volumes of a series play no part in the
    // result. The other keys match the varnames of the panel, including the prefixed ones. A
    // caller that uses segment directly must supply a value for each of them, since no defaults
    // are filled in here.
    const parameters = {
      frame: 0,
      component: 0,
      numclasses: this.parseInteger(vals.numclasses),
      numbins: this.parseInteger(vals.numbins),
      maxsigmaratio: this.parseNumber(vals.maxsigmaratio),
      robust: this.parseBoolean(vals.robust),
      smoothhisto: this.parseBoolean(vals.smoothhisto),
      smoothness: this.parseNumber(vals.smoothness),
      mrfconvergence: this.parseNumber(vals.mrfconvergence),
      mrfiterations: this.parseInteger(vals.mrfiterations),
      internaliterations: this.parseInteger(vals.internaliterations),
      noisesigma2: this.parseNumber(vals.noisesigma2),
    };
    // The voxels now hold class numbers. Whatever the input said about the scale or range of its
    // intensities does not apply to them, so it is dropped before the image is returned.
    return forgetIntensities(library.segmentImageWASM(image, parameters, vals.debug));
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The input is fetched inside the callback, when the library is at hand, and segment gets the
    // same panel values that makeOutput receives.
    return this.makeOutput(vals, (library) =>
      this.segment(this.getInput(QivWebImage), vals, library),
    );
  }
}
