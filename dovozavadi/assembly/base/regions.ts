import { allocate, allocateZeroed, release } from "./memory";

/** A run: neighbouring voxels of one value in a row of a mask. */
@unmanaged
class Run {
  /** Index of the first voxel. */
  start: u32;
  length: u32;
  /**
   * While runs are joined: an earlier run of the same region, or this one. Afterwards: the region's
   * number.
   */
  region: u32;
}

const RUN_BYTES: usize = offsetof<Run>();

/**
 * Finds the connected regions of a mask. All voxels of a region have the same value. Regions are
 * numbered from 1, in the order of their first voxels. Voxels touch by their faces, or with
 * `corners` also by edges and corners.
 */
export class Regions {
  runs: u32 = 0;
  count: u32 = 0;
  private list: usize;
  private room: u32 = 4096;
  private sizes: usize = 0;

  constructor(
    mask: usize,
    private readonly nx: i32,
    ny: i32,
    nz: i32,
    private readonly corners: bool,
  ) {
    this.list = allocate(this.room * RUN_BYTES);
    // For every row the index of its first run, and one more at the end.
    const rows = allocate((ny * nz + 1) * 4);
    store<u32>(rows, 0);
    for (let k = 0; k < nz; k++) {
      for (let j = 0; j < ny; j++) {
        const row = k * ny + j;
        this.addRow(mask, row * nx);
        store<u32>(rows + 4 * row, this.runs, 4);
        if (j > 0) this.join(mask, rows, row, row - 1);
        if (k === 0) continue;
        this.join(mask, rows, row, row - ny);
        if (corners && j > 0) this.join(mask, rows, row, row - ny - 1);
        if (corners && j < ny - 1) this.join(mask, rows, row, row - ny + 1);
      }
    }
    release(rows);
    this.number();
  }

  run(index: u32): Run {
    return changetype<Run>(this.list + index * RUN_BYTES);
  }

  /** The number of voxels in a region. */
  size(region: u32): u32 {
    return load<u32>(this.sizes + 4 * region);
  }

  private addRow(mask: usize, start: u32): void {
    const end = start + this.nx;
    let i = start;
    while (i < end) {
      const value = load<u8>(mask + i);
      const first = i;
      while (i < end && load<u8>(mask + i) === value) i++;
      if (value === 0) continue;
      if (this.runs === this.room) this.grow();
      const run = this.run(this.runs);
      run.start = first;
      run.length = i - first;
      run.region = this.runs++;
    }
  }

  private grow(): void {
    const longer = allocate(2 * <usize>this.room * RUN_BYTES);
    memory.copy(longer, this.list, this.room * RUN_BYTES);
    release(this.list);
    this.list = longer;
    this.room *= 2;
  }

  /**
   * Joins the runs of a row with the runs of an earlier row that they touch, if they have the same
   * value.
   */
  private join(mask: usize, rows: usize, row: i32, earlier: i32): void {
    const reach: u32 = this.corners ? 1 : 0;
    const shift = (row - earlier) * this.nx;
    const lastA = load<u32>(rows + 4 * row, 4);
    const lastB = load<u32>(rows + 4 * earlier, 4);
    let first = load<u32>(rows + 4 * earlier);
    for (let a = load<u32>(rows + 4 * row); a < lastA; a++) {
      const runA = this.run(a);
      const value = load<u8>(mask + runA.start);
      const endA = runA.start + runA.length;
      for (let b = first; b < lastB; b++) {
        const runB = this.run(b);
        const startB = runB.start + shift;
        if (startB >= endA + reach) break;
        // A run that ends before this one begins touches no later run either.
        if (startB + runB.length + reach <= runA.start) first = b + 1;
        else if (load<u8>(mask + runB.start) === value) this.unite(a, b);
      }
    }
  }

  private unite(a: u32, b: u32): void {
    const first = this.first(a);
    const other = this.first(b);
    if (first < other) this.run(other).region = first;
    else this.run(first).region = other;
  }

  /** The first run of a region, as far as it is known. Shortens the path for the next search. */
  private first(index: u32): u32 {
    let run = this.run(index);
    while (run.region !== index) {
      run.region = this.run(run.region).region;
      index = run.region;
      run = this.run(index);
    }
    return index;
  }

  /** Numbers the regions and counts their voxels. */
  private number(): void {
    this.sizes = allocateZeroed((this.runs + 1) * 4);
    for (let index: u32 = 0; index < this.runs; index++) {
      const run = this.run(index);
      // Earlier runs hold their region's number already.
      run.region = run.region === index ? ++this.count : this.run(run.region).region;
      store<u32>(this.sizes + 4 * run.region, this.size(run.region) + run.length);
    }
  }
}
