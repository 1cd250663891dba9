/** Non-linear registration, from coarse to fine. */
import { invert } from "../base/algebra";
import { COMBO, GRID } from "../base/block";
import { Combo, readCombo } from "../base/combo";
import { FLOAT32 } from "../base/elements";
import { Grid } from "../base/grid";
import { ImageBlock, createLike } from "../base/image";
import { MATRIX_BYTES, halfway } from "../base/linear";
import { allocate, blockBytes, release } from "../base/memory";
import { resliceVolumes, mapBetween } from "../base/reslice";
import { Transformation } from "../base/transform";
import { Content, MARGIN } from "./content";
import { spreadCrowded } from "./contrast";
import { layGrid } from "./fieldfit";
import { fitMapping } from "./mappingfit";
import { NonlinearObjective } from "./nonlinearcost";
import { TOLERANCE, minimise } from "./optimiser";
import { NonlinearOptions } from "./options";
import { prepare, workingSpacing } from "./pyramid";
import { Shading } from "./shading";
import { MUTUAL_INFORMATION } from "./similarity";

const CUBIC: i32 = 3;

/** The position of an image's first voxel, in millimetres. */
const LOW: StaticArray<f64> = [0, 0, 0];

function highOf(image: ImageBlock): StaticArray<f64> {
  const high = new StaticArray<f64>(3);
  for (let axis = 0; axis < 3; axis++) high[axis] = 2 * halfway(image, axis);
  return high;
}

/**
 * Appends new grids to `initial`, which is the block of any transformation, or 0. There is one grid
 * for each level, or a single one unless `options.append` is set.
 */
export function fitNonlinear(
  reference: ImageBlock,
  target: ImageBlock,
  initial: usize,
  options: NonlinearOptions,
): Combo {
  const voxel = workingSpacing(reference, target, options.resolution);
  const from = prepare(reference, voxel, options);
  const to = prepare(target, voxel, options);
  if (options.metric >= MUTUAL_INFORMATION && options.normalise) {
    spreadCrowded(from);
    spreadCrowded(to);
  }
  const high = highOf(reference);
  const combo = initial === 0 ? new Combo() : takeOver(initial, high, options.spacing);
  const grids = combo.grids;
  const initialGrids = grids.length;
  const shading = new Shading(from, options.metric);
  const shown = new Content(from, MARGIN);
  for (let level = options.levels - 1; level >= 0; level--) {
    const grid = layGrid(LOW, high, options.spacing * Math.pow(options.rate, level));
    if (!options.append && grids.length > initialGrids) {
      const coarser = new Transformation();
      coarser.addGrid(grids.pop());
      fitMapping(coarser, grid, LOW, high);
    }
    const seen = resliceTarget(combo, from, to);
    const objective = new NonlinearObjective(grid, from, seen, shown, options);
    const cost = moveGrid(objective, shading, from, options);
    if (options.debug) console.log(`Level ${level}, ${grid.points} points: cost ${cost}`);
    grids.push(grid);
    objective.points.release();
    release(seen.address);
  }
  return combo;
}

/** Moves the control points of one grid. Returns the final cost. */
function moveGrid(
  objective: NonlinearObjective,
  shading: Shading,
  reference: ImageBlock,
  options: NonlinearOptions,
): f64 {
  const unknowns = objective.start();
  const voxel = <f64>min(reference.sx, reference.sy);
  const tolerance = TOLERANCE * voxel;
  // A step moves all control points at once, so its length grows with the root of their number.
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

/**
 * Converts any transformation into grids followed by a matrix. It holds within the box that ends at
 * `high`.
 */
function takeOver(initial: usize, high: StaticArray<f64>, spacing: f64): Combo {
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
  const grid = layGrid(LOW, high, spacing);
  fitMapping(whole, grid, LOW, high);
  combo.grids.push(grid);
  return combo;
}

/**
 * The target on the reference's voxels, by the transformation found so far. NaN outside the
 * target.
 */
function resliceTarget(combo: Combo, reference: ImageBlock, target: ImageBlock): ImageBlock {
  const chain = new Transformation();
  for (let n = combo.grids.length - 1; n >= 0; n--) chain.addGrid(combo.grids[n]);
  chain.addMatrix(combo.matrix);
  const seen = createLike(reference, FLOAT32);
  resliceVolumes(mapBetween(seen, target, chain), target, seen, CUBIC, NaN);
  // Cubic interpolation goes below 0 beside edges, where a joint histogram has no bins.
  for (let at = seen.data, end = at + 4 * seen.volume; at < end; at += 4) {
    if (load<f32>(at) < 0) store<f32>(at, 0);
  }
  return seen;
}
