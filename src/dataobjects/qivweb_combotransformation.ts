/*
 * Chains a linear transformation and a list of displacement grids into one mapping of points, and
 * carries that chain through JSON documents, library memory and .grd texts. A point is copied to
 * the output, moved there by the grids from the last to the first, and then by the linear part.
 * Hashes, sizes, comparisons and memory blocks walk the parts with the linear one first instead.
 * The readers differ in how they treat grids already held: a document adds to them, the other two
 * formats replace them.
 */
import * as util from "../core/qiv_util.js";
import { get_combo_magic_code } from "../core/qiv_wasmutils.js";
import type { ComparisonResult, JsonRecord, LibraryModule } from "../core/types.js";
import { QivWebBaseTransformation, type PointOutput } from "./qivweb_basetransformation.js";
import { legacyGridTitle, QivWebGridTransformation } from "./qivweb_gridtransformation.js";
import { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import {
  addComparisons,
  compoundBytes,
  compoundHeadBytes,
  readCompoundHead,
  readPartRecords,
  readRecord,
  writeCompoundBlock,
} from "./transformationparts.js";

const legacyMultiTitle = "#tamvoMultiComboTransform File";
const legacySingleTitle = "#tamvoNewComboTransform File";

/**
 * The sizes are placeholders: the callers fill the grid at once from a record, a memory block or
 * text lines.
 */
function newGrid(): QivWebGridTransformation {
  return new QivWebGridTransformation([4, 4, 4], [2, 2, 2], [0, 0, 0], true);
}

/** A combined transformation: grids, of which the last acts first, then a linear transformation. */
export class QivWebComboTransformation extends QivWebBaseTransformation {
  override jsonformatname = "QivComboTransformation";
  override legacyextension = "grd";
  private linear = new QivWebLinearTransformation(0);
  private grids: QivWebGridTransformation[] = [];

  constructor(linear?: QivWebLinearTransformation | null) {
    super();
    // Must follow super(), because the field initializers run right after it. Before that there is
    // no linear part to copy into.
    this.initialize(linear);
  }

  override getDescription(pretty = false): string {
    const lines = [
      `Linear=${this.linear.getDescription()}`,
      `Num Grids=${this.grids.length}`,
      ...this.grids.map((grid) => grid.getDescription()),
    ];
    return pretty
      ? lines.join("\n") + "\n"
      : `Combo:\n${lines.map((line) => `  ${line}\n`).join("")}`;
  }

  override computeHash(): string {
    return this.parts()
      .map((part) => part.computeHash())
      .join("");
  }

  override getMemorySize(): number {
    return this.parts().reduce((sum, part) => sum + part.getMemorySize(), 0);
  }

  override serializeToDictionary(): JsonRecord {
    return {
      ...super.serializeToDictionary(),
      linear: this.linear.serializeToDictionary(),
      numgrids: this.grids.length,
      grids: this.grids.map((grid) => grid.serializeToDictionary()),
    };
  }

  /** Adds the grids of a document. Existing grids stay, and act after the new ones. */
  override parseFromDictionary(record: JsonRecord): boolean {
    // The parts are first read into temporary objects, so an exception from a damaged part leaves
    // this linear part and these grids as they were.
    const linear = new QivWebLinearTransformation(0);
    linear.parseFromDictionary(readRecord(record.linear));
    const grids = readPartRecords(record, "numgrids", "grids").map((part) => {
      const grid = newGrid();
      grid.parseFromDictionary(part);
      return grid;
    });
    this.linear.copy(linear);
    // With grid A here and B and C in the document, the list becomes A, B, C, and applyGrids runs
    // C, B, A.
    this.grids.push(...grids);
    return super.parseFromDictionary(record);
  }

  override deserializeWasm(library: LibraryModule, address: number, extra: unknown = 0): number {
    const { kind, count } = readCompoundHead(library, address);
    if (kind !== get_combo_magic_code(library)) {
      console.log("Bad wasmobj, can not deserialize combo Transformation", extra);
      return 0;
    }
    const grids: QivWebGridTransformation[] = [];
    // The block holds the head, the linear part and then the grids. The linear part is skipped for
    // now, by the size that this object's own linear part has.
    let next = address + compoundHeadBytes + this.linear.getWASMNumberOfBytes();
    for (let i = 0; i < count; i++) {
      const grid = newGrid();
      if (!grid.deserializeWasm(library, next)) return 0;
      grids.push(grid);
      // Grids can differ in size, so the start of the next one is known only after this one has
      // been read.
      next += grid.getWASMNumberOfBytes();
    }
    // Read last because it goes directly into this object: an unreadable grid has returned 0
    // before anything here changed.
    if (!this.linear.deserializeWasm(library, address + compoundHeadBytes)) return 0;
    this.grids = grids;
    return 1;
  }

  override compareWithOther(other: unknown, method = "maxabs", threshold = 0.01): ComparisonResult {
    // The parts are compared in pairs, so different numbers of grids end here, with a null value
    // instead of a distance.
    if (!(other instanceof QivWebComboTransformation) || other.grids.length !== this.grids.length) {
      return { testresult: false, value: null, metric: "maxabs" };
    }
    const counts = [this.grids.length, other.grids.length];
    console.log("....\t comparing combo transformations:", ...counts);
    const theirs = other.parts();
    const results = this.parts().map((part, i) =>
      part.compareWithOther(theirs[i], method, threshold),
    );
    return addComparisons(results, threshold);
  }

  override identity(): void {
    this.grids = [];
    this.linear.identity();
  }

  override transformPoint(X: ArrayLike<number>, TX: PointOutput): void {
    this.applyGrids(X, TX);
    this.linear.transformPoint(TX, TX);
  }

  override transformPointToVoxel(
    X: ArrayLike<number>,
    TX: PointOutput,
    spacing: ArrayLike<number>,
  ): void {
    this.applyGrids(X, TX);
    // The grids pass their result on as a plain point in TX. The spacing matters to this last step
    // alone.
    this.linear.transformPointToVoxel(TX, TX, spacing);
  }

  /** Copies the linear transformation into this one. The grids stay. */
  initialize(linear?: QivWebLinearTransformation | null): void {
    if (linear) this.setLinearTransformation(linear);
  }

  /**
   * The linear part itself, not a copy.
   * @public
   */
  getLinearTransformation(): QivWebLinearTransformation {
    return this.linear;
  }

  /** The grid at an index. An index outside the list means the first or the last grid. */
  getGridTransformation(index = 0): QivWebGridTransformation | null {
    // With two grids, index 5 gives grid 1 and index -3 gives grid 0. In an empty list no index
    // finds a grid, so the result is null.
    return this.grids[util.range(index, 0, this.grids.length - 1)] ?? null;
  }

  /** @public */
  getNumberOfGridTransformations(): number {
    return this.grids.length;
  }

  setLinearTransformation(linear: QivWebLinearTransformation): void {
    this.linear.copy(linear);
    // A value already set here is kept. The one of the linear part only takes the place of null or
    // undefined.
    this.joinedGrids ??= linear.joinedGrids;
  }

  override optimize(spacing: ArrayLike<number>): void {
    this.linear.optimize(spacing);
  }

  override legacySerialize(): string {
    // The 1 states the order that transformPoint uses. The parser skips these lines by fixed
    // offsets, so adding or removing one here needs a change there.
    const order = "#NonLinearFirst\n1\n#Linear Component\n" + this.linear.legacySerialize();
    const grids = this.grids.map((grid) => grid.legacySerialize()).join("");
    if (this.grids.length === 1) return `${legacySingleTitle}\n${order}${grids}`;
    // A combination without grids also gets the multi title, with the count 0, which the parser
    // accepts.
    const count = `#Number of Non Linear Transformations\n${this.grids.length}\n`;
    return `${legacyMultiTitle}\n${count}${order}${grids}`;
  }

  override legacyParseFromText(text: string, filename: string): boolean {
    const lines = text.split("\n");
    const title = lines[0].trim();
    const linearLine = { [legacyMultiTitle]: 6, [legacySingleTitle]: 4, [legacyGridTitle]: 0 }[
      title
    ];
    const count = title === legacyMultiTitle ? parseInt(lines[2], 10) : 1;
    // The negated comparison also refuses NaN, which parseInt gives for an unreadable count.
    if (linearLine === undefined || !(count >= 0)) {
      console.log(`${filename} is not a valid multi combo tensor b-spline grid file .grd${title}`);
      return false;
    }
    let next = linearLine;
    if (title === legacyGridTitle) {
      this.linear.identity();
    } else {
      const rows = lines.slice(next, next + 4).join("\n") + "\n";
      if (!this.linear.legacyParseFromText(rows, `${filename}piece`)) return false;
      next += 4;
    }
    this.grids = [];
    for (let i = 0; i < count; i++) {
      const grid = newGrid();
      if (!grid.parseFromLines(lines, filename, next)) return false;
      this.grids.push(grid);
      // A grid of 4 by 5 by 6 points is written as 10 head lines and 120 point lines, so the next
      // grid starts 130 lines further on.
      next += grid.getNumberOfLegacyLines();
    }
    return true;
  }

  override getWASMNumberOfBytes(): number {
    return compoundBytes(this.parts());
  }

  override serializeWasmInPlace(library: LibraryModule, address: number): number {
    const kind = get_combo_magic_code(library);
    // The count leaves out the linear part, although parts() includes it, because deserializeWasm
    // loops over the grids with it.
    return writeCompoundBlock(library, address, kind, this.parts(), this.grids.length);
  }

  private parts(): (QivWebLinearTransformation | QivWebGridTransformation)[] {
    // The linear part must stay first: deserializeWasm expects it directly after the head.
    return [this.linear, ...this.grids];
  }

  private applyGrids(X: ArrayLike<number>, TX: PointOutput): void {
    // X isn't read again after this copy, so it may be the same array as TX, and a separate X
    // stays unchanged.
    for (let axis = 0; axis < 3; axis++) TX[axis] = X[axis];
    for (let i = this.grids.length - 1; i >= 0; i--) this.grids[i].transformPoint(TX, TX);
  }
}
