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
import { Content } from "./content";
import { spreadCrowded } from "./contrast";
import { layGrid } from "./fieldfit";
import { fitMapping } from "./mappingfit";
import { NonlinearObjective } from "./nonlinearcost";
import { minimise } from "./optimiser";
import { NonlinearOptions } from "./options";
import { Pyramid, workingSpacing } from "./pyramid";
import { Shading } from "./shading";
import { MUTUAL_INFORMATION } from "./similarity";
import { WayBack } from "./wayback";

const CUBIC: i32 = 3;

/** Moves of control points below this share of a voxel change nothing. */
const TOLERANCE: f64 = 0.005;

/**
 * Millimetres between control points, unless more are asked for. Wider grids would only do the work
 * of the linear stage again: a brain would follow the outline of a head with another skull.
 */
const WIDEST: f64 = 25;

/** With less than this share of what the other shows, an image was cut out of its surroundings. */
const CUT_OUT: f64 = 0.7;

/** Where the voxels of an image begin and end, in millimetres. */
const LOW: StaticArray<f64> = [0, 0, 0];

function highOf(image: ImageBlock): StaticArray<f64> {
  const high = new StaticArray<f64>(3);
  for (let axis = 0; axis < 3; axis++) high[axis] = 2 * halfway(image, axis);
  return high;
}

/** Starts with `initial`, the block of any transformation, or 0. */
export function fitNonlinear(
  reference: ImageBlock,
  target: ImageBlock,
  initial: usize,
  options: NonlinearOptions,
): Combo {
  const working = workingSpacing(reference, target, options.resolution);
  const references = new Pyramid(reference, 0, working, options).levels;
  const targets = new Pyramid(target, 0, working, options).levels;
  if (options.metric >= MUTUAL_INFORMATION && options.normalise) {
    spreadCrowded(references);
    spreadCrowded(targets);
  }
  const combo = initial === 0 ? new Combo() : takeOver(initial, reference, options);

  const coarsest = references[options.levels - 1];
  const seen = seeThrough(combo, coarsest, targets[options.levels - 1]);
  const ofReference = sizeWithin(coarsest, seen);
  const ofTarget = sizeWithin(seen, seen);
  if (combo.grids.length > 0 || ofTarget >= CUT_OUT * ofReference) {
    fit(combo, references, targets, ofReference < CUT_OUT * ofTarget, options);
    return combo;
  }
  // A brain cut out of its head lies better on a head than that on the brain: all that it shows
  // has a counterpart.
  const back = new Combo();
  if (!invert(combo.matrix, back.matrix, 4)) throw new Error("The initial matrix has no inverse.");
  fit(back, targets, references, true, options);
  const high = highOf(reference);
  const grid = layGrid(LOW, high, options.spacing);
  fitMapping(new WayBack(combo.matrix, back.grids, highOf(target)), grid, LOW, high);
  combo.grids.push(grid);
  return combo;
}

/** Voxels in which an image shows something, where another on the same voxels doesn't end. */
function sizeWithin(image: ImageBlock, other: ImageBlock): i32 {
  const content = new Content(image, 0);
  let size = 0;
  for (let n = 0; n < <i32>image.volume; n++) {
    if (load<u8>(content.voxels + n) > 0 && !isNaN(load<f32>(other.data + 4 * n))) size++;
  }
  return size;
}

/** Adds a grid for every level. With `isCutOut` only what the reference shows has a counterpart. */
function fit(
  combo: Combo,
  references: ImageBlock[],
  targets: ImageBlock[],
  isCutOut: bool,
  options: NonlinearOptions,
): void {
  const grids = combo.grids;
  const initialGrids = grids.length;
  const high = highOf(references[0]);
  const shading = new Shading(references[0], options.metric);
  const widest = max(options.spacing, WIDEST);
  for (let level = options.levels - 1; level >= 0; level--) {
    // The images lie close to each other by now, and what is too coarse would pull them apart.
    const detail = max(level - 1, 0);
    const reference = references[detail];
    const spacing = min(options.spacing * Math.pow(options.rate, level), widest);
    const grid = layGrid(LOW, high, spacing);
    if (!options.append && grids.length > initialGrids) {
      const coarser = new Transformation();
      coarser.addGrid(grids.pop());
      fitMapping(coarser, grid, LOW, high);
    }
    const seen = seeThrough(combo, reference, targets[detail]);
    const objective = new NonlinearObjective(grid, reference, seen, options, isCutOut);
    const cost = moveGrid(objective, shading, reference, options);
    if (options.debug) console.log(`Level ${level}, ${grid.points} points: cost ${cost}`);
    grids.push(grid);
  }
}

/** Moves the control points of one grid; gives the cost at the end. */
function moveGrid(
  objective: NonlinearObjective,
  shading: Shading,
  reference: ImageBlock,
  options: NonlinearOptions,
): f64 {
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
function takeOver(initial: usize, reference: ImageBlock, options: NonlinearOptions): Combo {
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
  const high = highOf(reference);
  const grid = layGrid(LOW, high, options.spacing);
  fitMapping(whole, grid, LOW, high);
  combo.grids.push(grid);
  return combo;
}

/** The target on the reference's voxels, through what is known so far; NaN where it ends. */
function seeThrough(combo: Combo, reference: ImageBlock, target: ImageBlock): ImageBlock {
  const chain = new Transformation();
  for (let n = combo.grids.length - 1; n >= 0; n--) chain.addGrid(combo.grids[n]);
  chain.addMatrix(combo.matrix);
  const seen = createLike(reference, FLOAT32);
  fillThrough(mapBetween(seen, target, chain), target, seen, CUBIC, NaN);
  // Cubic interpolation goes below 0 beside edges, where a joint histogram has no bins.
  for (let at = seen.data, end = at + 4 * seen.volume; at < end; at += 4) {
    if (load<f32>(at) < 0) store<f32>(at, 0);
  }
  return seen;
}
