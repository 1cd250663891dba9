import type { VoxelArray } from "../../core/types.js";

/** One edit: for each voxel that changed its index, the new value and the old one. */
export type EditRecord = Int32Array | Float64Array;

/** Collects the changes of one edit of these voxels. */
export class OpenRecord {
  private entries: EditRecord;
  /** How many numbers it holds, three for each voxel that changed. */
  length = 0;

  constructor(voxels: VoxelArray) {
    const isInteger = !(
      voxels instanceof Float32Array ||
      voxels instanceof Float64Array ||
      voxels instanceof Uint32Array
    );
    this.entries = isInteger ? new Int32Array(3072) : new Float64Array(3072);
  }

  add(index: number, value: number, before: number): void {
    if (this.length === this.entries.length) {
      const kind = this.entries.constructor as new (length: number) => EditRecord;
      const longer = new kind(2 * this.length);
      longer.set(this.entries);
      this.entries = longer;
    }
    this.entries[this.length++] = index;
    this.entries[this.length++] = value;
    this.entries[this.length++] = before;
  }

  /** The changes until now; the next ones belong to another edit. */
  close(): EditRecord {
    const record = this.entries.slice(0, this.length);
    this.length = 0;
    return record;
  }
}
