/*
 * Runs a list of transformations as one and converts that list to and from JSON documents and
 * blocks of wasm memory. Both readers first look at a tag, the format name in a document or the
 * leading integer of a block, to make an empty member of the right class, which then reads its own
 * part. Hashing, sizes, comparison, writing and mapping of points all walk the same list in order,
 * so a member's position is part of the chain's meaning.
 */
import * as util from "../core/qiv_util.js";
import {
  get_array_view,
  get_collection_magic_code,
  get_combo_magic_code,
  get_grid_magic_code,
  get_matrix_magic_code,
} from "../core/qiv_wasmutils.js";
import type { ComparisonResult, JsonRecord, LibraryModule } from "../core/types.js";
import { QivWebBaseTransformation, type PointOutput } from "./qivweb_basetransformation.js";
import { QivWebComboTransformation } from "./qivweb_combotransformation.js";
import { QivWebGridTransformation } from "./qivweb_gridtransformation.js";
import { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import {
  addComparisons,
  compoundBytes,
  compoundHeadBytes,
  readCompoundHead,
  readPartRecords,
  writeCompoundBlock,
} from "./transformationparts.js";

/** Makes an empty transformation of the type that a document names. */
export function createForDocument(record: JsonRecord): QivWebBaseTransformation | null {
  switch (record.qivformat) {
    case "QivLinearTransformation":
      return new QivWebLinearTransformation(0);
    case "QivGridTransformation":
      return new QivWebGridTransformation();
    case "QivComboTransformation":
      return new QivWebComboTransformation();
    case "QivTransformationCollection":
      return new QivWebTransformationCollection();
    default:
      return null;
  }
}

function createForBlock(library: LibraryModule, address: number): QivWebBaseTransformation {
  // Only the leading integer is read here. The address stays where it is, because the new member
  // reads its whole block again from the start.
  const [kind] = get_array_view(library, Int32Array, address, 1);
  if (kind === get_matrix_magic_code(library)) return new QivWebLinearTransformation(3);
  if (kind === get_grid_magic_code(library)) return new QivWebGridTransformation();
  if (kind === get_combo_magic_code(library)) return new QivWebComboTransformation();
  throw new Error(`bad transformation magic code${kind} can not deserializeWasm`);
}

/** A chain of transformations of any type. The members are shared, not copied. */
export class QivWebTransformationCollection extends QivWebBaseTransformation {
  override jsonformatname = "QivTransformationCollection";
  transformationList: QivWebBaseTransformation[] = [];

  override getDescription(): string {
    const members = this.transformationList.map((member) => `\t${member.getDescription()}\n`);
    const count = this.transformationList.length;
    return `TransformationCollection\n\tNum Transformations=${count}\n${members.join("")}`;
  }

  /**
   * Joins the hashes in list order, so exchanging two members with different hashes usually
   * changes the result. An empty chain gives "TC".
   */
  override computeHash(): string {
    return "TC" + this.transformationList.map((member) => member.computeHash()).join("");
  }

  override getMemorySize(): number {
    return this.transformationList.reduce((sum, member) => sum + member.getMemorySize(), 20);
  }

  override serializeToDictionary(): JsonRecord {
    return {
      ...super.serializeToDictionary(),
      numtransformations: this.transformationList.length,
      transformations: this.transformationList.map((member) => member.serializeToDictionary()),
    };
  }

  /** Adds the members of a document after the existing ones. */
  override parseFromDictionary(record: JsonRecord): boolean {
    // The stated number decides how many are read: with 2 stated and 3 in the list, the third is
    // ignored, while 4 stated throws.
    const records = readPartRecords(record, "numtransformations", "transformations");
    const members = records.map((part) => {
      const member = createForDocument(part);
      if (!member) throw new Error(`Unknown kind of transformation: ${String(part.qivformat)}`);
      member.parseFromDictionary(part);
      return member;
    });
    // Appending waits until each member has been parsed, so an error in one of them leaves the
    // list as it was.
    this.transformationList.push(...members);
    return super.parseFromDictionary(record);
  }

  override deserializeWasm(library: LibraryModule, address: number, extra: unknown = 0): number {
    const { kind, count } = readCompoundHead(library, address);
    // This test comes before the list is cleared, so a block of another kind leaves the present
    // members in place.
    if (kind !== get_collection_magic_code(library)) {
      console.log("Bad wasmobj, can not deserialize Collection Transformation", extra);
      return 0;
    }
    this.identity();
    let next = address + compoundHeadBytes;
    for (let i = 0; i < count; i++) {
      const member = createForBlock(library, next);
      // On failure, the members read before this one stay in the list.
      if (!member.deserializeWasm(library, next)) return 0;
      this.transformationList.push(member);
      // The size is asked only after the member has been read, since it may depend on the content.
      // If the first member takes 80 bytes, the second starts at address + 20 + 80.
      next += member.getWASMNumberOfBytes();
    }
    return 1;
  }

  override compareWithOther(other: unknown, method = "maxabs", threshold = 0.01): ComparisonResult {
    const ours = this.transformationList;
    if (
      !(other instanceof QivWebTransformationCollection) ||
      other.transformationList.length !== ours.length
    ) {
      return { testresult: false, value: null, metric: "maxabs" };
    }
    // Members are compared pairwise by position, and their differences are then summed against one
    // threshold. Differences of 0.004 and 0.007 add up to 0.011 and fail at 0.01, although each
    // alone would pass.
    const results = ours.map((member, i) =>
      member.compareWithOther(other.transformationList[i], method, threshold),
    );
    return addComparisons(results, threshold);
  }

  override identity(): void {
    // A new array is assigned instead of emptying the old one, which may still be held by whoever
    // assigned it, as chainTransformations does with its steps.
    this.transformationList = [];
  }

  override transformPoint(X: ArrayLike<number>, TX: PointOutput): void {
    // TX carries the point from member to member, so each must cope with input and output being
    // the same array. With no members, the point comes out unchanged.
    for (let axis = 0; axis < 3; axis++) TX[axis] = X[axis];
    for (const member of this.transformationList) member.transformPoint(TX, TX);
  }

  /** The member at an index. An index outside the list means the first or the last member. */
  getTransformation(index = 0): QivWebBaseTransformation | null {
    return this.transformationList[this.nearestIndex(index)] ?? null;
  }

  /** Adds a member, which acts last. */
  addTransformation(transformation: QivWebBaseTransformation): void {
    this.transformationList.push(transformation);
  }

  /** @public */
  setTransformation(index = 0, transformation: QivWebBaseTransformation): void {
    // Replaces a member and doesn't lengthen a filled list: with three members, index 7 replaces
    // the last. In an empty list, the lower limit of 0 makes the transformation the first member.
    this.transformationList[Math.max(this.nearestIndex(index), 0)] = transformation;
  }

  /** @public */
  getNumberOfTransformations(): number {
    return this.transformationList.length;
  }

  override getWASMNumberOfBytes(): number {
    return compoundBytes(this.transformationList);
  }

  /**
   * Needs room for getWASMNumberOfBytes() bytes at the address. The returned size lets an
   * enclosing writer find the place of its next part.
   */
  override serializeWasmInPlace(library: LibraryModule, address: number): number {
    const kind = get_collection_magic_code(library);
    return writeCompoundBlock(library, address, kind, this.transformationList);
  }

  private nearestIndex(index: number): number {
    // For an empty list the upper limit is -1, below the lower one, so both callers guard against
    // an index without a member.
    return util.range(index, 0, this.transformationList.length - 1);
  }
}
