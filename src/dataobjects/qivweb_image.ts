import type { FileHandle } from "../core/qiv_genericio.js";
import { QivHeader } from "../core/qiv_header.js";
import type {
  ComparisonResult,
  Dimensions,
  JsonRecord,
  LibraryModule,
  Vec3,
  VoxelArray,
  VoxelTypeName,
} from "../core/types.js";
import { voxelTypes } from "../core/voxeltypes.js";
import type { ImageState, Orientation, Spacing } from "./imagestate.js";
import { QivWebDataObject, type DataObjectType } from "./qivweb_dataobject.js";
import type { QivWebMatrix } from "./qivweb_matrix.js";

export type { ImageState, Orientation, Spacing } from "./imagestate.js";

export interface CloneOptions {
  /** A voxel type by name ("short" and "sshort" alike) or NIfTI-1 code; "same" keeps the input's. */
  type?: string | number | null;
  /** 1 to 9999; 0 keeps the input's. */
  numframes?: number | null;
  numcomponents?: number | null;
  /** Counts along x, y, z and, if given, frames and components. */
  dimensions?: readonly number[] | "same" | null;
  /** Millimetres along x, y and z. */
  spacing?: readonly number[] | "same" | null;
}

export interface CreateOptions extends CloneOptions {
  orientation?: "RAS" | "LPS";
}

/** "RAS", "LPS" or "LAS"; "None" keeps the stored order; nothing asks the user's preferences. */
export type OrientationOption = string | boolean | null;

/**
 * An image of up to five dimensions: x, y, z, frames and components, x fastest. Voxel
 * (i, j, k) of frame t and component c lies at i + X·(j + Y·(k + Z·(t + T·c))).
 */
export class QivWebImage extends QivWebDataObject {
  override jsonformatname = "QivImage";
  override extension = ".nii.gz";
  debug = false;
  internal: ImageState = {
    dimensions: [0, 0, 0, 0, 0],
    offsets: [1, 1, 1, 1, 1],
    range: [0, 0],
    spacing: [1, 1, 1, 1, 1],
    imgdata: null,
    _rawdata: null,
    rawsize: 0,
    volsize: 0,
    singlebuffer: null,
    forcedorientationchange: false,
    orient: {
      IJKToRAS: null,
      axis: [0, 1, 2],
      flip: [0, 0, 0],
      invaxis: [0, 1, 2],
      invflip: [0, 0, 0],
      name: "RAS",
    },
    header: new QivHeader(),
    imginfo: voxelTypes[0],
  };

  /** The voxels themselves; fails for an image that has none. Algorithms read and write them here. */
  get voxels(): VoxelArray {
    throw new Error("not built yet");
  }

  override getObjectType(): DataObjectType {
    return "image";
  }
  getImageType(): VoxelTypeName {
    return this.internal.imginfo.name;
  }
  getDataType(): VoxelTypeName {
    return this.internal.imginfo.name;
  }
  override getMemorySize(): number {
    return this.internal.rawsize;
  }
  /** The voxels themselves, not a copy; null while the image holds none. See also `voxels`. */
  getImageData(): VoxelArray | null {
    return this.internal.imgdata;
  }
  getRawData(): Uint8Array | null {
    return this.internal._rawdata;
  }
  getDimensions(): Dimensions {
    return [...this.internal.dimensions];
  }
  getSpacing(): Spacing {
    return [...this.internal.spacing];
  }
  /** First and last voxel index along x, y and z, `margin` voxels inside the image. */
  getBounds(_margin = 0): [number, number, number, number, number, number] {
    throw new Error("not built yet");
  }
  /** Extent in millimetres. */
  getImageSize(): Vec3 {
    throw new Error("not built yet");
  }
  getOrientation(): Orientation {
    return this.internal.orient;
  }
  getOrientationName(): string {
    return this.internal.orient.name;
  }
  getHeader(): QivHeader {
    return this.internal.header;
  }
  getHeaderData(_keepextensions = false): { length: number; data: Uint8Array } {
    throw new Error("not built yet");
  }
  /** Call after writing voxels whose range was asked for before. */
  computeIntensityRange(): void {
    throw new Error("not built yet");
  }
  getIntensityRange(): [min: number, max: number] {
    throw new Error("not built yet");
  }
  /** The voxel at i, j, k and frame; the position in the array is kept inside it. */
  getVoxel(_coords: readonly number[]): number {
    throw new Error("not built yet");
  }

  /** Starts over with an empty header. */
  initialize(): void {
    throw new Error("not built yet");
  }
  /** Becomes an image of zeros. */
  createImage(_options: CreateOptions = {}): void {
    throw new Error("not built yet");
  }
  /** Becomes an image of zeros with the header and geometry of `input`; null when it has no voxels. */
  cloneImage(_input: QivWebImage, _options: CloneOptions = {}): void | null {
    throw new Error("not built yet");
  }
  /** Becomes an image of zeros with a copy of `header`. */
  createFromHeader(_header: QivHeader): true {
    throw new Error("not built yet");
  }
  copyOrientationInfo(_other: QivWebImage): void {
    throw new Error("not built yet");
  }
  printinfo(_comment = ""): string {
    throw new Error("not built yet");
  }

  /** NIfTI-1, TIFF or NRRD, by the file's name. */
  override load(_file: FileHandle, _orientation?: OrientationOption): Promise<void> {
    throw new Error("not built yet");
  }
  override save(_file?: FileHandle | null): Promise<string> {
    throw new Error("not built yet");
  }
  serializeToNII(): Uint8Array<ArrayBuffer> {
    throw new Error("not built yet");
  }
  /** Reads a NIfTI-1 file; big-endian bytes are turned in place. */
  parseNII(_bytes: Uint8Array | ArrayBuffer, _orientation?: OrientationOption): void {
    throw new Error("not built yet");
  }

  override serializeToDictionary(): JsonRecord {
    throw new Error("not built yet");
  }
  override parseFromDictionary(_record: JsonRecord, _orientation: OrientationOption = ""): boolean {
    throw new Error("not built yet");
  }
  override serializeWasm(_library: LibraryModule): number {
    throw new Error("not built yet");
  }
  override deserializeWasm(
    _library: LibraryModule,
    _address: number,
    _reference: QivWebDataObject | 0 = 0,
  ): number {
    throw new Error("not built yet");
  }

  override compareWithOther(
    _other: unknown,
    _method = "maxabs",
    _threshold = 0.01,
  ): ComparisonResult {
    throw new Error("not built yet");
  }
  maxabsdiff(_other: QivWebImage): number {
    throw new Error("not built yet");
  }
  /** `threshold` in millimetres; `spaceonly` leaves frames and components aside. */
  hasSameSizeAndOrientation(_other: QivWebImage, _threshold = 0.01, _spaceonly = false): boolean {
    throw new Error("not built yet");
  }
  addoffset(_input: QivWebImage, _offset: number, _location?: Vec3): void {
    throw new Error("not built yet");
  }

  /** Adds a quaternion to a header that has only the matrix rows. */
  addQuaternionCode(_library: QuaternionSource): void {
    throw new Error("not built yet");
  }

  /** These work on the `internal` record of an image. */
  static changeSpacing(_state: ImageState, _spacing: ArrayLike<number>): void {
    throw new Error("not built yet");
  }
  static changeDimensions(_state: ImageState, _dimensions: readonly number[]): void {
    throw new Error("not built yet");
  }
  static parseHeaderAndComputeOrientation(_state: ImageState): void {
    throw new Error("not built yet");
  }
  static permuteHeaderDimensionsSpacing(_state: ImageState): void {
    throw new Error("not built yet");
  }
  /** `offset`: where the input's first voxel lies, in voxels. */
  static permuteDataToMatchDesiredOrientation(
    _state: ImageState,
    _input: VoxelArray,
    _offset: number,
    _output: VoxelArray,
    _orientation: string,
  ): void {
    throw new Error("not built yet");
  }
}

/** The one entry of the processing library that an image needs. */
export interface QuaternionSource {
  niftiMat44ToQuaternionWASM(matrix: QivWebMatrix): QivWebMatrix;
}
