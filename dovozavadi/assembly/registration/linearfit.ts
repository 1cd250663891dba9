/** Linear registration, from coarse to fine. */
import { ImageBlock } from "../base/image";
import { MATRIX_BYTES, PARAMETERS } from "../base/linear";
import { allocate } from "../base/memory";
import { LinearObjective, Placement } from "./linear";
import { axesOf, modeInPlane, storeParameters, unknownsOf, widen } from "./linearmodel";
import { minimise } from "./optimiser";
import { Options } from "./options";
import { spread } from "./points";
import { Pyramid, workingSpacing } from "./pyramid";
import { Shading } from "./shading";
import { findStart } from "./start";

const POINTS: i32 = 100000;

/** Moves below these shares of a voxel end a search, on the finest level and before. */
const TOLERANCE: f64 = 0.002;
const COARSE_TOLERANCE: f64 = 0.02;

export class LinearFit {
  readonly mode: i32;
  /** The mapping from millimetres of the reference to millimetres of the target, 4 × 4. */
  readonly matrix: usize = allocate(MATRIX_BYTES);
  private readonly unknowns: usize = allocate(96);

  /** Starts where `initial`, a 4 × 4 matrix, leads, or where that takes one centre to the other. */
  constructor(
    reference: ImageBlock,
    target: ImageBlock,
    mode: i32,
    initial: usize,
    recentre: bool,
    options: Options,
  ) {
    this.mode = reference.nz === 1 || target.nz === 1 ? modeInPlane(mode) : mode;
    const placement = new Placement(reference, target, initial, recentre);
    const spacing = workingSpacing(reference, target, options.resolution);
    const references = new Pyramid(reference, 0, spacing, options).levels;
    const targets = new Pyramid(target, 0, spacing, options).levels;
    const shading = new Shading(reference, options.metric);
    const bytes = 8 * unknownsOf(this.mode);
    const moves = allocate(bytes);

    for (let level = options.levels - 1; level >= 0; level--) {
      const from = references[level];
      const to = targets[level];
      if (level === options.levels - 1) {
        findStart(from, to, placement, axesOf(this.mode), this.unknowns);
        widen(this.unknowns, this.mode);
      }
      const points = spread(from, POINTS);
      const similarity = options.createSimilarity(points.count);
      const voxel = <f64>min(from.sx, from.sy);
      const tolerance = voxel * (level === 0 ? TOLERANCE : COARSE_TOLERANCE);
      let step = options.stepSize * voxel;
      for (let pass = 0; pass <= options.steps; pass++) {
        const objective = new LinearObjective(
          this.mode,
          placement,
          this.unknowns,
          points,
          to,
          similarity,
        );
        shading.apply(points);
        memory.fill(moves, 0, bytes);
        objective.settle(moves);
        const cost = minimise(
          options.method,
          objective,
          moves,
          step,
          options.iterations,
          tolerance,
        );
        objective.settle(moves);
        shading.learn(points);
        memory.copy(this.unknowns, objective.values, bytes);
        memory.copy(this.matrix, objective.matrix, MATRIX_BYTES);
        if (options.debug) console.log(`Level ${level}, pass ${pass}: cost ${cost}`);
        if (longest(moves, objective.unknowns) < tolerance) break;
        step *= 0.5;
      }
      points.release();
    }
  }

  /** The twelve parameters of the fit alone, without `initial`. */
  parameters(): usize {
    const parameters = allocate(8 * PARAMETERS);
    storeParameters(this.mode, this.unknowns, parameters);
    return parameters;
  }
}

function longest(moves: usize, count: i32): f64 {
  let most: f64 = 0;
  for (let n = 0; n < count; n++) most = max(most, Math.abs(load<f64>(moves + 8 * n)));
  return most;
}
