/** Linear registration, from coarse to fine. */
import { invert } from "../base/algebra";
import { NOTHING_IN_COMMON, numberFailure } from "../base/failure";
import { ImageBlock } from "../base/image";
import { MATRIX_BYTES, PARAMETERS } from "../base/linear";
import { allocate } from "../base/memory";
import { Content, MARGIN } from "./content";
import { LinearObjective, Placement } from "./linearcost";
import {
  RIGID,
  isScaling,
  modeInPlane,
  modeOfSlice,
  storeParameters,
  unknownsOf,
} from "./linearmodel";
import { TOLERANCE, minimise } from "./optimiser";
import { Options } from "./options";
import { Points, readTarget, spread } from "./points";
import { buildPyramid, workingSpacing } from "./pyramid";
import { Shading } from "./shading";
import { MUTUAL_INFORMATION, NORMALISED_MUTUAL_INFORMATION } from "./similarity";
import { Candidate, findStarts, judge } from "./start";
import { Subject } from "./subject";

/** With a fifth of them a few slices end a tenth further off. */
const POINTS: i32 = 100000;

/**
 * So far below its surface a head no longer shows scalp, which differs between people
 * (`ct < head-t1-reshaped`, smaller).
 */
const DEPTH: f64 = 8;

/** Place and shading tell each other more each round: one leaves 0.2 mm where three leave 0.1. */
const ROUNDS: i32 = 3;

/**
 * On coarse levels a brain fits nearly as well when it is stretched to the scalp
 * (`head-t2 < head-t1`, smaller), and on any level one of few contrasts can be squeezed to where it
 * fits by chance (`ct < template`, cropped). So it costs to stretch, though little once the right
 * place is known (`template < head-t1-reshaped`, smaller).
 */
const STIFFNESS: f64 = 1;
const LAST_STIFFNESS: f64 = 0.1;

/**
 * By chance images tell about a quarter of this about each other, two heads of different contrast
 * with much noise ten times as much.
 */
const LEAST_IN_COMMON: f64 = 0.002;

/**
 * As they are, and turned by half a turn about each axis: which axes run the other way, as bits. Two
 * slices are turned in their plane anyway, so that only the view from behind is left.
 */
const SIDES: StaticArray<i32> = [0, 0b110, 0b101, 0b011];
const SIDES_IN_PLANE: i32 = 2;

/**
 * Another side has at most this share of what the images tell about each other on the right one,
 * also in a CT scan with its table.
 */
const OTHER_SIDE: f64 = 0.85;

/**
 * A slice stays near the place in a volume that was known before, unless the images tell less than
 * this share there of what they tell elsewhere. At a wrong place it is mostly a third, and at the
 * right one, in another contrast, down to two thirds.
 */
const KNOWN_PLACE: f64 = 0.6;

export class LinearFit {
  readonly mode: i32;
  /** The mapping from millimetres of the reference to millimetres of the target, 4 × 4. */
  readonly matrix: usize = allocate(MATRIX_BYTES);
  /** The twelve parameters of the fit alone, without what it started from. */
  readonly parameters: usize = allocate(8 * PARAMETERS);
  /** The image that has the points where both are compared, and the other, from fine to coarse. */
  private readonly froms: ImageBlock[];
  private readonly tos: ImageBlock[];
  /** Millimetres that are as much here as one is in the head of a person. */
  private readonly unit: f64;

  /**
   * Starts where `initial`, a 4 × 4 matrix, leads, or where that takes one centre to the other; with
   * `anySide` also half a turn away from there.
   */
  constructor(
    reference: ImageBlock,
    target: ImageBlock,
    mode: i32,
    initial: usize,
    recentre: bool,
    anySide: bool,
    private readonly options: Options,
  ) {
    const isSliceInVolume = (reference.nz === 1) !== (target.nz === 1);
    const isInPlane = reference.nz === 1 && target.nz === 1;
    this.mode = isInPlane ? modeInPlane(mode) : isSliceInVolume ? modeOfSlice(mode) : mode;
    const spacing = workingSpacing(reference, target, options.resolution);
    const references = buildPyramid(reference, spacing, options);
    const targets = buildPyramid(target, spacing, options);
    const last = options.levels - 1;
    const subject = new Subject(references[last], targets[last]);
    const ofReference = subject.ofReference;
    const ofTarget = subject.ofTarget;
    const isBackward = isSliceInVolume ? target.nz === 1 : ofTarget.size < ofReference.size;
    this.unit = subject.unit;
    this.froms = isBackward ? targets : references;
    this.tos = isBackward ? references : targets;
    const content = isBackward ? ofTarget : ofReference;
    // The outline of a brain would fit that of the head better than anything within.
    if (subject.isCutOut) {
      for (let level = 0; level <= last; level++) {
        new Content(this.tos[level], 0).fillSurroundings();
      }
    }

    const points = spread(this.froms[last], POINTS, content);
    const similarity = options.createSimilarity(points.count, NORMALISED_MUTUAL_INFORMATION);
    let starts: Candidate[] = [];
    const sides = !anySide ? 1 : isInPlane ? SIDES_IN_PLANE : SIDES.length;
    for (let side = 0; side < sides; side++) {
      const found = findStarts(
        this.froms[last],
        this.tos[last],
        subject.unit,
        new Placement(reference, target, initial, recentre, isBackward, SIDES[side]),
        this.mode,
      );
      starts = starts.concat(found);
    }
    const isPlaceKnown = isSliceInVolume && !recentre;
    if (isPlaceKnown) starts.push(new Candidate(RIGID, starts[0].placement));
    const fits: Candidate[] = [];
    for (let n = 0; n < starts.length; n++) {
      const fit = starts[n].copy();
      fit.widen(this.mode);
      this.refine(fit, last, points, STIFFNESS);
      fit.cost = judge(similarity, points);
      fits.push(fit);
    }
    points.release();
    const chosen = isPlaceKnown ? chooseNear(fits) : choose(fits);
    const best = fits[chosen];
    for (let level = last - 1; level >= 0; level--) {
      const finer = spread(this.froms[level], POINTS, content);
      this.refine(best, level, finer, STIFFNESS);
      finer.release();
    }
    const result = this.finish(best, starts[chosen]);
    result.widen(this.mode);
    storeParameters(this.mode, result.unknowns, this.parameters);
    result.placement.store(this.mode, result.unknowns, allocate(MATRIX_BYTES), this.matrix);
  }

  /**
   * Refines a candidate on the finest level. `rigid` is the one with which it began.
   */
  private finish(candidate: Candidate, rigid: Candidate): Candidate {
    const margin = MARGIN * this.unit;
    const second = min(1, this.options.levels - 1);
    const shown = new Content(this.froms[second], margin);
    const points = spread(this.froms[0], POINTS, shown);
    const others = spread(this.tos[0], POINTS, new Content(this.tos[second], margin));
    let result = this.refined(candidate, shown);
    if (isScaling(this.mode)) {
      // Where nothing is sharp, an image that was made larger seems to tell more; not so the reverse.
      const rest = this.refined(rigid, shown);
      const better = this.judgeFrom(points, rest) + this.judgeBack(others, rest);
      if (better < this.judgeFrom(points, result) + this.judgeBack(others, result)) result = rest;
    }
    if (this.judgeFrom(points, result) > -LEAST_IN_COMMON) {
      numberFailure(NOTHING_IN_COMMON);
      throw new Error("The images have nothing in common by which they could be registered.");
    }
    // The scalp differs between people, but some images show little within. What is right the points of
    // the other image tell, for which neither fit was made.
    const within = this.refined(result, new Content(this.froms[second], -DEPTH * this.unit));
    return this.judgeBack(others, within) < this.judgeBack(others, result) ? within : result;
  }

  /** What the images tell about each other where a fit takes points. */
  private judgeFrom(points: Points, fit: Candidate): f64 {
    return this.judgeAt(points, this.tos[0], fit.matrix);
  }

  /** The same for points of the other image. Hardly one of a volume lies in a slice. */
  private judgeBack(points: Points, fit: Candidate): f64 {
    if (this.froms[0].nz === 1 && this.tos[0].nz > 1) return 0;
    const back = allocate(MATRIX_BYTES);
    invert(fit.matrix, back, 4);
    return this.judgeAt(points, this.froms[0], back);
  }

  private judgeAt(points: Points, image: ImageBlock, matrix: usize): f64 {
    const similarity = this.options.createSimilarity(points.count, NORMALISED_MUTUAL_INFORMATION);
    readTarget(points, image, matrix);
    return judge(similarity, points);
  }

  /** A copy on the finest level, fitted to a part of the image, whose shading is evened out. */
  private refined(candidate: Candidate, where: Content): Candidate {
    // A histogram tells missing parts from dark ones, other metrics don't.
    const isInside = this.options.metric < MUTUAL_INFORMATION;
    const points = spread(this.froms[0], POINTS, where, isInside);
    const result = candidate.copy();
    // What is thin has no depth.
    if (points.count === 0) return result;
    this.refine(result, 0, points, LAST_STIFFNESS);
    const shading = new Shading(this.froms[0], this.options.metric);
    shading.learn(points);
    for (let n = 0; n < ROUNDS; n++) this.refine(result, 0, points, LAST_STIFFNESS, shading);
    points.release();
    return result;
  }

  private refine(
    candidate: Candidate,
    level: i32,
    points: Points,
    stiffness: f64,
    shading: Shading | null = null,
  ): void {
    const options = this.options;
    const from = this.froms[level];
    const similarity = options.createSimilarity(points.count);
    const voxel = <f64>min(from.sx, from.sy);
    const tolerance = TOLERANCE * voxel;
    const bytes = 8 * unknownsOf(candidate.mode);
    const moves = allocate(bytes);
    let step = options.stepSize * voxel;
    for (let pass = 0; pass <= (shading ? 0 : options.steps); pass++) {
      const objective = new LinearObjective(
        candidate.mode,
        candidate.placement,
        candidate.unknowns,
        points,
        this.tos[level],
        similarity,
        stiffness,
      );
      if (shading) shading.apply(points);
      memory.fill(moves, 0, bytes);
      objective.settle(moves);
      const cost = minimise(options.method, objective, moves, step, options.iterations, tolerance);
      objective.settle(moves);
      if (shading) shading.learn(points);
      memory.copy(candidate.unknowns, objective.values, bytes);
      memory.copy(candidate.matrix, objective.matrix, MATRIX_BYTES);
      if (options.debug) console.log(`Level ${level}, pass ${pass}: cost ${cost}`);
      if (longest(moves, objective.unknowns) < tolerance) break;
      step *= 0.5;
    }
  }
}

function bestOf(fits: Candidate[]): i32 {
  let best = 0;
  for (let n = 1; n < fits.length; n++) {
    if (fits[n].cost < fits[best].cost) best = n;
  }
  return best;
}

/** The index of the last fit, which began at the known place, or of one that is much better. */
function chooseNear(fits: Candidate[]): i32 {
  const near = fits.length - 1;
  const best = bestOf(fits);
  return fits[near].cost < KNOWN_PLACE * fits[best].cost ? near : best;
}

/** The index of the best fit, which has to stand out from those on other sides. */
function choose(fits: Candidate[]): i32 {
  const best = bestOf(fits);
  for (let n = 0; n < fits.length; n++) {
    const isSameSide = fits[n].placement === fits[best].placement;
    if (isSameSide || fits[n].cost > OTHER_SIDE * fits[best].cost) continue;
    throw new Error("The images alone don't tell on which sides of each other they lie.");
  }
  return best;
}

function longest(moves: usize, count: i32): f64 {
  let most: f64 = 0;
  for (let n = 0; n < count; n++) most = max(most, Math.abs(load<f64>(moves + 8 * n)));
  return most;
}
