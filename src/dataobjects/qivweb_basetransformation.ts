import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import * as util from "../core/qiv_util.js";
import { allocateFilled } from "../core/qiv_wasmutils.js";
import type { JsonRecord, LibraryModule, Vec3 } from "../core/types.js";
import { gridOf, readGrid, type VoxelGrid } from "./voxelgrid.js";
import { QivWebDataObject } from "./qivweb_dataobject.js";
import type { QivWebImage } from "./qivweb_image.js";

/** An array for a result of three numbers. */
export type PointOutput = Vec3 | number[] | Float64Array;

function nameOf(file: FileHandle): string {
  if (typeof file === "string") return file;
  return "name" in file ? file.name : file.filename;
}

/** Whether a text is a JSON document, not one of the older text forms. */
export function isDocument(text: string): boolean {
  return text.trimStart().startsWith("{");
}

/** Reads a list of at least `count` numbers from a document. */
export function readNumbers(value: unknown, count: number, what: string): number[] {
  if (!Array.isArray(value) || value.length < count || !value.every(Number.isFinite)) {
    throw new Error(`The transformation's ${what} is not a list of numbers.`);
  }
  return value as number[];
}

/** The grids of the two images between which a transformation was found. */
export interface JoinedGrids {
  reference: VoxelGrid;
  target: VoxelGrid;
}

export function joinGrids(reference: QivWebImage, target: QivWebImage): JoinedGrids {
  return { reference: gridOf(reference), target: gridOf(target) };
}

/** The grids for the inverse transformation. */
export function swapGrids(joined: JoinedGrids | null): JoinedGrids | null {
  return joined && { reference: joined.target, target: joined.reference };
}

function readJoinedGrids(value: unknown): JoinedGrids | null {
  const record = (value ?? {}) as Record<keyof JoinedGrids, unknown>;
  const [reference, target] = [readGrid(record.reference), readGrid(record.target)];
  return reference && target && { reference, target };
}

/**
 * Maps a place in the reference image to the place of the same tissue in the target image. Both are
 * in millimetres: voxel index times spacing, without the header's origin.
 */
export abstract class QivWebBaseTransformation extends QivWebDataObject {
  /** The file extension of the older text form, without the dot. */
  legacyextension = "";
  override extension = ".qivxform";
  /** The grids between which the transformation was found. Null if unknown, as with older files. */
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

  /**
   * Writes the block into memory that the caller has allocated. Returns the number of bytes
   * written.
   */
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

  /** Like `transformPoint`, but gives the result in voxels of the target's spacing. */
  transformPointToVoxel(X: ArrayLike<number>, TX: PointOutput, spacing: ArrayLike<number>): void {
    this.transformPoint(X, TX);
    for (let axis = 0; axis < 3; axis++) TX[axis] /= spacing[axis];
  }

  /** Call this before many calls of `transformPointToVoxel` with the same spacing. */
  optimize(_spacing: ArrayLike<number>): void {}

  computeDisplacement(X: ArrayLike<number>, U: PointOutput): void {
    const [x, y, z] = [X[0], X[1], X[2]];
    this.transformPoint(X, U);
    U[0] -= x;
    U[1] -= y;
    U[2] -= z;
  }

  /**
   * Loads the transformation from a file. A file of another kind is refused, and changes nothing.
   */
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

  /** Saves the transformation. Returns the name of the file. */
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

  /** Makes an object into which a file is read. It has the settings that files don't hold. */
  protected emptyLikeThis(): this {
    return new (this.constructor as new () => this)();
  }

  /** Whether a file of this name has the older text form, which can't store `joinedGrids`. */
  hasLegacyName(file: FileHandle): boolean {
    return util.fileExtension(nameOf(file)) === this.legacyextension;
  }
}
