/** Non-linear registration, from coarse to fine. */
import { invert } from "../base/algebra";
import { COMBO, GRID } from "../base/block";
import { Combo, readCombo } from "../base/combo";
import { FLOAT32 } from "../base/elements";
import { Grid } from "../base/grid";
import { ImageBlock, createLike } from "../base/image";
import { MATRIX_BYTES, halfway } from "../base/linear";
import { allocate, blockBytes } from "../base/memory";
import { fillThrough, mapBetween } from "../base/reslice";
import { Transformation } from "../base/transform";
import { layGrid } from "./fieldfit";
import { fitMapping } from "./mappingfit";
import { NonlinearObjective } from "./nonlinear";
import { minimise } from "./optimiser";
import { NonlinearOptions } from "./options";
import { Pyramid, workingSpacing } from "./pyramid";
import { Shading } from "./shading";

const CUBIC: i32 = 3;

/** Moves of control points below this share of a voxel change nothing. */
const TOLERANCE: f64 = 0.005;

export class NonlinearFit {
  readonly combo: Combo;
  /** The corners of the reference. */
  private readonly low: StaticArray<f64> = [0, 0, 0];
  private readonly high: StaticArray<f64> = [0, 0, 0];

  /** Starts with `initial`, the block of any transformation, or 0. */
  constructor(
    reference: ImageBlock,
    target: ImageBlock,
    initial: usize,
    private readonly options: NonlinearOptions,
  ) {
    this.combo = new Combo();
    for (let axis = 0; axis < 3; axis++) this.high[axis] = 2 * halfway(reference, axis);
    if (initial !== 0) this.combo = this.takeOver(initial);
    const grids = this.combo.grids;
    const initialGrids = grids.length;

    const working = workingSpacing(reference, target, options.resolution);
    const references = new Pyramid(reference, 0, working, options).levels;
    const targets = new Pyramid(target, 0, working, options).levels;
    const shading = new Shading(reference, options.metric);
    for (let level = options.levels - 1; level >= 0; level--) {
      const from = references[level];
      const grid = layGrid(this.low, this.high, options.spacing * Math.pow(options.rate, level));
      if (!options.append && grids.length > initialGrids) {
        const coarser = new Transformation();
        coarser.addGrid(grids.pop());
        fitMapping(coarser, grid, this.low, this.high);
      }
      const seen = this.seenFrom(from, targets[level]);
      const cost = this.fit(new NonlinearObjective(grid, from, seen, options), shading, from);
      if (options.debug) console.log(`Level ${level}, ${grid.points} points: cost ${cost}`);
      grids.push(grid);
    }
  }

  /** Moves the control points of one grid; gives the cost at the end. */
  private fit(objective: NonlinearObjective, shading: Shading, reference: ImageBlock): f64 {
    const options = this.options;
    const unknowns = objective.start();
    const voxel = <f64>min(reference.sx, reference.sy);
    const tolerance = TOLERANCE * voxel;
    // All control points move at once.
    let step = options.stepSize * voxel * Math.sqrt(objective.unknowns);
    let cost: f64 = 0;
    for (let n = 0; n < options.steps; n++) {
      objective.settle(unknowns);
      shading.learn(objective.points);
      shading.apply(objective.points);
      cost = minimise(options.method, objective, unknowns, step, options.iterations, tolerance);
      step *= 0.5;
    }
    objective.storeField(unknowns);
    return cost;
  }

  /** Any transformation as grids that act before a matrix. */
  private takeOver(initial: usize): Combo {
    const kind = load<u32>(initial);
    if (kind === COMBO) return readCombo(initial);
    const combo = new Combo();
    if (kind === GRID) {
      combo.grids.push(new Grid(initial, initial + blockBytes(initial)));
      return combo;
    }
    const whole = new Transformation();
    whole.addBlock(initial);
    memory.copy(combo.matrix, whole.linearPart(), MATRIX_BYTES);
    if (whole.isLinear) return combo;
    const back = allocate(MATRIX_BYTES);
    if (!invert(combo.matrix, back, 4)) throw new Error("The initial matrix has no inverse.");
    whole.addMatrix(back);
    const grid = layGrid(this.low, this.high, this.options.spacing);
    fitMapping(whole, grid, this.low, this.high);
    combo.grids.push(grid);
    return combo;
  }

  /** The target on the reference's voxels, through what is known so far; NaN where it ends. */
  private seenFrom(reference: ImageBlock, target: ImageBlock): ImageBlock {
    const chain = new Transformation();
    for (let n = this.combo.grids.length - 1; n >= 0; n--) chain.addGrid(this.combo.grids[n]);
    chain.addMatrix(this.combo.matrix);
    const seen = createLike(reference, FLOAT32);
    fillThrough(mapBetween(seen, target, chain), target, seen, CUBIC, NaN);
    // Cubic interpolation goes below 0 beside edges, where a joint histogram has no bins.
    for (let at = seen.data, end = at + 4 * seen.volume; at < end; at += 4) {
      if (load<f32>(at) < 0) store<f32>(at, 0);
    }
    return seen;
  }
}
