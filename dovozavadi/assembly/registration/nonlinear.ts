/** The cost of a displacement field between two images that lie roughly on each other. */
import { bendingEnergy } from "../base/bending";
import { Grid } from "../base/grid";
import { ImageBlock } from "../base/image";
import { allocate } from "../base/memory";
import { Objective } from "./optimiser";
import { NonlinearOptions } from "./options";
import { Points, identityMatrix, readTarget } from "./points";
import { Similarity, WORST } from "./similarity";
import { SplineField } from "./splinefield";

/** Places may shrink to this share of their volume, never fold. */
const LEAST_VOLUME: f32 = 0.1;

/** Where edges are rare, control points move as if there were this share of the usual. */
const FEW_EDGES: f64 = 0.1;

/**
 * By metric: what makes a smoothness of 0.001 keep noise from bending fine grids, and one of 1 stiff.
 */
const STIFFNESS: StaticArray<f64> = [12, 60, 2500, 2500];

/** Unknowns are the grid's displacements, those near many edges in smaller units. */
export class NonlinearObjective extends Objective {
  readonly points: Points;
  private readonly similarity: Similarity;
  private readonly stiffness: f64;
  private readonly spline: SplineField;
  private readonly identity: usize = identityMatrix();
  private readonly units: usize;
  /** The displacements as doubles and as floats, and sums of pulls. */
  private readonly field: usize;
  private readonly floats: usize;
  private readonly sums: usize;

  /** `target` lies on the reference's voxels. */
  constructor(
    private readonly grid: Grid,
    reference: ImageBlock,
    private readonly target: ImageBlock,
    options: NonlinearOptions,
  ) {
    super(3 * grid.points);
    const spline = new SplineField(grid, reference);
    this.spline = spline;
    const points = new Points(spline.nx * spline.ny * spline.nz);
    this.points = points;
    this.similarity = options.createSimilarity(points.count);
    // With few voxels for each control point, noise bends a grid more easily.
    const voxel = <f64>min(reference.sx, reference.sy);
    this.stiffness = STIFFNESS[options.metric] * options.smoothness * voxel * grid.sx;
    this.units = allocate(8 * this.unknowns);
    this.field = allocate(8 * this.unknowns);
    this.floats = allocate(4 * this.unknowns);
    this.sums = allocate(4 * this.unknowns);

    memory.fill(this.floats, 0, 4 * this.unknowns);
    this.spline.displace(this.floats, this.points);
    readTarget(this.points, reference, this.identity);
    memory.copy(this.points.reference, this.points.target, this.points.bytes);
    readTarget(this.points, target, this.identity);
    this.setUnits();
  }

  /** All axes share the units, so the sums for x are enough. */
  private setUnits(): void {
    const points = this.points;
    for (let at: usize = 0; at < points.bytes; at += 4) {
      const x = load<f32>(points.slopeX + at);
      const y = load<f32>(points.slopeY + at);
      const z = load<f32>(points.slopeZ + at);
      store<f32>(points.pull + at, x * x + y * y + z * z);
      store<f32>(points.slopeX + at, 1);
    }
    this.spline.gather(points, this.sums);
    const count = <i32>this.grid.points;
    let mean: f64 = 0;
    for (let n = 0; n < count; n++) mean += <f64>load<f32>(this.sums + 4 * n) / count;
    for (let n = 0; n < count; n++) {
      const edges = mean > 0 ? load<f32>(this.sums + 4 * n) / mean : 1;
      const unit = 1 / Math.sqrt(edges + FEW_EDGES);
      for (let axis = 0; axis < 3; axis++) store<f64>(this.units + 8 * (n + axis * count), unit);
    }
  }

  /** The unknowns of the grid's own displacements. */
  start(): usize {
    const unknowns = allocate(8 * this.unknowns);
    for (let n = 0; n < this.unknowns; n++) {
      const displacement = load<f32>(this.grid.data + 4 * n);
      store<f64>(unknowns + 8 * n, displacement / load<f64>(this.units + 8 * n));
    }
    // What a coarser grid did may be too much here: no search could leave a fold.
    for (this.look(unknowns); this.isFolded(); this.look(unknowns)) {
      for (let n = 0; n < this.unknowns; n++) {
        store<f64>(unknowns + 8 * n, 0.95 * load<f64>(unknowns + 8 * n));
      }
    }
    return unknowns;
  }

  /**
   * Reads the target where a point of unknowns displaces the points to, and lets those count that
   * lie inside.
   */
  settle(unknowns: usize): void {
    this.points.isSettled = false;
    this.look(unknowns);
    this.points.isSettled = true;
  }

  private look(unknowns: usize): void {
    for (let n = 0; n < this.unknowns; n++) {
      const value = load<f64>(unknowns + 8 * n) * load<f64>(this.units + 8 * n);
      store<f64>(this.field + 8 * n, value);
      store<f32>(this.floats + 4 * n, <f32>value);
    }
    this.spline.displace(this.floats, this.points);
    readTarget(this.points, this.target, this.identity);
  }

  /** Copies the displacements that unknowns stand for into the grid. */
  storeField(unknowns: usize): void {
    this.look(unknowns);
    memory.copy(this.grid.data, this.floats, 4 * this.unknowns);
  }

  evaluate(unknowns: usize, slopes: usize): f64 {
    this.look(unknowns);
    const likeness = this.isFolded() ? WORST : this.similarity.compare(this.points);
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
    const energy = bendingEnergy(this.grid, this.field, slopes, this.stiffness);
    for (let n = 0; n < this.unknowns && slopes !== 0; n++) {
      const slope = slopes + 8 * n;
      store<f64>(slope, load<f64>(slope) * load<f64>(this.units + 8 * n));
    }
    return likeness + this.stiffness * energy;
  }

  /** Whether a cell between points has lost its volume. Four of a control point's spacing will do. */
  private isFolded(): bool {
    const points = this.points;
    const spline = this.spline;
    const step = <f32>spline.step;
    const least = LEAST_VOLUME * step * step * step;
    const row: usize = spline.nx << 2;
    const isFlat = spline.nz === 1;
    const slice = isFlat ? 0 : row * spline.ny;
    const every = <i32>max(1, this.grid.sx / (4 * spline.step));
    for (let k = 0; k < max(spline.nz - 1, 1); k += every) {
      for (let j = 0; j < spline.ny - 1; j += every) {
        const start = k * slice + j * row;
        for (let at = start; at < start + row - 4; at += 4 * every) {
          const ax = difference(points.x + at, 4);
          const ay = difference(points.y + at, 4);
          const az = difference(points.z + at, 4);
          const bx = difference(points.x + at, row);
          const by = difference(points.y + at, row);
          const bz = difference(points.z + at, row);
          const cx = difference(points.x + at, slice);
          const cy = difference(points.y + at, slice);
          const cz = (isFlat ? step : 0) + difference(points.z + at, slice);
          const volume =
            ax * (by * cz - bz * cy) - ay * (bx * cz - bz * cx) + az * (bx * cy - by * cx);
          if (volume < least) return true;
        }
      }
    }
    return false;
  }
}

function difference(at: usize, bytes: usize): f32 {
  return load<f32>(at + bytes) - load<f32>(at);
}
