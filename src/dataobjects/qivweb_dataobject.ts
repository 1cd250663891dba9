import type { ComparisonResult, JsonRecord, LibraryModule } from "../core/types.js";
import { readComment } from "../core/headerextensions.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import { release_memory_cpp } from "../core/qiv_wasmutils.js";
import { describeInDetail, type Comment } from "./commentmarkup.js";

export type DataObjectType = "image" | "matrix" | "text" | "collection" | "transform";

function textOf(value: unknown): string {
  return typeof value === "object" && value !== null ? value.constructor.name : String(value);
}

/**
 * The base of all data that are passed between files, viewers, modules, workers and the processing
 * library.
 */
export abstract class QivWebDataObject {
  /** The type of the document. Every file holds it under `qivformat`. */
  jsonformatname = "";
  commentlist: Comment[] = [];
  filename = "";
  extension = ".json";

  getExtension(): string {
    return this.extension;
  }

  getFilename(): string {
    return this.filename;
  }

  setFilename(name?: string | { name?: string } | null): void {
    this.filename = (typeof name === "object" ? name?.name : name) || "";
  }

  getObjectType(): DataObjectType {
    throw this.notImplemented("getObjectType");
  }

  /** A description in one line. With `pretty` some types give more details. */
  getDescription(_pretty = false): string {
    return `Object ${this.constructor.name}`;
  }

  computeHash(): string {
    return "0000";
  }

  getMemorySize(): number {
    return 0;
  }

  load(file: FileHandle, ..._options: unknown[]): Promise<unknown> {
    throw this.notImplemented("load", file);
  }

  save(file: FileHandle): Promise<unknown> {
    throw this.notImplemented("save", file);
  }

  serializeToJSON(pretty = false): string {
    return JSON.stringify(this.serializeToDictionary(), null, pretty ? 4 : 0);
  }

  serializeToDictionary(): JsonRecord {
    return {
      qivformat: this.jsonformatname,
      filename: this.filename,
      comments: this.commentlist,
    };
  }

  parseFromJSON(text: string): boolean {
    let document: unknown;
    try {
      document = JSON.parse(text);
    } catch (error) {
      console.log("Failed to parse text", error);
      return false;
    }
    if (typeof document !== "object" || document === null) return false;
    const record = document as JsonRecord;
    if (record.qivformat !== this.jsonformatname) return false;
    return this.parseFromDictionary(record);
  }

  parseFromDictionary(record: JsonRecord): boolean {
    const comments = Array.isArray(record.comments) ? (record.comments as Comment[]) : [];
    this.commentlist = comments.map((comment) => readComment(comment));
    this.filename = typeof record.filename === "string" ? record.filename : "";
    return true;
  }

  /** Packs the object into library memory. A text is passed as it is. */
  serializeWasm(library: LibraryModule): number | string {
    throw this.notImplemented("serializeWASM", library);
  }

  /**
   * Reads the object from a block in library memory. Returns 1, or 0 if the block holds something
   * else.
   */
  deserializeWasm(
    library: LibraryModule,
    address: number,
    reference: QivWebDataObject | 0 = 0,
  ): number {
    throw this.notImplemented("deserializeWASM", library, address, reference);
  }

  deserializeWasmAndDelete(
    library: LibraryModule,
    address: number,
    reference: QivWebDataObject | 0 = 0,
  ): number {
    try {
      return this.deserializeWasm(library, address, reference);
    } finally {
      release_memory_cpp(library, address);
    }
  }

  compareWithOther(_other: unknown, method = "maxabs", threshold = 0.01): ComparisonResult {
    throw this.notImplemented("compareWithOther", method, threshold);
  }

  addComment(comment: Comment): void {
    this.commentlist.push(comment);
  }

  getCommentList(): Comment[] {
    return [...this.commentlist];
  }

  setCommentList(comments: Comment | Comment[]): void {
    this.commentlist = Array.isArray(comments) ? [...comments] : [comments];
  }

  /** Markup for the information dialog. All texts of the object are escaped. */
  getDetailedDescription(name = ""): string {
    const heading = name || this.getObjectType();
    return describeInDetail(heading, this.getDescription(true), this.commentlist);
  }

  protected notImplemented(operation: string, ...values: unknown[]): Error {
    const what = [this.constructor.name, ...values.map(textOf)].join(" ");
    return new Error(`${operation} not implemented for ${what}`);
  }
}
