/*
 * Averages a functional series over regions, filters the averages and removes unwanted signals
 * from them. The region signals, the global signal, the nuisance signals and the given motion are
 * gathered by name as matrices with a row for each frame. They all pass through the same filters,
 * then everything but the region signals is joined into one matrix of regressors. The region
 * signals without these regressors are the result.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import { imageExtractFrame } from "../../algorithms/filters/frameextraction.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { bringToGrid } from "../framework/secondimage.js";
import { checkBand, filterSeries, getBandParams } from "./bandfilter.js";
import { removeRegressors } from "./regression.js";

/** Series by name, such as "signal" or "motion", in the order in which they were computed. */
type NamedSeries = Record<string, QivWebMatrix>;

/** Thresholds that find the brain roughly, by its intensities. */
const brain = { low: 1, high: 10000, replacein: true, replaceout: true, invalue: 1, outvalue: 0 };

/** Turns a functional series into clean time courses of its regions, which can be correlated. */
export class functionalConnectivityPreprocessingModule extends BaseModule {
  override name = "funcConnectivityPreprocessing";

  /**
   * The varname of an input is the key by which directInvokeAlgorithm looks it up, so both have to
   * change together.
   */
  override createDescription(): ModuleDescription {
    return {
      name: "functional Preprocessing",
      description:
        "Takes an input time series and ROI map and Nuisance Map and Motion Matrix and Filter Matrix and returns a clean time series  matrix",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Calculate",
      shortname: "conn",
      inputs: [
        {
          type: "image",
          name: "Input Time series Image",
          description: "The image to compute on",
          varname: "input",
          shortname: "i",
          required: true,
          guiviewer: "viewer1",
          guiviewerinput: "image",
        },
        {
          type: "image",
          name: "Parcellation",
          description: "The parcellation image",
          varname: "parcellation",
          shortname: "p",
          required: true,
          guiviewer: "viewer1",
          guiviewertype: "overlay",
          colortype: "Orange",
        },
        {
          type: "image",
          name: "Nuisance Mask",
          description: "The nuisance mask",
          varname: "nuisance",
          shortname: "n",
          required: false,
          guiviewer: "viewer1",
          guiviewertype: "overlay",
          colortype: "Red",
        },
        {
          type: "matrix",
          name: "Motion",
          description: "The motion regressor matrix",
          varname: "motion",
          shortname: "m",
          required: false,
        },
        {
          type: "vector",
          name: "Weights",
          description: "(Optional). The framewise weight vector",
          varname: "weight",
          shortname: "w",
          required: false,
        },
      ],
      outputs: [
        {
          type: "matrix",
          name: "Filtered Matrix",
          description: "The final filtered timeseries matrix",
          varname: "output",
          shortname: "f",
          extension: ".matr",
        },
      ],
      params: [
        ...getBandParams(),
        {
          name: "Remove Global Signal",
          description: "Determines whether global signal is removed",
          priority: 7,
          advanced: true,
          gui: "check",
          varname: "globalsignal",
          type: "boolean",
          default: true,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const input = this.getInput(QivWebImage);
    const givenRegions = this.getInput(QivWebImage, "parcellation");
    // These three inputs are optional and may be absent, unlike the two above.
    const givenNuisance = this.findInput(QivWebImage, "nuisance");
    const motion = this.findInput(QivWebMatrix, "motion");
    const weight = this.findInput(QivWebMatrix, "weight");
    const debug = this.parseBoolean(vals.debug);
    const [low, high, tr] = [vals.low, vals.high, vals.tr].map((value) => this.parseNumber(value));

    const frames = input.getDimensions()[3];
    // Row n of the weights belongs to frame n. For a series of 200 frames a vector of 199 rows is
    // refused here, before any averaging starts.
    if (weight && weight.getDimensions()[0] !== frames)
      throw new Error("Weight vector does not have the same number of rows as timeseries frames");
    // combineMatrices copies as many rows as there are frames and does not compare lengths itself,
    // so rows too many would be dropped there without a message.
    if (motion && motion.getDimensions()[0] !== frames)
      throw new Error("Motion matrix does not have the same number of rows as timeseries frames");
    // Check the filters before a long series is averaged for nothing.
    checkBand(low, high, tr);
    // Both region images are brought to the grid of the series here, since the callback below is
    // synchronous and can't wait for them.
    const parcellation = await bringToGrid(input, givenRegions, "parcellation");
    // A missing mask stays missing, and the branch for it below is then skipped.
    const nuisance = givenNuisance && (await bringToGrid(input, givenNuisance, "nuisance mask"));

    await this.makeOutput(vals, (library) => {
      console.log("oooo ROI analysis on parcellation");
      // The key "signal" matters: combineMatrices leaves out the series of this name by default,
      // so that the region signals don't become regressors of themselves.
      const series: NamedSeries = { signal: library.computeROIWASM(input, parcellation, debug) };
      if (this.parseBoolean(vals.globalsignal)) {
        console.log("oooo Thresholding to create gray matter mask");
        // Regions are read from the first frame alone.
        const first = imageExtractFrame(input, 0);
        const mask = library.thresholdImageWASM(first, brain, debug);
        // Voxels within the thresholds become 1 and the others 0. A maximum of 0 therefore means
        // that the mask has no region to average.
        if (mask.getIntensityRange()[1] === 0)
          throw new Error(
            `The global signal comes from voxels between ${brain.low} and ${brain.high}, but the first frame has none.`,
          );
        console.log("oooo ROI analysis on gray matter (global signal)");
        series.global = library.computeROIWASM(input, mask, debug);
      }
      if (nuisance) {
        console.log("oooo ROI analysis on nuisance mask (e.g. white/csf)");
        series.badsignal = library.computeROIWASM(input, nuisance, debug);
      }
      if (motion) series.motion = motion;

      const filtered: NamedSeries = {};
      // The regressors, motion included, get the same filters as the signal. Unfiltered ones would
      // bring frequencies back into the signal that the filters had just taken out of it.
      for (const [name, matrix] of Object.entries(series)) {
        console.log(`oooo Butterworth Filtering  ${name}`);
        // The two passes follow each other: the result of the "low" pass is the input of the
        // "high" pass.
        const lower = filterSeries(library, matrix, "low", low, tr, debug);
        filtered[name] = filterSeries(library, lower, "high", high, tr, debug);
      }
      // Without a global signal, nuisance mask or motion there is nothing to join, and this matrix
      // has a row for each frame but no columns.
      const regressors = this.combineMatrices(filtered, frames);
      return removeRegressors(library, filtered.signal, regressors, weight, debug);
    });
  }

  /** Puts the columns of all series but the excluded one side by side. */
  combineMatrices(filtered: NamedSeries, numframes: number, exclude = "signal"): QivWebMatrix {
    // The parts keep the order in which the series were added, which sets the order of the columns
    // in the result.
    const parts = Object.entries(filtered).flatMap(([name, series]) => {
      if (name === exclude) return [];
      console.log(`Combining regressor matrices: ${name}`, series.getDimensions());
      return [series];
    });
    const combined = new QivWebMatrix();
    const columns = parts.reduce((sum, series) => sum + series.getDimensions()[1], 0);
    combined.allocate(numframes, columns);
    let start = 0;
    for (const series of parts) {
      const count = series.getDimensions()[1];
      for (let row = 0; row < numframes; row++) {
        // Values are stored row by row. In a series of 3 columns, row 2 takes the places 6 to 8.
        const values = series.data.subarray(row * count, (row + 1) * count);
        // `start` is the first column of this series in the result. A global signal of 1 column
        // followed by 6 columns of motion gives 7 columns, and motion starts at column 1, so its
        // row 2 goes to 2 * 7 + 1 = 15 and the places after it.
        combined.data.set(values, row * columns + start);
      }
      start += count;
    }
    return combined;
  }
}
