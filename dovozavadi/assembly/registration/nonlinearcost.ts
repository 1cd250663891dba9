/** The cost of a displacement field between two images that lie roughly on each other. */
import { bendingEnergy } from "../base/bending";
import { FLOAT32, readDoubles } from "../base/elements";
import { Grid } from "../base/grid";
import { ImageBlock } from "../base/image";
import { allocate, allocateZeroed } from "../base/memory";
import { Content } from "./content";
import { toDisplacements, toWeights } from "./controlpoints";
import { Folds } from "./folds";
import { Objective } from "./optimiser";
import { NonlinearOptions } from "./options";
import { Points, identityMatrix, readTarget } from "./points";
import { Similarity, WORST } from "./similarity";
import { SplineField } from "./splinefield";

/** About how many points of an image are compared at most (`head-t1-reshaped < head-t2`, bent). */
const POINTS: f64 = 1000000;

/**
 * For each metric: with a smoothness of 1, how many nats per cubic millimetre a bend of 1 / mm
 * costs. At the default smoothness of 0.001, noise hardly moves a grid any more.
 */
const STIFFNESS: StaticArray<f64> = [30, 150, 12500, 12500];

/** The cost of a grid. The unknowns are the displacements at its control points. */
export class NonlinearObjective extends Objective {
  readonly points: Points;
  private readonly similarity: Similarity;
  private readonly smoothness: f64;
  private stiffness: f64 = 0;
  private readonly spline: SplineField;
  private readonly folds: Folds;
  private readonly identity: usize = identityMatrix();
  /** The weights of the grid's splines, as doubles and as floats, and sums of pulls. */
  private readonly field: usize;
  private readonly floats: usize;
  private readonly sums: usize;

  /**
   * `target` has the voxels of the reference. Images are compared only where `shown` has content.
   */
  constructor(
    private readonly grid: Grid,
    reference: ImageBlock,
    private readonly target: ImageBlock,
    shown: Content,
    options: NonlinearOptions,
  ) {
    super(3 * grid.points);
    const box = <f64>reference.volume * reference.sx * reference.sy * reference.sz;
    const voxel = <f64>min(reference.sx, reference.sy);
    const spline = new SplineField(grid, reference, max(voxel, Math.cbrt(box / POINTS)));
    spline.narrow(shown);
    const points = new Points(spline.count);
    this.spline = spline;
    this.points = points;
    this.folds = new Folds(grid, reference);
    this.similarity = new Similarity(options.metric, options.bins, options.brightest);
    this.smoothness = STIFFNESS[options.metric] * options.smoothness * box;
    this.field = allocate(8 * this.unknowns);
    this.floats = allocateZeroed(4 * this.unknowns);
    this.sums = allocate(4 * this.unknowns);

    spline.displace(this.floats, points);
    readTarget(points, reference, this.identity);
    memory.copy(points.reference, points.target, points.bytes);
  }

  /** Gives the unknowns for the grid's current displacements. */
  start(): usize {
    const unknowns = allocate(8 * this.unknowns);
    readDoubles(FLOAT32, this.grid.data, unknowns, this.unknowns);
    toDisplacements(this.grid, unknowns);
    // Displacements taken over from a coarser grid may fold this one, and no search could undo a
    // fold.
    for (this.setField(unknowns); this.folds.has(this.floats); this.setField(unknowns)) {
      for (let n = 0; n < this.unknowns; n++) {
        store<f64>(unknowns + 8 * n, 0.95 * load<f64>(unknowns + 8 * n));
      }
    }
    return unknowns;
  }

  /**
   * Displaces the points and reads the target there. From now on, the points that lie inside the
   * target count.
   */
  settle(unknowns: usize): void {
    const points = this.points;
    points.isSettled = false;
    this.look(unknowns);
    points.isSettled = true;

    // The cost is a mean over the points. But the fewer points there are, and the less they show,
    // the more of it is chance. So smoothness is worth a fixed number of nats in total, not for
    // each point.
    let count: f64 = 0;
    for (let at: usize = 0; at < points.bytes; at += 4) count += load<f32>(points.inside + at);
    this.similarity.compare(points);
    this.stiffness = (this.smoothness * this.similarity.perNat) / max(count, 1);
  }

  private look(unknowns: usize): void {
    this.setField(unknowns);
    this.spline.displace(this.floats, this.points);
    readTarget(this.points, this.target, this.identity);
  }

  private setField(unknowns: usize): void {
    memory.copy(this.field, unknowns, 8 * this.unknowns);
    toWeights(this.grid, this.field);
    for (let n = 0; n < this.unknowns; n++) {
      store<f32>(this.floats + 4 * n, <f32>load<f64>(this.field + 8 * n));
    }
  }

  /** Stores the displacements for some unknowns in the grid. */
  storeField(unknowns: usize): void {
    this.setField(unknowns);
    memory.copy(this.grid.data, this.floats, 4 * this.unknowns);
  }

  evaluate(unknowns: usize, slopes: usize): f64 {
    this.look(unknowns);
    const likeness = this.folds.has(this.floats) ? WORST : this.similarity.compare(this.points);
    if (likeness === WORST) {
      if (slopes !== 0) memory.fill(slopes, 0, 8 * this.unknowns);
      return WORST;
    }
    if (slopes !== 0) {
      this.similarity.pull(this.points);
      this.spline.gather(this.points, this.sums);
      for (let n = 0; n < this.unknowns; n++) {
        store<f64>(slopes + 8 * n, load<f32>(this.sums + 4 * n));
      }
    }
    const bending = bendingEnergy(this.grid, this.field, slopes, this.stiffness);
    if (slopes !== 0) toWeights(this.grid, slopes);
    return likeness + this.stiffness * bending;
  }
}
