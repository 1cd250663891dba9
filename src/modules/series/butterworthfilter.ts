/*
 * Filters the columns of a time series matrix by frequency, with a low-pass filter, a high-pass
 * filter or both in turn. The cut-offs and the frame time come from the shared band parameters,
 * and filterSeries checks each cut-off it uses.
 */
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { checkBand, filterSeries, getBandParams } from "./bandfilter.js";

export class ButterworthFilterModule extends BaseModule {
  override name = "butterworthFilter";

  override createDescription(): ModuleDescription {
    const types = ["low", "band", "high"];
    return {
      name: "Butterworth Filter",
      description: "This element will apply a Butterworth Filter to an input matrix",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Filter",
      shortname: "bwf",
      inputs: baseutils.getMatrixToMatrixInputs(),
      outputs: baseutils.getMatrixToMatrixOutputs(),
      params: [
        {
          name: "Type",
          description: "What type of filter to apply (low, band, or high)",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "type",
          type: "string",
          default: "band",
          fields: types,
          restrictAnswer: [...types],
        },
        ...getBandParams(),
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const [low, high, tr] = [vals.low, vals.high, vals.tr].map((value) => this.parseNumber(value));
    // Both cut-offs are checked before any filtering starts. With the defaults of 0.1, 0.01 and
    // 1.0 s the limit is 0.5 Hz, and frequencies between 0.01 and 0.1 Hz are kept. For a single
    // filter, the cut-off that is not used may have any value.
    if (vals.type === "band") checkBand(low, high, tr);
    return this.makeOutput(vals, (library) => {
      let series = this.getInput(QivWebMatrix);
      if (vals.type === "low" || vals.type === "band")
        series = filterSeries(library, series, "low", low, tr, this.parseBoolean(vals.debug));
      // For "band" this takes the low-pass result as its input, so only what passes both filters
      // remains.
      if (vals.type !== "low") series = filterSeries(library, series, "high", high, tr, vals.debug);
      return series;
    });
  }
}
