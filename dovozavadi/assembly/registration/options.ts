/**
 * The options of registrations: reads them, fills in defaults and keeps them within sensible
 * limits.
 */
import { Parameters } from "../base/parameters";
import { CONJUGATE_GRADIENT, GRADIENT_DESCENT, HILL_CLIMB } from "./optimiser";
import { NORMALISED_MUTUAL_INFORMATION, SQUARED_DIFFERENCES, Similarity } from "./similarity";

export function clamp<T>(value: T, low: T, high: T): T {
  return min(max(value, low), high);
}

/**
 * The fewest bins of a joint histogram. With half as many, similar tissues fall into the same bin
 * (`ct < head-t2`).
 */
export const FEWEST_BINS: i32 = 16;

/**
 * How many points a joint histogram needs for each cell. With fewer, it shows more of chance than
 * of the images (`ct < head-t1-reshaped`, smaller). If more are required, a few thick slices can't
 * be placed exactly.
 */
const POINTS_PER_CELL: f64 = 60;

function readMethod(parameters: Parameters): i32 {
  const method = parameters.integer("optimization", CONJUGATE_GRADIENT);
  return clamp(method, HILL_CLIMB, CONJUGATE_GRADIENT);
}

/**
 * Hill climbing is not for grids: trying their thousands of unknowns one by one would take days.
 */
function readMethodForGrids(parameters: Parameters): i32 {
  return max(readMethod(parameters), GRADIENT_DESCENT);
}

export class Options {
  readonly metric: i32;
  readonly bins: i32;
  readonly normalise: bool;
  /** Intensities are compared as if they ran from 0 to this. */
  readonly brightest: f64;
  readonly smoothing: f64;
  readonly resolution: f64;
  readonly levels: i32;
  readonly steps: i32;
  readonly stepSize: f64;
  readonly iterations: i32;
  /** Whether the search logs its progress. */
  readonly debug: bool;
  method: i32;

  constructor(parameters: Parameters, debug: i32) {
    const metric = parameters.integer("metric", NORMALISED_MUTUAL_INFORMATION);
    this.metric = clamp(metric, SQUARED_DIFFERENCES, NORMALISED_MUTUAL_INFORMATION);
    this.method = readMethod(parameters);
    this.bins = clamp(parameters.integer("numbins", 64), FEWEST_BINS, 1024);
    this.normalise = parameters.boolean("normalize", true);
    this.brightest = clamp<f64>(parameters.number("intscale", 1), 0.01, 100);
    this.smoothing = clamp<f64>(parameters.number("smoothing", 1), 0, 20);
    this.resolution = clamp<f64>(parameters.number("resolution", 1.5), 1, 20);
    this.levels = clamp(parameters.integer("levels", 3), 1, 10);
    this.steps = clamp(parameters.integer("steps", 1), 1, 10);
    this.stepSize = clamp<f64>(parameters.number("stepsize", 1), 0.01, 10);
    this.iterations = clamp(parameters.integer("iterations", 10), 1, 1000);
    this.debug = debug > 0 || parameters.boolean("debug", false);
  }

  /** Makes the measure of how alike two images are at this number of points. */
  createSimilarity(points: i32, metric: i32 = this.metric): Similarity {
    const most = <i32>Math.sqrt(points / POINTS_PER_CELL);
    return new Similarity(metric, clamp(most, FEWEST_BINS, this.bins), this.brightest);
  }
}

export class NonlinearOptions extends Options {
  /** Millimetres between the control points of the finest grid. */
  readonly spacing: f64;
  /** How many times farther apart the control points of the next coarser grid lie. */
  readonly rate: f64;
  readonly smoothness: f64;
  readonly append: bool;

  constructor(parameters: Parameters, debug: i32) {
    super(parameters, debug);
    this.method = readMethodForGrids(parameters);
    this.spacing = max(parameters.number("cps", 20), 1e-6);
    this.rate = clamp<f64>(parameters.number("cpsrate", 2), 1, 10);
    this.smoothness = max(parameters.number("lambda", 0.001), 0);
    this.append = parameters.boolean("appendmode", true);
  }
}

/** The options for fitting a grid to known displacements. */
export class FitOptions {
  readonly method: i32;
  readonly smoothness: f64;
  /**
   * The size of the neighbourhood from which a control point gets its first estimate, from 1 to 2.
   */
  readonly window: f64;
  /** Length of the first moves in millimetres. Each further round of iterations halves it. */
  readonly step: f64;
  readonly steps: i32;
  readonly iterations: i32;
  readonly tolerance: f64;

  constructor(parameters: Parameters) {
    this.method = readMethodForGrids(parameters);
    this.smoothness = max(parameters.number("lambda", 0.1), 0);
    this.window = parameters.number("windowsize", 2);
    this.step = clamp<f64>(parameters.number("stepsize", 0.5), 0.001, 1000);
    this.steps = clamp(parameters.integer("steps", 1), 1, 10);
    this.iterations = clamp(parameters.integer("iterations", 20), 1, 1000);
    this.tolerance = max(parameters.number("tolerance", 0.001), 0);
  }
}
