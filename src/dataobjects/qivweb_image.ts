import { joinBytes } from "../core/bytes.js";
import * as genericio from "../core/qiv_genericio.js";
import type { Bytes, FileHandle, OpenedFile } from "../core/qiv_genericio.js";
import { QivHeader } from "../core/qiv_header.js";
import * as util from "../core/qiv_util.js";
import {
  blockHeadBytes,
  get_array_view,
  imageHeaderBytes,
  packStructure,
  unpackStructure,
} from "../core/qiv_wasmutils.js";
import { reasonText } from "../core/reasontext.js";
import * as userpreferences from "../core/qivweb_userpreferences.js";
import type {
  ComparisonResult,
  Dimensions,
  JsonRecord,
  LibraryModule,
  Vec3,
  VoxelArray,
  VoxelTypeName,
} from "../core/types.js";
import { blockLength, forEachBlock, rangeOf } from "../core/voxelblocks.js";
import { euclideanDistance, isSameGrid, maximumDistance } from "./imagecomparison.js";
import {
  clonedState,
  createdState,
  stateFromHeader,
  stateFromStack,
  type CloneOptions,
  type CreateOptions,
} from "./imagecreation.js";
import { asImageFile } from "./imagefilename.js";
import * as orientation from "./imageorientation.js";
import {
  describeState,
  emptyState,
  setVoxels,
  type ImageState,
  type Orientation,
  type Spacing,
} from "./imagestate.js";
import { announcedSize, pairReason, parseNIFTI, readHead, readNIFTI } from "./niftireader.js";
import { QivWebDataObject, type DataObjectType } from "./qivweb_dataobject.js";
import { QivWebMatrix } from "./qivweb_matrix.js";
import { importNRRD, importTIFF } from "./stackimport.js";

export type { CloneOptions, CreateOptions } from "./imagecreation.js";
export type { ImageState, Orientation, Spacing } from "./imagestate.js";

/**
 * The orientation for a loaded image: "RAS", "LPS" or "LAS". "None" keeps the stored order; no
 * value means the user's preference.
 */
export type OrientationOption = string | boolean | null;

/** The function of the processing library that images need. */
export interface QuaternionSource {
  niftiMat44ToQuaternionWASM(matrix: QivWebMatrix): QivWebMatrix;
}

/**
 * An image of up to five dimensions: x, y, z, frames and components, x fastest. Voxel (i, j, k) of
 * frame t and component c lies at i + X·(j + Y·(k + Z·(t + T·c))).
 */
export class QivWebImage extends QivWebDataObject {
  override jsonformatname = "QivImage";
  override extension = ".nii.gz";
  /** Logs what is read, written and compared. */
  debug = false;
  internal: ImageState = emptyState();

  override getObjectType(): DataObjectType {
    return "image";
  }

  getImageType(): VoxelTypeName {
    return this.internal.imginfo.name;
  }

  getDataType(): VoxelTypeName {
    return this.internal.imginfo.name;
  }

  override getDescription(): string {
    const { dimensions, orient, imginfo } = this.internal;
    const spacing = this.internal.spacing.map(orientation.roundSpacing);
    return (
      `${this.filename} dim=${dimensions.join(",")}, sp=${spacing.join(",")}` +
      ` orient=${orient.name} type=${imginfo.name}`
    );
  }

  override computeHash(): string {
    return util.SHA256(this.internal._rawdata ?? []);
  }

  override getMemorySize(): number {
    return this.internal.rawsize;
  }

  /** The voxels themselves, not a copy; null if the image has none. See also `voxels`. */
  getImageData(): VoxelArray | null {
    return this.internal.imgdata;
  }

  /** The voxels themselves, not a copy. Fails if the image has none. */
  get voxels(): VoxelArray {
    if (!this.internal.imgdata) throw new Error(`The image ${this.filename} has no voxels.`);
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
  getBounds(margin = 0): [number, number, number, number, number, number] {
    const [x, y, z] = this.internal.dimensions;
    const low = Math.trunc(margin);
    return [low, x - 1 - low, low, y - 1 - low, low, z - 1 - low];
  }

  /** The extent of the image in millimetres. */
  getImageSize(): Vec3 {
    const { dimensions, spacing } = this.internal;
    return [0, 1, 2].map((axis) => dimensions[axis] * spacing[axis]) as Vec3;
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

  /** @public */
  getHeaderData(keepextensions = false): { length: number; data: Uint8Array } {
    return this.internal.header.createHeaderRawData(keepextensions);
  }

  /** Call this after changing voxels, if the range was used before. */
  computeIntensityRange(): void {
    const { imgdata } = this.internal;
    this.internal.range = imgdata ? rangeOf(imgdata) : [0, 0];
  }

  getIntensityRange(): [min: number, max: number] {
    const [min, max] = this.internal.range;
    if (min === max) this.computeIntensityRange();
    return [...this.internal.range];
  }

  /**
   * The value of the voxel at i, j, k and frame. A place outside the image gives some other voxel.
   */
  getVoxel(coords: ArrayLike<number>): number {
    const { offsets, volsize } = this.internal;
    const frame = coords[3] ?? 0;
    const place = coords[0] + coords[1] * offsets[1] + coords[2] * offsets[2] + frame * offsets[3];
    return this.voxels[util.range(place, 0, volsize - 1)];
  }

  /** Replaces the header by an empty one. */
  initialize(): void {
    this.internal.header = new QivHeader();
    this.internal.header.initializenifti();
  }

  /**
   * Turns this into an image of zeros. Unless told otherwise, it has 10 × 10 × 10 signed 16-bit
   * voxels of 1 mm.
   */
  createImage(options: CreateOptions = {}): void {
    this.internal = createdState(options);
  }

  /**
   * Turns this into an image of zeros with the header and geometry of `input`, except for the given
   * options. The comments are taken from the input's header. Returns null if the input has no
   * voxels.
   */
  cloneImage(input: QivWebImage, options: CloneOptions = {}): void | null {
    if (!input.internal.imgdata) {
      console.log("bad image, can not clone");
      return null;
    }
    this.internal = clonedState(input.internal, options);
    this.commentlist = this.internal.header.parseExtensionsToArray();
  }

  /**
   * Turns this into an image of zeros with a copy of `header`.
   * @public
   */
  createFromHeader(header: QivHeader): true {
    this.internal = stateFromHeader(header);
    return true;
  }

  copyOrientationInfo(other: QivWebImage): void {
    orientation.copyOrientation(this.internal, other.internal);
    this.addComment({ Operation: `Copied orientation info from ${other.filename}` });
  }

  /**
   * Adds a quaternion if the header has only a matrix.
   * @public
   */
  addQuaternionCode(library: QuaternionSource): void {
    const { struct } = this.internal.header;
    if (struct.qform_code !== 0 || struct.sform_code === 0) return;
    const rows = [struct.srow_x, struct.srow_y, struct.srow_z, [0, 0, 0, 1]];
    const result = library.niftiMat44ToQuaternionWASM(new QivWebMatrix("matrix", rows));
    const [b, c, d, x, y, z, spacingX, spacingY, spacingZ, handedness] = result.getDataArray();
    console.log("quat=", b, c, d, x, y, z);
    struct.qform_code = 1;
    [struct.quatern_b, struct.quatern_c, struct.quatern_d] = [b, c, d];
    [struct.qoffset_x, struct.qoffset_y, struct.qoffset_z] = [x, y, z];
    struct.pixdim.splice(0, 4, handedness, spacingX, spacingY, spacingZ);
  }

  /** The scale in the header: each stored value stands for value × slope + inter. */
  getIntensityScale(): { slope: number; inter: number } {
    const { scl_slope, scl_inter } = this.internal.header.struct;
    return scl_slope ? { slope: scl_slope, inter: scl_inter } : { slope: 1, inter: 0 };
  }

  /**
   * Loads a NIfTI-1, TIFF or NRRD file, which its name tells. If that fails, the image stays as it
   * was.
   */
  override async load(file: FileHandle, wanted?: OrientationOption): Promise<void> {
    const request = userpreferences.sanitizeOrientationOnLoad(
      wanted || userpreferences.getImageOrientationOnLoad(),
    );
    const opened = await genericio.open(file);
    // A file chosen in a dialog is known only now, and only now are passwords gone from signed
    // addresses.
    const isNamedNow = typeof file === "string" || "filters" in file;
    const filename = genericio.getFixedLoadFileName(isNamedNow ? opened.filename : file);
    const source = isNamedNow ? opened.filename : filename;
    const loaded = new QivWebImage();
    loaded.debug = this.debug;
    try {
      await loaded.read(opened, source, request);
    } finally {
      await opened.close();
    }
    this.internal = loaded.internal;
    this.commentlist = loaded.commentlist;
    this.setFilename(filename);

    const { dimensions, orient, spacing, imginfo, forcedorientationchange } = this.internal;
    console.log(
      `++++\t loaded image from ${source}. Dim=${dimensions.join(",")} ${orient.name}` +
        ` spa=${spacing.join(",")} type=${imginfo.name}`,
    );
    const { slope, inter } = this.getIntensityScale();
    if (slope !== 1 || inter !== 0)
      console.log(`---- The header of ${source} scales its values: other programs show ${slope} × value + ${inter}. All numbers here are the stored values.`); // prettier-ignore
    if (forcedorientationchange) {
      console.log(`++++ \t **** forced image orientation to ${request} to match user preferences`);
      this.addComment({
        Operation: `On Load from ${source} reoriented to ${orient.name} to match user preferences.`,
      });
      this.internal.header.setExtensionsFromArray(this.commentlist);
    }
  }

  private async read(file: OpenedFile, source: string, request: string): Promise<void> {
    const name = file.filename;
    const extension = util.fileExtension(genericio.getFixedLoadFileName(name)).toLowerCase();
    if (extension === "tif" || extension === "tiff") {
      this.parseTIFF(await file.readRest(), name, request);
      this.addComment({ Import: `read from tiff ${name}` });
    } else if (extension === "nrrd") {
      this.parseNRRD(await file.readRest(), name, request);
      this.addComment({ Import: `... read from nrrd ${name}` });
    } else {
      try {
        this.takeFile(await readNIFTI(file, request));
      } catch (error) {
        const isOfPair = /\.(hdr|img)(\.gz)?$/i.test(name);
        const reason = isOfPair ? pairReason : reasonText(error);
        throw new Error(`Failed to load from ${source}(${reason})`, { cause: error });
      }
      return;
    }
    this.internal.header.setExtensionsFromArray(this.commentlist);
  }

  override async save(file?: FileHandle | null): Promise<string> {
    const target = genericio.getFixedSaveFileName(file, this.filename);
    // A copy of a long series may not fit into memory.
    const content = [this.serializeHead(), this.internal._rawdata ?? new Uint8Array(0)];
    return genericio.write(asImageFile(target), content, true);
  }

  /** Everything in a NIfTI-1 file before its voxels, including the comments. */
  serializeHead(): Bytes {
    const { header } = this.internal;
    header.setExtensionsFromArray(this.commentlist);
    return header.createHeaderRawData(true).data;
  }

  /** Turns this into the image that `serializeHead` has described. The voxels are not copied. */
  takeParts(head: Bytes, voxels: VoxelArray | null): void {
    const state = readHead(head);
    if (voxels) setVoxels(state, voxels);
    this.takeFile(state);
  }

  /** The image as a whole NIfTI-1 file, with the comments in its header. */
  serializeToNII(): Bytes {
    if (this.debug) console.log(this.printinfo("written"));
    return joinBytes([this.serializeHead(), this.internal._rawdata ?? new Uint8Array(0)]);
  }

  /** Reads the image from the bytes of a NIfTI-1 file. */
  parseNII(file: Uint8Array | ArrayBuffer, wanted?: OrientationOption): void {
    const bytes = file instanceof Uint8Array ? file : new Uint8Array(file);
    this.takeFile(parseNIFTI(bytes, userpreferences.sanitizeOrientationOnLoad(wanted)));
  }

  /** Turns this into the image that was read from a file. */
  takeFile(state: ImageState): void {
    const comments = state.header.parseExtensionsToArray();
    this.internal = state;
    this.commentlist = comments;
    if (this.debug) console.log(this.printinfo("read"));
  }

  /**
   * Reads a TIFF file. Its pages become frames; `pages` limits their number. Voxels are stored as
   * LPS, or as RAS if `request` says so.
   */
  parseTIFF(
    file: Uint8Array,
    filename: string | { name?: string },
    request: string,
    pages?: number,
  ): void {
    const stack = importTIFF(file, request === "RAS" ? "RAS" : "LPS", pages);
    this.internal = stateFromStack(stack);
    this.setFilename(filename);
    const isPage = stack.dimensions[3] === 1;
    this.commentlist = isPage ? [`loaded from ${this.filename} forceorient=${request}`] : [];
  }

  /**
   * Reads the first page only.
   * @public
   */
  parseSingleFrameTIFF(file: Uint8Array, name: string | { name?: string }, request: string): void {
    this.parseTIFF(file, name, request, 1);
  }

  parseNRRD(file: Uint8Array, filename: string, wanted?: OrientationOption): void {
    const request = userpreferences.sanitizeOrientationOnLoad(wanted);
    this.internal = stateFromStack(importNRRD(file), request);
    this.setFilename(filename);
    this.commentlist = [];
  }

  /** The part of a document that describes the image without its voxels. */
  describeRecord(): JsonRecord {
    return super.serializeToDictionary();
  }

  override serializeToDictionary(): JsonRecord {
    return {
      ...this.describeRecord(),
      data: genericio.tozbase64(this.serializeToNII()),
    };
  }

  /**
   * Reads the image from a document. The voxels keep their stored order unless `wanted` is given.
   */
  override parseFromDictionary(record: JsonRecord, wanted: OrientationOption = ""): boolean {
    if (typeof record.data !== "string") throw new Error("The record holds no image.");
    this.parseNII(genericio.fromzbase64(record.data, true, announcedSize), wanted);
    const comments = this.commentlist;
    super.parseFromDictionary(record);
    this.commentlist = comments;
    return true;
  }

  override serializeWasm(library: LibraryModule): number {
    const { dimensions, spacing } = this.internal;
    return packStructure(library, this.voxels, dimensions, spacing);
  }

  /**
   * Reads the image from library memory. With a reference image, it takes over the reference's
   * place in world space and its comments.
   */
  override deserializeWasm(
    library: LibraryModule,
    address: number,
    reference: QivWebDataObject | 0 = 0,
  ): number {
    const {
      magic_type,
      datatype: type,
      dimensions,
      spacing,
    } = unpackStructure(library, address, true);
    if (magic_type === 0 || !dimensions) {
      console.log("Bad wasmobj in deserializing Image", address);
      return 0;
    }
    if (reference instanceof QivWebImage && reference.internal.imgdata) {
      this.cloneImage(reference, { type, dimensions, spacing });
      this.setCommentList(reference.getCommentList());
    } else {
      this.createImage({ type, dimensions: [1, 1, 1], spacing });
      orientation.changeDimensions(this.internal, dimensions);
      setVoxels(this.internal);
    }
    const bytes = new Uint8Array(this.voxels.buffer);
    const start = address + blockHeadBytes + imageHeaderBytes;
    bytes.set(get_array_view(library, Uint8Array, start, bytes.length));
    return 1;
  }

  /**
   * Compares the voxels of two images. `method` is "cc" (squared correlation), "ssd" or "maxabs".
   */
  override compareWithOther(other: unknown, method = "maxabs", threshold = 0.01): ComparisonResult {
    if (!(other instanceof QivWebImage)) {
      const names = [other, this].map((object) => (object as object | null)?.constructor.name);
      console.log("COMPARE WITH OTHER RETURNING FALSE", names.join(" NOT EQUAL TO "));
      return { testresult: false, value: null, metric: "maxabs" };
    }
    if (method === "cc") {
      const value = util.computeCC(this.voxels, other.voxels);
      return { testresult: value > threshold, value, metric: "cc" };
    }
    if (method === "ssd") {
      const count = this.voxels.length;
      const comparable = count > 1 && count === other.voxels.length;
      const value = comparable ? euclideanDistance(this.voxels, other.voxels) : threshold + 1;
      return { testresult: value < threshold, value, metric: "ssd" };
    }
    const value = this.maxabsdiff(other);
    return { testresult: value < threshold, value, metric: "maxabs" };
  }

  /** The largest difference between the voxels of two images. */
  maxabsdiff(other: QivWebImage): number {
    const count = this.internal.imgdata?.length ?? 0;
    const otherCount = other.internal.imgdata?.length ?? 0;
    if (count === 0 || count !== otherCount) {
      const message =
        `Cannot run sumdiff due to mis-sized images this=l${count}, other=l2=${otherCount}` +
        ` d${other.internal.dimensions.join(",")} vs${this.internal.dimensions.join(",")}`;
      console.log(this.printinfo("this"), other.printinfo("other"), message);
      throw new Error(message);
    }
    return maximumDistance(this.voxels, other.voxels, (voxel) => this.logProgress(voxel));
  }

  /**
   * Whether two images have the same grid. `threshold` is in millimetres. `spaceonly` ignores
   * frames and components.
   */
  hasSameSizeAndOrientation(other: QivWebImage, threshold = 0.01, spaceonly = false): boolean {
    return isSameGrid(this.internal, other.internal, threshold, spaceonly);
  }

  /** Sets each voxel to that of `input` plus `offset`. The voxel at `location` may be logged. */
  addoffset(input: QivWebImage, offset: number, location?: Vec3): void {
    const { voxels } = this;
    if (voxels.length !== input.voxels.length) {
      throw new Error("Cannot add one to mis-sized image ");
    }
    forEachBlock([input.voxels], ([values], start) => {
      for (let i = 0; i < values.length; i++) values[i] += offset;
      voxels.set(values, start);
      this.logProgress(start);
    });
    if (this.debug && location) console.log("addoffset", location, this.getVoxel(location));
  }

  private logProgress(voxel: number): void {
    const step = 3_000_000;
    if (this.debug && voxel % step < blockLength) console.log(`....\t voxel ${voxel}`);
  }

  printinfo(comment = ""): string {
    return describeState(this.internal, comment);
  }

  /**
   * These functions take the `internal` record of an image.
   * @public
   */
  static readonly changeSpacing = orientation.changeSpacing;
  /** @public */
  static readonly changeDimensions = orientation.changeDimensions;
  static readonly parseHeaderAndComputeOrientation = orientation.parseHeaderAndComputeOrientation;
  /** @public */
  static readonly permuteHeaderDimensionsSpacing = orientation.permuteHeaderDimensionsSpacing;
  static readonly permuteDataToMatchDesiredOrientation =
    orientation.permuteDataToMatchDesiredOrientation;
}
