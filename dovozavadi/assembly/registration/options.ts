import { Parameters } from "../base/parameters";
import { CONJUGATE_GRADIENT } from "./optimiser";
import { NORMALISED_MUTUAL_INFORMATION } from "./similarity";

/** What all registrations are told, kept within what makes sense. */
export class Options {
  readonly metric: i32;
  readonly optimisation: i32;
  readonly bins: i32;
  readonly normalise: bool;
  readonly smoothing: f64;
  readonly resolution: f64;
  readonly levels: i32;
  readonly steps: i32;
  readonly stepSize: f64;
  readonly iterations: i32;

  constructor(parameters: Parameters) {
    this.metric = clamp(
      parameters.integer("metric", NORMALISED_MUTUAL_INFORMATION),
      0,
      NORMALISED_MUTUAL_INFORMATION,
    );
    this.optimisation = clamp(
      parameters.integer("optimization", CONJUGATE_GRADIENT),
      0,
      CONJUGATE_GRADIENT,
    );
    this.bins = clamp(parameters.integer("numbins", 64), 8, 1024);
    this.normalise = parameters.boolean("normalize", true);
    this.smoothing = min(max(parameters.number("smoothing", 1), 0), 20);
    this.resolution = min(max(parameters.number("resolution", 1.5), 1), 20);
    this.levels = clamp(parameters.integer("levels", 3), 1, 10);
    this.steps = clamp(parameters.integer("steps", 1), 1, 10);
    this.stepSize = min(max(parameters.number("stepsize", 1), 0.01), 10);
    this.iterations = clamp(parameters.integer("iterations", 10), 1, 1000);
  }
}

function clamp(value: i32, low: i32, high: i32): i32 {
  return min(max(value, low), high);
}
