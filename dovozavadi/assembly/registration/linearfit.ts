/** Linear registration, from coarse to fine. */
import { ImageBlock } from "../base/image";
import { MATRIX_BYTES, PARAMETERS, halfway } from "../base/linear";
import { allocate } from "../base/memory";
import { Content } from "./content";
import { LinearObjective, Placement, turnedPart } from "./linear";
import {
  isScaling,
  modeInPlane,
  resize,
  storeParameters,
  strain,
  turn,
  unknownsOf,
  widen,
} from "./linearmodel";
import { minimise } from "./optimiser";
import { Options } from "./options";
import { Points, readTarget, spread } from "./points";
import { Pyramid, workingSpacing } from "./pyramid";
import { Shading } from "./shading";
import { NORMALISED_MUTUAL_INFORMATION } from "./similarity";
import { Candidate, TURNING, findStarts, judge, sortByCost } from "./start";

const POINTS: i32 = 100000;

/** For candidates, while it is open which is the right one. */
const FEW_POINTS: i32 = 20000;

/** Of the starts this many are followed on the coarsest level, and then on finer ones. */
const STARTS: i32 = 4;
const FINALISTS: i32 = 3;

/** Millimetres around what an image shows that still tell where it ends. */
const MARGIN: f64 = 4;

/** With less than this share of what the other shows, an image was cut out of its surroundings. */
const CUT_OUT: f64 = 0.92;

/** Voxels along the longest side with which brain and scalp can be told from each other. */
const VOXELS: f64 = 50;

/**
 * On coarse levels a brain fits nearly as well when it is stretched to the scalp, and on any level
 * one of few contrasts can be squeezed to where it fits by chance. So it costs to stretch, though
 * little once the right place is known.
 */
const STIFFNESS: f64 = 1;
const LAST_STIFFNESS: f64 = 0.1;

/**
 * By chance images tell about a quarter of this about each other, two heads of different contrast
 * with much noise ten times as much.
 */
const LEAST_IN_COMMON: f64 = 0.002;

/** People differ in size: on the finest level they are tried larger and smaller by this factor. */
const SIZE: f64 = 1.14;

/** Moves below these shares of a voxel end a search, on the finest level and before. */
const TOLERANCE: f64 = 0.002;
const COARSE_TOLERANCE: f64 = 0.02;

export class LinearFit {
  readonly mode: i32;
  /** The mapping from millimetres of the reference to millimetres of the target, 4 × 4. */
  readonly matrix: usize = allocate(MATRIX_BYTES);
  private readonly placement: Placement;
  /** The image that has the points where both are compared, and the other, from fine to coarse. */
  private readonly froms: ImageBlock[];
  private readonly tos: ImageBlock[];
  private readonly content: Content;
  private readonly other: Content;
  private result: Candidate = new Candidate();

  /** Starts where `initial`, a 4 × 4 matrix, leads, or where that takes one centre to the other. */
  constructor(
    reference: ImageBlock,
    target: ImageBlock,
    mode: i32,
    initial: usize,
    recentre: bool,
    private readonly options: Options,
  ) {
    this.mode = reference.nz === 1 || target.nz === 1 ? modeInPlane(mode) : mode;
    const spacing = workingSpacing(reference, target, options.resolution);
    const references = new Pyramid(reference, 0, spacing, options, VOXELS).levels;
    const targets = new Pyramid(target, 0, spacing, options, VOXELS).levels;
    const last = options.levels - 1;
    const ofReference = new Content(references[last], MARGIN);
    const ofTarget = new Content(targets[last], MARGIN);
    // Around a brain that was cut out of its head lies nothing, but what it shows is in the head, too.
    const isBackward = ofTarget.size < ofReference.size;
    this.placement = new Placement(reference, target, initial, recentre, isBackward);
    this.froms = isBackward ? targets : references;
    this.tos = isBackward ? references : targets;
    this.content = isBackward ? ofTarget : ofReference;
    this.other = isBackward ? ofReference : ofTarget;

    const starts = findStarts(this.froms[last], this.tos[last], MARGIN, this.placement, this.mode);
    let candidates = starts.slice(0, STARTS);
    for (let n = 0; n < candidates.length; n++) widen(candidates[n].unknowns, this.mode);
    let level = last;
    do {
      this.compete(candidates, level, STIFFNESS);
      candidates = candidates.slice(0, level > 1 ? FINALISTS : 1);
    } while (--level > 0);
    if (isScaling(this.mode)) {
      candidates = this.resized(candidates[0]);
      this.compete(candidates, 0, LAST_STIFFNESS);
    }
    this.result = candidates[0];
    const where = this.isCutOut() ? this.content : null;
    const points = spread(this.froms[0], POINTS, where);
    const shading = new Shading(this.froms[0], options.metric);
    readTarget(points, this.tos[0], this.result.matrix);
    shading.learn(points);
    this.refine(this.result, 0, points, shading, LAST_STIFFNESS);
    const similarity = options.createSimilarity(points.count, NORMALISED_MUTUAL_INFORMATION);
    if (judge(similarity, points) > -LEAST_IN_COMMON) {
      throw new Error("The images have nothing in common by which they could be registered.");
    }
    this.placement.store(this.mode, this.result.unknowns, allocate(MATRIX_BYTES), this.matrix);
  }

  /**
   * Whether one of the images shows less than the other where they overlap. If not, they end at the
   * same places, and these tell more exactly how large both are than what lies within.
   */
  private isCutOut(): bool {
    const points = spread(this.froms[this.options.levels - 1], FEW_POINTS);
    const matrix = this.result.matrix;
    const to = this.tos[0];
    const place = allocate(24);
    let shown: f64 = 0;
    let shownByOther: f64 = 0;
    for (let at: usize = 0; at < (<usize>points.count) << 2; at += 4) {
      store<f64>(place, load<f32>(points.x + at));
      store<f64>(place, load<f32>(points.y + at), 8);
      store<f64>(place, load<f32>(points.z + at), 16);
      const x = turnedPart(matrix, place) + load<f64>(matrix, 24);
      const y = turnedPart(matrix + 32, place) + load<f64>(matrix, 56);
      const z = turnedPart(matrix + 64, place) + load<f64>(matrix, 88);
      if (min(x, min(y, z)) < 0) continue;
      if (x > 2 * halfway(to, 0) || y > 2 * halfway(to, 1) || z > 2 * halfway(to, 2)) continue;
      if (this.other.isShown(x, y, z)) shownByOther++;
      if (this.content.isShown(load<f64>(place), load<f64>(place, 8), load<f64>(place, 16)))
        shown++;
    }
    points.release();
    return min(shown, shownByOther) < CUT_OUT * max(shown, shownByOther);
  }

  /** Refines candidates and sorts them. */
  private compete(candidates: Candidate[], level: i32, stiffness: f64): void {
    const from = this.froms[level];
    const points = spread(from, FEW_POINTS, this.content);
    // What lies around a head tells how another head lies, though not how a brain lies in it.
    const all = spread(from, FEW_POINTS);
    const similarity = this.options.createSimilarity(points.count, NORMALISED_MUTUAL_INFORMATION);
    for (let n = 0; n < candidates.length; n++) {
      const candidate = candidates[n];
      const shading = new Shading(this.froms[0], this.options.metric);
      this.refine(candidate, level, points, shading, stiffness);
      readTarget(all, this.tos[level], candidate.matrix);
      const likeness = judge(similarity, points) + judge(similarity, all);
      const stretching = STIFFNESS * strain(this.mode, candidate.unknowns);
      candidate.cost = likeness + stretching + TURNING * turn(this.mode, candidate.unknowns);
    }
    sortByCost(candidates);
    points.release();
    all.release();
  }

  /** Smaller, as it is, and larger. */
  private resized(candidate: Candidate): Candidate[] {
    const content = this.content;
    const middle = allocate(24);
    const place = allocate(24);
    for (let n = 0; n < 3; n++) {
      store<f64>(middle + 8 * n, 0.5 * (content.low[n] + content.high[n]));
    }
    for (let n = 0; n < 3; n++) {
      const row = candidate.matrix + 32 * n;
      const inReference = this.placement.isBackward
        ? turnedPart(row, middle) + load<f64>(row, 24)
        : load<f64>(middle + 8 * n);
      store<f64>(place + 8 * n, inReference - load<f64>(this.placement.centre + 8 * n));
    }
    const sizes: Candidate[] = [];
    for (let n = -1; n <= 1; n++) {
      const other = new Candidate();
      memory.copy(other.unknowns, candidate.unknowns, 8 * unknownsOf(this.mode));
      resize(this.mode, other.unknowns, place, Math.pow(SIZE, n));
      sizes.push(other);
    }
    return sizes;
  }

  private refine(
    candidate: Candidate,
    level: i32,
    points: Points,
    shading: Shading,
    stiffness: f64,
  ): void {
    const options = this.options;
    const from = this.froms[level];
    const similarity = options.createSimilarity(points.count);
    const voxel = <f64>min(from.sx, from.sy);
    const tolerance = voxel * (level === 0 ? TOLERANCE : COARSE_TOLERANCE);
    const bytes = 8 * unknownsOf(this.mode);
    const moves = allocate(bytes);
    let step = options.stepSize * voxel;
    for (let pass = 0; pass <= options.steps; pass++) {
      const objective = new LinearObjective(
        this.mode,
        this.placement,
        candidate.unknowns,
        points,
        this.tos[level],
        similarity,
        stiffness,
      );
      shading.apply(points);
      memory.fill(moves, 0, bytes);
      objective.settle(moves);
      const cost = minimise(options.method, objective, moves, step, options.iterations, tolerance);
      objective.settle(moves);
      shading.learn(points);
      memory.copy(candidate.unknowns, objective.values, bytes);
      memory.copy(candidate.matrix, objective.matrix, MATRIX_BYTES);
      if (options.debug) console.log(`Level ${level}, pass ${pass}: cost ${cost}`);
      if (longest(moves, objective.unknowns) < tolerance) break;
      step *= 0.5;
    }
  }

  /** The twelve parameters of the fit alone, without `initial`. */
  parameters(): usize {
    const parameters = allocate(8 * PARAMETERS);
    storeParameters(this.mode, this.result.unknowns, parameters);
    return parameters;
  }
}

function longest(moves: usize, count: i32): f64 {
  let most: f64 = 0;
  for (let n = 0; n < count; n++) most = max(most, Math.abs(load<f64>(moves + 8 * n)));
  return most;
}
