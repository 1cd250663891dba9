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

/**
 * How many points are compared. With a fifth of them, a few slices are placed a tenth less exactly.
 */
const POINTS: i32 = 100000;

/**
 * The depth, in millimetres, below which a head has no scalp. The scalp differs between people
 * (`ct < head-t1-reshaped`, smaller).
 */
const DEPTH: f64 = 8;

/**
 * How many times position and uneven brightness are corrected in turns. One round leaves an error of
 * 0.2 mm, three leave 0.1 mm.
 */
const ROUNDS: i32 = 3;

/**
 * The cost of stretching. On coarse levels a brain that is stretched to the scalp fits nearly as
 * well (`head-t2 < head-t1`, smaller). On any level, an image with few contrasts can be squeezed
 * until it fits somewhere by chance (`ct < template`, cropped). Once the right place is known,
 * stretching costs little (`template < head-t1-reshaped`, smaller).
 */
const STIFFNESS: f64 = 1;
const LAST_STIFFNESS: f64 = 0.1;

/**
 * The images must share at least this much information. Chance gives about a quarter of it, two
 * heads of different contrast with much noise ten times as much.
 */
const LEAST_IN_COMMON: f64 = 0.002;

/**
 * The sides to try: the images as they are, then turned by half a turn about each axis. Bits name
 * the axes that are reversed. Two slices are rotated in their plane anyway, so for them only the
 * view from behind remains.
 */
const SIDES: StaticArray<i32> = [0, 0b110, 0b101, 0b011];
const SIDES_IN_PLANE: i32 = 2;

/**
 * On a wrong side, images share at most this part of the information that they share on the right
 * one. This also holds for a CT scan with its table.
 */
const OTHER_SIDE: f64 = 0.85;

/**
 * A slice stays near its known place in a volume, unless it shares less than this part of the
 * information there that it shares elsewhere. At a wrong place it is mostly a third, and at the
 * right one, in another contrast, at least two thirds.
 */
const KNOWN_PLACE: f64 = 0.6;

export class LinearFit {
  readonly mode: i32;
  /** The result: maps millimetres of the reference to millimetres of the target, 4 × 4. */
  readonly matrix: usize = allocate(MATRIX_BYTES);
  /** The twelve parameters of the fit, without the initial transformation. */
  readonly parameters: usize = allocate(8 * PARAMETERS);
  /**
   * Both images at each level, from fine to coarse. The points to compare lie in `froms` and are
   * looked up in `tos`.
   */
  private readonly froms: ImageBlock[];
  private readonly tos: ImageBlock[];
  /** The size of the head: how many millimetres correspond to one in a human head. */
  private readonly unit: f64;

  /**
   * Starts from `initial`, a 4 × 4 matrix. With `recentre`, that is first moved so that it maps
   * centre to centre. With `anySide` the search also starts half a turn away.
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
    // Otherwise the outline of the brain would be fitted to that of the head.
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

  /** Refines a candidate on the finest level. `rigid` is the candidate from which it was made. */
  private finish(candidate: Candidate, rigid: Candidate): Candidate {
    const margin = MARGIN * this.unit;
    const second = min(1, this.options.levels - 1);
    const shown = new Content(this.froms[second], margin);
    const points = spread(this.froms[0], POINTS, shown);
    const others = spread(this.tos[0], POINTS, new Content(this.tos[second], margin));
    let result = this.refined(candidate, shown);
    if (isScaling(this.mode)) {
      // In blurred images, an enlarged one seems to share more information, while the reverse never
      // happens. So the rigid fit is kept if it is better for the points of both images.
      const rest = this.refined(rigid, shown);
      const better = this.judgeFrom(points, rest) + this.judgeBack(others, rest);
      if (better < this.judgeFrom(points, result) + this.judgeBack(others, result)) result = rest;
    }
    if (this.judgeFrom(points, result) > -LEAST_IN_COMMON) {
      numberFailure(NOTHING_IN_COMMON);
      throw new Error("The images have nothing in common by which they could be registered.");
    }
    // The scalp differs between people, but some images show little inside it. So fits with and
    // without the scalp are compared. The points of the other image decide, as neither fit was made
    // for them.
    const within = this.refined(result, new Content(this.froms[second], -DEPTH * this.unit));
    return this.judgeBack(others, within) < this.judgeBack(others, result) ? within : result;
  }

  /** How much information the images share under a fit, at points of `froms`. */
  private judgeFrom(points: Points, fit: Candidate): f64 {
    return this.judgeAt(points, this.tos[0], fit.matrix);
  }

  /**
   * How much information the images share under a fit, at points of `tos`. 0 for a slice in a
   * volume, as hardly any point of the volume lies in the slice.
   */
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

  /**
   * Gives a copy of a candidate, fitted on the finest level to a part of the image, with the
   * brightness evened out.
   */
  private refined(candidate: Candidate, where: Content): Candidate {
    // Missing parts look dark. Only metrics that use a histogram can tell them from dark tissue.
    const isInside = this.options.metric < MUTUAL_INFORMATION;
    const points = spread(this.froms[0], POINTS, where, isInside);
    const result = candidate.copy();
    // In thin images no points lie deep enough.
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

/** The index of the last fit, which began at the known place, unless another one is much better. */
function chooseNear(fits: Candidate[]): i32 {
  const near = fits.length - 1;
  const best = bestOf(fits);
  return fits[near].cost < KNOWN_PLACE * fits[best].cost ? near : best;
}

/** The index of the best fit. Fails unless it is clearly better than the fits on other sides. */
function choose(fits: Candidate[]): i32 {
  const best = bestOf(fits);
  for (let n = 0; n < fits.length; n++) {
    const isSameSide = fits[n].placement === fits[best].placement;
    if (isSameSide || fits[n].cost > OTHER_SIDE * fits[best].cost) continue;
    throw new Error(
      "The images fit equally well when one of them is turned by half a turn. Please check the " +
        "sizes of their voxels, or give an initial transformation.",
    );
  }
  return best;
}

function longest(moves: usize, count: i32): f64 {
  let most: f64 = 0;
  for (let n = 0; n < count; n++) most = max(most, Math.abs(load<f64>(moves + 8 * n)));
  return most;
}
