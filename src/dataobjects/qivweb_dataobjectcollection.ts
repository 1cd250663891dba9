import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import type { ComparisonResult, JsonRecord, JsonValue } from "../core/types.js";
import { expectContent } from "./filecontent.js";
import { loadTransformation, parseTransformationFromJSON } from "./qiv_transformationutil.js";
import { QivWebDataObject, type DataObjectType } from "./qivweb_dataobject.js";
import { QivWebImage } from "./qivweb_image.js";
import { QivWebMatrix } from "./qivweb_matrix.js";
import { QivWebTextObject } from "./qivweb_textobject.js";

export interface CollectionItem {
  /** Null if this entry of the file could not be read. */
  data: QivWebDataObject | null;
  metadata: JsonValue;
}

const noComparison: ComparisonResult = { testresult: false, value: null, metric: "maxabs" };

function createObject(type: string): QivWebDataObject | null {
  switch (type) {
    case "matrix":
    case "vector":
      return new QivWebMatrix(type);
    case "text":
    case "textobject":
      return new QivWebTextObject();
    case "collection":
      return new QivWebDataObjectCollection();
    case "image":
      return new QivWebImage();
    default:
      return null;
  }
}

/**
 * An ordered list of data objects of any type, each with metadata. It can be saved as one file.
 * Jobs of the background worker use it for their inputs and outputs.
 */
export class QivWebDataObjectCollection extends QivWebDataObject {
  override jsonformatname = "QivDataObjectCollection";
  override extension = ".jsondb";
  itemlist: CollectionItem[] = [];

  override getObjectType(): DataObjectType {
    return "collection";
  }

  override getDescription(): string {
    return `Collection with ${this.itemlist.length} items.`;
  }

  override computeHash(): string {
    return "Collection" + this.itemlist.map(({ data }) => data?.computeHash() ?? "").join("");
  }

  override getMemorySize(): number {
    return this.itemlist.reduce((sum, { data }) => sum + (data?.getMemorySize() ?? 0), 100);
  }

  override async load(file: FileHandle): Promise<string> {
    console.log("++++ Reading collection from:", genericio.getFixedLoadFileName(file));
    const { data, filename } = await genericio.read(file);
    expectContent(filename, "collection", () => this.parseFromJSON(data));
    this.forgetFolders();
    this.setFilename(filename);
    return `loaded collection from ${filename}`;
  }

  /**
   * Removes the folders from the objects' file names. Modules write their results beside their
   * inputs, and a loaded file must not decide where that is.
   */
  private forgetFolders(): void {
    for (const { data } of this.itemlist) {
      data?.setFilename(genericio.getBaseName(data.getFilename(), true));
      if (data instanceof QivWebDataObjectCollection) data.forgetFolders();
    }
  }

  override save(file: FileHandle): Promise<string> {
    return genericio.write(file, this.serializeToJSON(true));
  }

  override serializeToDictionary(): JsonRecord {
    return {
      ...super.serializeToDictionary(),
      numitems: this.itemlist.length,
      itemlist: this.itemlist.map(({ data, metadata }) => ({
        type: data?.getObjectType() ?? null,
        data: data?.serializeToJSON() ?? null,
        metadata,
      })),
    };
  }

  override parseFromDictionary(record: JsonRecord): boolean {
    const count = Math.max(Number(record.numitems) || 0, 0);
    const entries = Array.isArray(record.itemlist) ? (record.itemlist as unknown[]) : [];
    if (entries.length < count)
      throw new Error(`The collection holds ${entries.length} items instead of ${count}.`);
    this.itemlist = entries.slice(0, count).map((entry) => {
      const { type, data, metadata } = (entry ?? {}) as JsonRecord;
      return {
        data: QivWebDataObjectCollection.parseObject(String(data), String(type)),
        metadata: metadata as JsonValue,
      };
    });
    return super.parseFromDictionary(record);
  }

  /**
   * Compares the collections item by item. All pairs must match; `value` is the sum of their
   * values.
   */
  override compareWithOther(other: unknown, method = "maxabs", threshold = 0.01): ComparisonResult {
    const result = { ...noComparison };
    if (!(other instanceof QivWebDataObjectCollection)) return result;
    if (other.itemlist.length !== this.itemlist.length) return result;
    console.log(
      ".... Comparing data object collections:",
      this.itemlist.length,
      other.itemlist.length,
    );
    result.testresult = true;
    for (const [i, { data }] of this.itemlist.entries()) {
      const peer = other.itemlist[i].data;
      const pair = data && peer ? data.compareWithOther(peer, method, threshold) : noComparison;
      console.log(i, pair);
      result.value = (result.value ?? 0) + Number(pair.value);
      if (!pair.testresult) result.testresult = false;
    }
    return result;
  }

  getNumberOfItems(): number {
    return this.itemlist.length;
  }

  addItem(data: QivWebDataObject, metadata: JsonValue = {}): void {
    this.itemlist.push({ data, metadata });
  }

  removeItem(i: number): boolean {
    if (!this.itemlist[i]) return false;
    this.itemlist.splice(i, 1);
    return true;
  }

  /** @public */
  removeAllItems(): void {
    this.itemlist = [];
  }

  getItem(i: number): CollectionItem | null {
    return this.itemlist[i] ?? null;
  }

  getItemData(i: number): QivWebDataObject | null {
    return this.itemlist[i]?.data ?? null;
  }

  /** @public */
  getItemMetaData(i: number): JsonValue {
    return this.itemlist[i]?.metadata ?? null;
  }

  /** Replaces item `i`. Does nothing if there is no such item. */
  setItem(i: number, data: QivWebDataObject, metadata: JsonValue = {}): void {
    if (this.itemlist[i]) this.itemlist[i] = { data, metadata };
  }

  /** The list itself, not a copy. */
  getItems(): CollectionItem[] {
    return this.itemlist;
  }

  /** Reads an object of this type from a text. Null if the text doesn't hold one. */
  static parseObject(text: string, type: string): QivWebDataObject | null {
    try {
      if (type === "transformation" || type === "transform")
        return parseTransformationFromJSON(text);
      const object = createObject(type);
      if (!object) console.log("Error unknown", type, "=null");
      else if (object.parseFromJSON(text)) return object;
      else console.log("Error parsing", type, "null");
    } catch (error) {
      console.log("Error parsing", type, "null", error);
    }
    return null;
  }

  /** Loads an object of this type from a file. An unknown type means an image. */
  static async loadObject(file: FileHandle, type: string): Promise<QivWebDataObject> {
    if (type.includes("transform")) return (await loadTransformation(file)).data;
    const object = createObject(type) ?? new QivWebImage();
    await object.load(file);
    return object;
  }
}
