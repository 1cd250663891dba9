import * as util from "../core/qiv_util.js";
import type { VoxelArray } from "../core/types.js";

const MAXSIZE = 100;
const smallest = 10;

/**
 * A record of what happened, as a list or a text. Only the owner of the stack knows how to undo it.
 */
export type UndoRecord = readonly unknown[] | VoxelArray | string;

/**
 * A history with a limited number of records, oldest first. A new record replaces those that were
 * undone, so they can't be redone any more.
 */
export class UndoStack<Entry extends UndoRecord = UndoRecord> {
  private records: Entry[] = [];
  /** How many of the records are done. Those after them were undone. */
  private done = 0;
  /** Whether undo or redo was used last. Only then can there be something to redo. */
  private walking = false;
  /** The index of the record that undo or redo returned last. */
  private lastWalked = 0;
  private readonly offset: 0 | 1;

  /**
   * `size` is 10 to 200 records. `shift` is how many of the oldest records are dropped at once when
   * the stack is full, up to a third. With an `offset` of 1, undo returns the record before the one
   * undone. This is for owners that record states, not changes.
   */
  constructor(
    private size = MAXSIZE,
    private shift = 1,
    offset = 0,
  ) {
    this.offset = offset === 1 ? 1 : 0;
    this.initialize();
  }

  /** Empties the stack. `size` and `shift` stay the same if they aren't given. */
  initialize(size?: number, shift?: number): void {
    this.size = util.range(size || this.size, smallest, 2 * MAXSIZE);
    this.shift = util.range(shift || this.shift, 1, Math.round(this.size / 3));
    this.records = [];
    this.done = 0;
    this.resetundoredoflags();
  }

  /** Ends undoing and redoing. Nothing can be redone until something is undone again. */
  resetundoredoflags(): void {
    this.walking = false;
  }

  /** Adds a copy of the record. Lists inside it are shared, not copied. */
  addOperation(record: Entry): void {
    if (typeof record !== "string" && !Array.isArray(record) && !ArrayBuffer.isView(record)) {
      const reason = (record ?? null) === null ? "null" : `${record} not a string or an array`;
      throw new Error(`bad item to stack :${reason}`);
    }
    this.records.length = this.done;
    if (this.done === this.size) this.shuffle();
    this.resetundoredoflags();
    this.done = this.records.push(record.slice() as Entry);
  }

  /** Drops the oldest records, to make room. */
  shuffle(): void {
    this.records.splice(0, this.shift);
    this.done = Math.max(0, this.done - this.shift);
    this.resetundoredoflags();
  }

  getUndo(): Entry | null {
    const record = this.peek(true);
    if (record === null) return null;
    this.walking = true;
    this.done--;
    this.lastWalked = this.done - this.offset;
    return record;
  }

  getRedo(): Entry | null {
    const record = this.peek(false);
    if (record === null) return null;
    this.lastWalked = this.done;
    this.done++;
    return record;
  }

  /** The record that undoing or redoing would give. */
  peek(undo: boolean): Entry | null {
    if (undo) return this.done > this.offset ? this.records[this.done - 1 - this.offset] : null;
    return this.walking ? (this.records[this.done] ?? null) : null;
  }

  /** All records, oldest first; those undone last are at the end. */
  getRecords(): readonly Entry[] {
    return this.records;
  }

  /** The records that the next new one drops: those undone last, or the oldest if the stack is full. */
  getNextLosses(): Entry[] {
    return this.done === this.size
      ? this.records.slice(0, this.shift)
      : this.records.slice(this.done);
  }

  /**
   * Replaces the record that undo or redo has just returned. This is for owners that swap the
   * recorded state with the current one.
   */
  replaceLastWalked(record: Entry): void {
    this.records[this.lastWalked] = record;
  }

  /** Converts all records, for owners whose records need another form. */
  replaceEach(change: (record: Entry) => Entry): void {
    this.records = this.records.map(change);
  }

  /** Drops the records to which `isGone` applies, as if they had never been added. */
  remove(isGone: (record: Entry) => boolean): void {
    const stays = (record: Entry) => !isGone(record);
    this.done = this.records.slice(0, this.done).filter(stays).length;
    this.records = this.records.filter(stays);
  }

  /**
   * A copy of the record at an index, counted from the oldest; an empty list if there is none.
   * @public
   */
  getCopyOfElement(slot: number): Entry {
    return (this.records[slot] ?? []).slice() as Entry;
  }

  /**
   * All records, including empty slots, as a text for the log.
   * @public
   */
  getElementsAsString(): string {
    return Array.from({ length: this.size }, (_, slot) => String(this.records[slot] ?? "")).join();
  }
}
