import type { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import type { ParameterItem, ProcessingLibrary } from "../framework/basemodule.js";

/**
 * Parameters for the cut-offs of the low-pass and the high-pass filter in hertz, and for the time
 * between two frames.
 */
export function getBandParams(): ParameterItem[] {
  return [
    {
      name: "Low Frequency",
      description: "Lowpass cutoff frequency of filter (in Hertz)",
      priority: 2,
      advanced: false,
      gui: "slider",
      varname: "low",
      type: "float",
      default: 0.1,
      low: 0.0,
      high: 10.0,
    },
    {
      name: "High Frequency",
      description: "Highpass cutoff frequency of filter (in Hertz)",
      priority: 2,
      advanced: false,
      gui: "slider",
      varname: "high",
      type: "float",
      default: 0.01,
      low: 0.0,
      high: 10.0,
    },
    {
      name: "Sample Rate",
      description: "Data time of repetition (Data TR)",
      priority: 3,
      advanced: false,
      gui: "slider",
      varname: "tr",
      type: "float",
      default: 1.0,
      low: 0.01,
      high: 5.0,
    },
  ];
}

/** Refuses a cut-off that would make the filter unstable. */
function checkCutoff(type: "low" | "high", cutoff: number, tr: number): void {
  if (!(tr > 0)) throw new Error(`The time between two frames must be above 0 s, not ${tr}.`);
  const highest = 0.5 / tr;
  // A high-pass filter at 0 Hz lets everything pass.
  const isLowEnough = type === "high" ? cutoff >= 0 : cutoff > 0;
  if (!isLowEnough || !(cutoff < highest))
    throw new Error(
      `The ${type}-pass cut-off of ${cutoff} Hz must lie between 0 and ${highest} Hz, which is half the frame rate.`,
    );
}

/**
 * Refuses cut-offs that would make a filter unstable. Tells in the log when a band is empty: people
 * often take `low` for the lower end of the band.
 */
export function checkBand(low: number, high: number, tr: number): void {
  checkCutoff("low", low, tr);
  checkCutoff("high", high, tr);
  if (low <= high)
    console.log(`---- Hardly any signal is left: only frequencies below low (${low} Hz) and above high (${high} Hz) pass. Please exchange the two.`); // prettier-ignore
}

/**
 * Keeps frequencies below the cut-off ("low") or above it ("high"). `tr` is the time between two
 * frames in seconds.
 */
export function filterSeries(
  library: ProcessingLibrary,
  series: QivWebMatrix,
  type: "low" | "high",
  cutoff: number,
  tr: number,
  debug: unknown,
): QivWebMatrix {
  checkCutoff(type, cutoff, tr);
  return library.butterworthFilterWASM(series, { type, cutoff, samplerate: tr }, debug);
}
