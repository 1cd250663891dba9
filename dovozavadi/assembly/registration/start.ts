/**
 * Finds starting positions for a linear registration when nothing is known about how the images are
 * positioned. Rotations of up to 45 degrees are found.
 */
import { invert } from "../base/algebra";
import { ImageBlock } from "../base/image";
import { MATRIX_BYTES } from "../base/linear";
import { allocate, allocateZeroed, release } from "../base/memory";
import { Content, MARGIN } from "./content";
import { LinearObjective, Placement, turnedPart } from "./linearcost";
import { RIGID, RIGID_2D, axesOf, setMatrix, unknownsOf, widen } from "./linearmodel";
import { CONJUGATE_GRADIENT, TOLERANCE, minimise } from "./optimiser";
import { FEWEST_BINS } from "./options";
import { Points, readTarget, spread } from "./points";
import { overview } from "./pyramid";
import { NORMALISED_MUTUAL_INFORMATION, Similarity, WORST } from "./similarity";

/**
 * Rotations are tried in steps of `ANGLE` degrees: `TURNS` of them about each axis in space,
 * centred on 0, or a full circle of `TURNS_IN_PLANE` in a plane.
 */
const ANGLE: f64 = 20;
const TURNS: i32 = 5;
const TURNS_IN_PLANE: i32 = 18;

/**
 * The smaller image is tried at places in the larger one that lie about this far apart, in
 * millimetres of a human head. The distance grows for a whole body, which would have too many
 * places.
 */
const DISTANCE: f64 = 30;
const MOST_PLACES: i32 = 64;

/**
 * The `TRIED` best trials are improved in a few steps with few points, and the `STARTS` best
 * results are refined later. With a third of the trials, heads of another contrast end up in a
 * wrong place (`head-t1-reshaped < head-t2`). With a third of the points, children's heads do
 * (`head-t2 < head-t1`, smaller). Which result is best only shows in the refinement
 * (`head-t1 < head-t2`, smaller).
 */
const TRIED: i32 = 300;
const POINTS: i32 = 1000;
const STEPS: i32 = 6;
const STARTS: i32 = 4;

/** Room for the unknowns of any mode. */
const UNKNOWNS_BYTES: usize = 96;

/** A possible position of the images relative to each other. */
export class Candidate {
  /** The unknowns of the fit that `placement` completes. */
  readonly unknowns: usize = allocateZeroed(UNKNOWNS_BYTES);
  /**
   * The mapping from the image that has the points to the other one. It is set when the candidate
   * is refined.
   */
  readonly matrix: usize = allocate(MATRIX_BYTES);
  cost: f64 = Infinity;

  constructor(
    public mode: i32,
    readonly placement: Placement,
  ) {}

  copy(): Candidate {
    const copy = new Candidate(this.mode, this.placement);
    memory.copy(copy.unknowns, this.unknowns, UNKNOWNS_BYTES);
    memory.copy(copy.matrix, this.matrix, MATRIX_BYTES);
    return copy;
  }

  /** Turns a rigid candidate into one of another mode, at the same place. */
  widen(mode: i32): void {
    if (mode !== this.mode) widen(this.unknowns, mode);
    this.mode = mode;
  }
}

/**
 * How much information the images share at the points where the target has been read: 0 is none,
 * and less is better. Points outside the target count as points without information. Otherwise a
 * fit would be best that leaves only a few points inside.
 */
export function judge(similarity: Similarity, points: Points): f64 {
  const cost = similarity.compare(points);
  if (cost === WORST) return WORST;
  let inside: f64 = 0;
  for (let at: usize = 0; at < points.bytes; at += 4) inside += load<f32>(points.inside + at);
  return ((cost + 1) * inside) / points.count;
}

/** Improves rigid fits by the information that the images share at some points. */
class Search {
  private readonly start: usize;
  private readonly moves: usize;
  private readonly bytes: usize;
  private readonly similarity: Similarity;
  private readonly objective: LinearObjective;

  constructor(
    private readonly mode: i32,
    private readonly placement: Placement,
    private readonly points: Points,
    private readonly voxel: f64,
    private readonly all: Points,
    private readonly target: ImageBlock,
  ) {
    const bytes = 8 * unknownsOf(mode);
    const start = allocate(bytes);
    const similarity = new Similarity(NORMALISED_MUTUAL_INFORMATION, FEWEST_BINS);
    memory.fill(start, 0, bytes);
    this.objective = new LinearObjective(mode, placement, start, points, target, similarity);
    this.similarity = similarity;
    this.start = start;
    this.bytes = bytes;
    this.moves = allocate(bytes);
  }

  /** How much information the images share with these unknowns. */
  look(unknowns: usize): f64 {
    memory.copy(this.start, unknowns, this.bytes);
    memory.fill(this.moves, 0, this.bytes);
    this.objective.settle(this.moves);
    return judge(this.similarity, this.points);
  }

  follow(unknowns: usize): Candidate {
    const objective = this.objective;
    this.look(unknowns);
    minimise(CONJUGATE_GRADIENT, objective, this.moves, this.voxel, STEPS, TOLERANCE * this.voxel);
    objective.settle(this.moves);
    const result = new Candidate(this.mode, this.placement);
    // The surroundings of the heads help to judge their position, too
    // (`head-t2 < head-t1-reshaped`).
    result.cost = judge(this.similarity, this.points);
    readTarget(this.all, this.target, objective.matrix);
    result.cost += judge(this.similarity, this.all);
    memory.copy(result.unknowns, objective.values, this.bytes);
    return result;
  }
}

/** Pairs of places, one in the reference and one in the target, that may correspond. */
class Places {
  readonly count: i32;
  private readonly all: usize;

  /**
   * The first pair is centre on centre. The others move the smaller image all over the larger one,
   * as far as it fits inside.
   */
  constructor(placement: Placement, small: Content, large: Content, unit: f64) {
    const room: StaticArray<f64> = [0, 0, 0];
    const cells: StaticArray<i32> = [0, 0, 0];
    for (let axis = 0; axis < 3; axis++) {
      let width: f64 = 0;
      for (let n = 0; n < 3; n++) {
        const element = placement.isBackward ? 4 * n + axis : 4 * axis + n;
        const share = Math.abs(load<f64>(placement.onward + 8 * element));
        width += share * (small.high[n] - small.low[n]);
      }
      room[axis] = max(0, large.high[axis] - large.low[axis] - width);
    }
    let distance = DISTANCE * unit;
    while (cellsIn(room, distance) > MOST_PLACES) distance *= 1.1;
    for (let axis = 0; axis < 3; axis++) cells[axis] = 1 + <i32>Math.round(room[axis] / distance);
    const count = 1 + cells[0] * cells[1] * cells[2];
    const all = allocate(48 * count);
    this.count = count;
    this.all = all;
    for (let axis = 0; axis < 3; axis++) {
      const row = placement.onward + 32 * axis;
      store<f64>(all + 8 * axis, load<f64>(placement.centre + 8 * axis));
      store<f64>(all + 8 * axis, turnedPart(row, placement.centre) + load<f64>(row, 24), 24);
    }
    const ofSmall: usize = placement.isBackward ? 24 : 0;
    for (let cell = 0; cell < count - 1; cell++) {
      const pair = all + 48 * (cell + 1);
      let rest = cell;
      for (let axis = 0; axis < 3; axis++) {
        const index = rest % cells[axis];
        rest /= cells[axis];
        const along = (index + 0.5) / cells[axis] - 0.5;
        const middle = 0.5 * (large.low[axis] + large.high[axis]);
        const at = pair + 8 * axis;
        store<f64>(at + ofSmall, 0.5 * (small.low[axis] + small.high[axis]));
        store<f64>(at + 24 - ofSmall, middle + along * room[axis]);
      }
    }
  }

  inReference(pair: i32): usize {
    return this.all + 48 * pair;
  }

  inTarget(pair: i32): usize {
    return this.all + 48 * pair + 24;
  }
}

function cellsIn(room: StaticArray<f64>, distance: f64): f64 {
  let cells: f64 = 1;
  for (let axis = 0; axis < 3; axis++) cells *= 1 + Math.round(room[axis] / distance);
  return cells;
}

/**
 * The rigid fits to try. Each rotates about a place of the reference and maps it to a place of the
 * target.
 */
class Trials {
  readonly rotations: i32;
  readonly pairs: i32;
  private readonly bytes: usize;
  private readonly all: usize;
  private readonly costs: usize;

  constructor(mode: i32, placement: Placement, places: Places) {
    const axes = axesOf(mode);
    const turns = axes === 2 ? TURNS_IN_PLANE : TURNS;
    this.rotations = axes === 2 ? turns : turns * turns * turns;
    this.pairs = places.count;
    this.bytes = 8 * unknownsOf(mode);
    this.all = allocate(this.rotations * this.pairs * this.bytes);
    this.costs = allocate(8 * this.rotations * this.pairs);

    const back = allocate(MATRIX_BYTES);
    if (!invert(placement.onward, back, 4)) throw new Error("The initial matrix has no inverse.");
    const matrix = allocate(MATRIX_BYTES);
    const from = allocate(24);
    const to = allocate(24);
    for (let trial = 0; trial < this.rotations * this.pairs; trial++) {
      const unknowns = this.at(trial);
      memory.fill(unknowns, 0, this.bytes);
      let rest = trial / places.count;
      for (let at: usize = 8 * axes; at < this.bytes; at += 8) {
        store<f64>(unknowns + at, ANGLE * ((rest % turns) - turns / 2));
        rest /= turns;
      }
      setMatrix(mode, unknowns, matrix);
      const pair = trial % places.count;
      for (let axis = 0; axis < 3; axis++) {
        const centre = load<f64>(placement.centre + 8 * axis);
        const row = back + 32 * axis;
        const place = turnedPart(row, places.inTarget(pair)) + load<f64>(row, 24);
        store<f64>(to + 8 * axis, place - centre);
        store<f64>(from + 8 * axis, load<f64>(places.inReference(pair) + 8 * axis) - centre);
      }
      for (let axis = 0; axis < axes; axis++) {
        const move = load<f64>(to + 8 * axis) - turnedPart(matrix + 32 * axis, from);
        store<f64>(unknowns + 8 * axis, move);
      }
    }
  }

  at(trial: i32): usize {
    return this.all + trial * this.bytes;
  }

  judge(search: Search): void {
    for (let n = 0; n < this.rotations * this.pairs; n++) {
      store<f64>(this.costs + 8 * n, search.look(this.at(n)));
    }
  }

  /** Takes out the trial with the lowest cost. */
  takeBest(): usize {
    let best = 0;
    for (let n = 1; n < this.rotations * this.pairs; n++) {
      if (load<f64>(this.costs + 8 * n) < load<f64>(this.costs + 8 * best)) best = n;
    }
    store<f64>(this.costs + 8 * best, Infinity);
    return this.at(best);
  }

  release(): void {
    release(this.all);
    release(this.costs);
  }
}

/**
 * Finds rigid fits from which a finer search can go on, in a plane or in space. The points lie in
 * `from`, the image that shows less, and are looked up in `to`. `unit` is how many millimetres
 * correspond to one in a human head.
 */
export function findStarts(
  from: ImageBlock,
  to: ImageBlock,
  unit: f64,
  placement: Placement,
  mode: i32,
): Candidate[] {
  const rigid = axesOf(mode) === 2 ? RIGID_2D : RIGID;
  const image = overview(from);
  const target = overview(to);
  const content = new Content(image, MARGIN * unit);
  const places = new Places(placement, content, new Content(target, MARGIN * unit), unit);
  const trials = new Trials(rigid, placement, places);
  const voxel = <f64>min(image.sx, image.sy);
  const points = spread(image, POINTS, content);
  const search = new Search(rigid, placement, points, voxel, spread(image, POINTS), target);
  trials.judge(search);
  const ends: Candidate[] = [];
  for (let n = 0; n < min(TRIED, trials.rotations * trials.pairs); n++) {
    ends.push(search.follow(trials.takeBest()));
  }
  trials.release();
  ends.sort((a, b) => (a.cost < b.cost ? -1 : a.cost > b.cost ? 1 : 0));
  return ends.slice(0, STARTS);
}
