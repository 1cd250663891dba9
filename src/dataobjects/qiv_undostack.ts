import * as util from "../core/qiv_util.js";
import type { VoxelArray } from "../core/types.js";

const MAXSIZE = 100;
const smallest = 10;

/** What happened, as a list or a text; only the owner of the stack knows how to undo it. */
export type UndoRecord = readonly unknown[] | VoxelArray | string;

/**
 * A bounded history of records, oldest first. A new record takes the place of those undone, so that
 * nothing can be redone after it.
 */
export class UndoStack<Entry extends UndoRecord = UndoRecord> {
  private records: Entry[] = [];
  /** How many of the records are done; the others were undone last. */
  private done = 0;
  /** Something was undone or redone last, so that there may be more to redo. */
  private walking = false;
  /** The slot of the record that was given last. */
  private lastWalked = 0;
  private readonly offset: 0 | 1;

  /**
   * `size`: 10 to 200 records. `shift`: how many of the oldest go at once when the stack is full, up
   * to a third. `offset` 1: undoing gives the record before the one undone, for owners that record
   * what they have come to rather than what they did.
   */
  constructor(
    private size = MAXSIZE,
    private shift = 1,
    offset = 0,
  ) {
    this.offset = offset === 1 ? 1 : 0;
    this.initialize();
  }

  /** Empties the stack; sizes that aren't given stay. */
  initialize(size?: number, shift?: number): void {
    this.size = util.range(size || this.size, smallest, 2 * MAXSIZE);
    this.shift = util.range(shift || this.shift, 1, Math.round(this.size / 3));
    this.records = [];
    this.done = 0;
    this.resetundoredoflags();
  }

  /** Ends undoing and redoing: nothing can be redone until something is undone again. */
  resetundoredoflags(): void {
    this.walking = false;
  }

  /** Keeps a copy of the record; lists inside it are shared. */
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

  /** The records that can be undone, oldest first. */
  getDone(): Entry[] {
    return this.records.slice(0, this.done);
  }

  /** The oldest records, if the next new one needs their room. */
  getNextLosses(): Entry[] {
    return this.done === this.size ? this.records.slice(0, this.shift) : [];
  }

  /**
   * Puts another record in the place of the one that undoing or redoing has just given, for owners
   * that exchange what is recorded with what is there.
   */
  replaceLastWalked(record: Entry): void {
    this.records[this.lastWalked] = record;
  }

  /** Puts another record in the place of each, for owners whose records have come to mean something else. */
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
   * A copy of the record in a slot, counted from the oldest; an empty list for an empty slot.
   * @public
   */
  getCopyOfElement(slot: number): Entry {
    return (this.records[slot] ?? []).slice() as Entry;
  }

  /**
   * All slots, the empty ones too, for the log.
   * @public
   */
  getElementsAsString(): string {
    return Array.from({ length: this.size }, (_, slot) => String(this.records[slot] ?? "")).join();
  }
}
