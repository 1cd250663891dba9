import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import * as util from "../core/qiv_util.js";
import { allocateFilled } from "../core/qiv_wasmutils.js";
import type { JsonRecord, LibraryModule, Vec3 } from "../core/types.js";
import { gridOf, readGrid, type KeptGrid } from "./keptgrid.js";
import { QivWebDataObject } from "./qivweb_dataobject.js";
import type { QivWebImage } from "./qivweb_image.js";

/** Where results are written: three numbers. */
export type PointOutput = Vec3 | number[] | Float64Array;

function nameOf(file: FileHandle): string {
  if (typeof file === "string") return file;
  return "name" in file ? file.name : file.filename;
}

/** Whether a text is a document, and not one of the older text forms. */
export function isDocument(text: string): boolean {
  return text.trimStart().startsWith("{");
}

/** A list of at least `count` numbers out of a document. */
export function readNumbers(value: unknown, count: number, what: string): number[] {
  if (!Array.isArray(value) || value.length < count || !value.every(Number.isFinite)) {
    throw new Error(`The transformation's ${what} is not a list of numbers.`);
  }
  return value as number[];
}

/** The images between which a transformation leads, as they lay when it was found. */
export interface JoinedGrids {
  reference: KeptGrid;
  target: KeptGrid;
}

export function joinGrids(reference: QivWebImage, target: QivWebImage): JoinedGrids {
  return { reference: gridOf(reference), target: gridOf(target) };
}

/** Of a transformation that leads the other way. */
export function swapGrids(joined: JoinedGrids | null): JoinedGrids | null {
  return joined && { reference: joined.target, target: joined.reference };
}

function readJoinedGrids(value: unknown): JoinedGrids | null {
  const record = (value ?? {}) as Record<keyof JoinedGrids, unknown>;
  const [reference, target] = [readGrid(record.reference), readGrid(record.target)];
  return reference && target && { reference, target };
}

/**
 * Maps a place in the reference image to the place in the target image where the same tissue
 * lies, both in millimetres: voxel index times spacing, without the header's origin.
 */
export abstract class QivWebBaseTransformation extends QivWebDataObject {
  /** The file extension, without the dot, that asks for the older text form. */
  legacyextension = "";
  override extension = ".qivxform";
  /** Null when nobody knows, as with older files. `leadThrough` makes use of it. */
  joinedGrids: JoinedGrids | null = null;

  override getObjectType(): "transform" {
    return "transform";
  }

  override serializeToDictionary(): JsonRecord {
    const { joinedGrids } = this;
    return { ...super.serializeToDictionary(), ...(joinedGrids && { joinedGrids }) };
  }

  override parseFromDictionary(record: JsonRecord): boolean {
    this.joinedGrids = readJoinedGrids(record.joinedGrids);
    return super.parseFromDictionary(record);
  }

  /** Size of the block that `serializeWasmInPlace` writes. */
  abstract getWASMNumberOfBytes(): number;

  override serializeWasm(library: LibraryModule): number {
    return allocateFilled(library, this.getWASMNumberOfBytes(), (address) =>
      this.serializeWasmInPlace(library, address),
    );
  }

  /** Writes the block where the caller has made room; gives the number of bytes written. */
  serializeWasmInPlace(library: LibraryModule, address: number): number {
    throw new Error(`serializeWasmInPlace not defined${String(library)} ${address}`);
  }

  identity(): void {
    throw this.notImplemented("identity");
  }

  /** Writes the target position of `X` into `TX`, which may be the same array. */
  transformPoint(X: ArrayLike<number>, TX: PointOutput): void {
    throw this.notImplemented("transformPoint", String(X), String(TX));
  }

  /** Like `transformPoint`, but the result counts in voxels of the target's spacing. */
  transformPointToVoxel(X: ArrayLike<number>, TX: PointOutput, spacing: ArrayLike<number>): void {
    this.transformPoint(X, TX);
    for (let axis = 0; axis < 3; axis++) TX[axis] /= spacing[axis];
  }

  /** To be called before many calls of `transformPointToVoxel` with one target spacing. */
  optimize(_spacing: ArrayLike<number>): void {}

  computeDisplacement(X: ArrayLike<number>, U: PointOutput): void {
    const [x, y, z] = [X[0], X[1], X[2]];
    this.transformPoint(X, U);
    U[0] -= x;
    U[1] -= y;
    U[2] -= z;
  }

  /** Takes the transformation of a file over; a file of another kind changes nothing. */
  override async load(file: FileHandle): Promise<void> {
    const { data, filename } = await genericio.read(file);
    const loaded = this.emptyLikeThis();
    if (!loaded.parseFromText(data, filename)) {
      throw new Error(`Failed to read transformation from the file:${filename}`);
    }
    console.log(`loaded transformation from ${filename}`);
    Object.assign(this, loaded);
    this.setFilename(filename);
  }

  /** Gives the name under which the file was written. */
  override async save(file: FileHandle): Promise<string> {
    const name = await genericio.write(file, this.serializeToText(file));
    console.log(`++++\t saved transformation in ${name}`);
    return name;
  }

  legacySerialize(): string {
    throw this.notImplemented("legacySerialize");
  }

  serializeToText(file: FileHandle = ""): string {
    return this.hasLegacyName(file) ? this.legacySerialize() : this.serializeToJSON();
  }

  legacyParseFromText(text: string, filename: string): boolean {
    throw this.notImplemented("legacyParseFromText", `${text.length}filename ${filename}`);
  }

  parseFromText(text: string, file: FileHandle = ""): boolean {
    return this.hasLegacyName(file) && !isDocument(text)
      ? this.legacyParseFromText(text, nameOf(file))
      : this.parseFromJSON(text);
  }

  /** A new object to read a file into, with those settings that no file carries. */
  protected emptyLikeThis(): this {
    return new (this.constructor as new () => this)();
  }

  private hasLegacyName(file: FileHandle): boolean {
    return util.fileExtension(nameOf(file)) === this.legacyextension;
  }
}
