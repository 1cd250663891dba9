import type { VoxelArray } from "../../core/types.js";

/**
 * The changes of one edit. Each changed voxel has three entries: its index, the new value and the
 * old one.
 */
export type EditRecord = Int32Array | Float64Array;

/** Collects the changes of an edit until it is closed. */
export class OpenRecord {
  private entries: EditRecord;
  /** The number of entries, three for each changed voxel. */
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

  /** Gives the changes of this edit, and starts the next one. */
  close(): EditRecord {
    const record = this.entries.slice(0, this.length);
    this.length = 0;
    return record;
  }
}
