/** Finds out how two images lie to each other when nothing is known, up to half a right angle. */
import { invert } from "../base/algebra";
import { ImageBlock } from "../base/image";
import { MATRIX_BYTES } from "../base/linear";
import { allocate, release } from "../base/memory";
import { LinearObjective, Placement, turnedPart } from "./linear";
import { RIGID, RIGID_2D, axesOf, setMatrix, unknownsOf } from "./linearmodel";
import { CONJUGATE_GRADIENT, minimise } from "./optimiser";
import { spread } from "./points";
import { NORMALISED_MUTUAL_INFORMATION, Similarity } from "./similarity";

const POINTS: i32 = 5000;
const BINS: i32 = 32;

/** Rotations are tried at so many degrees, so many times to both sides of 0. */
const ANGLE: f64 = 25;
const TURNS: i32 = 2;

/** Trials that are followed further. */
const FOLLOWED: i32 = 10;

/** Only a gain like this speaks against the place where the images are. */
const GAIN: f64 = 0.001;

/** The mean position of the voxels weighted by their intensities, in millimetres. */
function storeMiddle(image: ImageBlock, to: usize): void {
  let sum: f64 = 0;
  let x: f64 = 0;
  let y: f64 = 0;
  let z: f64 = 0;
  let at = image.data;
  for (let k = 0; k < image.nz; k++) {
    for (let j = 0; j < image.ny; j++) {
      for (let i = 0; i < image.nx; i++) {
        const value = <f64>load<f32>(at);
        sum += value;
        x += value * i;
        y += value * j;
        z += value * k;
        at += 4;
      }
    }
  }
  const scale = sum > 0 ? 1 / sum : 0;
  store<f64>(to, x * scale * image.sx);
  store<f64>(to, y * scale * image.sy, 8);
  store<f64>(to, z * scale * image.sz, 16);
}

/** Rigid unknowns to try: rotations about the images' centres and about their middles. */
class Trials {
  readonly bytes: usize;
  readonly count: i32;
  readonly all: usize;
  readonly costs: usize;

  constructor(mode: i32, placement: Placement, reference: ImageBlock, target: ImageBlock) {
    const axes = axesOf(mode);
    const turns = 2 * TURNS + 1;
    const rotations = axes === 2 ? turns : turns * turns * turns;
    this.bytes = 8 * unknownsOf(mode);
    this.count = 2 * rotations;
    this.all = allocate(this.count * this.bytes);
    this.costs = allocate(8 * this.count);
    memory.fill(this.all, 0, this.count * this.bytes);

    const from = allocate(24);
    const end = allocate(24);
    const to = allocate(24);
    storeMiddle(reference, from);
    storeMiddle(target, end);
    const back = allocate(MATRIX_BYTES);
    if (!invert(placement.onward, back, 4)) throw new Error("The initial matrix has no inverse.");
    for (let n = 0; n < 3; n++) {
      const centre = load<f64>(placement.centre + 8 * n);
      const row = back + 32 * n;
      store<f64>(to + 8 * n, turnedPart(row, end) + load<f64>(row, 24) - centre);
      store<f64>(from + 8 * n, load<f64>(from + 8 * n) - centre);
    }
    const matrix = allocate(MATRIX_BYTES);
    for (let n = 0; n < rotations; n++) {
      const aboutCentre = this.at(2 * n);
      const aboutMiddle = this.at(2 * n + 1);
      let rest = n;
      for (let at: usize = 8 * axes; at < this.bytes; at += 8) {
        const angle = ANGLE * ((rest % turns) - TURNS);
        rest /= turns;
        store<f64>(aboutCentre + at, angle);
        store<f64>(aboutMiddle + at, angle);
      }
      setMatrix(mode, aboutCentre, matrix);
      for (let axis = 0; axis < axes; axis++) {
        const move = load<f64>(to + 8 * axis) - turnedPart(matrix + 32 * axis, from);
        store<f64>(aboutMiddle + 8 * axis, move);
      }
    }
  }

  at(index: i32): usize {
    return this.all + index * this.bytes;
  }

  /** The place where the images are: centre on centre, not turned. */
  takeGiven(): usize {
    return this.take(this.count / 2 - 1);
  }

  /** Those of the lowest cost that are left. */
  takeBest(): usize {
    let best = 0;
    for (let n = 1; n < this.count; n++) {
      if (load<f64>(this.costs + 8 * n) < load<f64>(this.costs + 8 * best)) best = n;
    }
    return this.take(best);
  }

  private take(index: i32): usize {
    store<f64>(this.costs + 8 * index, Infinity);
    return this.at(index);
  }
}

/** Stores the unknowns of a rigid fit, in plane or in space, from where finer fits find the way. */
export function findStart(
  reference: ImageBlock,
  target: ImageBlock,
  placement: Placement,
  axes: i32,
  unknowns: usize,
): void {
  const mode = axes === 2 ? RIGID_2D : RIGID;
  const trials = new Trials(mode, placement, reference, target);
  const points = spread(reference, POINTS);
  const similarity = new Similarity(NORMALISED_MUTUAL_INFORMATION, BINS);
  const start = allocate(trials.bytes);
  memory.fill(start, 0, trials.bytes);
  const objective = new LinearObjective(mode, placement, start, points, target, similarity);
  const moves = allocate(trials.bytes);
  memory.fill(moves, 0, trials.bytes);
  for (let n = 0; n < trials.count; n++) {
    memory.copy(start, trials.at(n), trials.bytes);
    store<f64>(trials.costs + 8 * n, objective.evaluate(moves, 0));
  }
  let lowest = Infinity;
  for (let n = 0; n <= FOLLOWED; n++) {
    memory.copy(start, n === 0 ? trials.takeGiven() : trials.takeBest(), trials.bytes);
    memory.fill(moves, 0, trials.bytes);
    objective.settle(moves);
    const voxel = reference.sx;
    minimise(CONJUGATE_GRADIENT, objective, moves, voxel, 15, 0.1 * voxel);
    objective.settle(moves);
    const cost = similarity.compare(points);
    if (cost >= lowest - GAIN) continue;
    lowest = cost;
    memory.copy(unknowns, objective.values, trials.bytes);
  }
  release(trials.all);
}
