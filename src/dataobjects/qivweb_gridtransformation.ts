/*
 * Holds displacements on a regular lattice of control points and moves points by them, along a
 * cubic B-spline or linearly. The field is one flat array with the displacements of one axis after
 * those of another, so its length has to be three times the product of the dimensions. The readers
 * for records, library blocks and older text decode and check their input first, then set the
 * lattice through `initialize` without a new field, and then put the decoded field in place.
 * Mapping, fitting and gradients are left to helper functions that receive the grid itself as
 * their control points.
 */
import * as genericio from "../core/qiv_genericio.js";
import * as util from "../core/qiv_util.js";
import {
  blockHeadBytes,
  get_grid_magic_code,
  packRawStructureInPlace,
  unpackStructure,
} from "../core/qiv_wasmutils.js";
import type { ComparisonResult, JsonRecord, LibraryModule, Vec3 } from "../core/types.js";
import { compareNumbers } from "./comparenumbers.js";
import {
  checkDisplacementField,
  computeCostGradient,
  layOutLattice,
  takeNearestDisplacements,
  type VoxelBounds,
} from "./gridfitting.js";
import { mapBySpline, mapLinearly, type ControlPoints } from "./gridmapping.js";
import {
  QivWebBaseTransformation,
  readNumbers,
  type PointOutput,
} from "./qivweb_basetransformation.js";
import type { QivWebImage } from "./qivweb_image.js";

/**
 * Input that gives no number becomes NaN, so `parseFromLines` can find bad fields with one test
 * over a whole list instead of checking each field.
 */
const readNumber = (field = "") => util.numberIn(field) ?? NaN;

export const legacyGridTitle = "#tamvoBaseGridTransform2 File";
/** The number of lines before the control points in the older text form. */
const legacyHeadLines = 10;
/**
 * Four 32-bit integers (interpolation flag and dimensions) fill bytes 0 to 15, then six 32-bit
 * floats (spacing and origin) fill bytes 16 to 39.
 */
const headerBytes = 40;
/**
 * `boundDimensions` forces sizes into these limits, while `parseFromLines` refuses a text whose
 * sizes lie outside them.
 */
const fewestControlPoints = 4;
const mostControlPoints = 1000;

/**
 * Readers must size the field with these bounded dimensions and not with the raw ones, because
 * `initialize` stores the bounded ones. A count of 5.7 becomes 5.
 */
function boundDimensions(dimensions: ArrayLike<number>): Vec3 {
  const bound = (count: number) =>
    Math.floor(util.range(count, fewestControlPoints, mostControlPoints));
  return [bound(dimensions[0]), bound(dimensions[1]), bound(dimensions[2])];
}

/**
 * Builds a new array, so the grid doesn't share its spacing or origin with the caller, and typed
 * arrays are accepted too.
 */
function toVec3(values: ArrayLike<number>): Vec3 {
  return [values[0], values[1], values[2]];
}

function countOf([x, y, z]: Vec3): number {
  return x * y * z;
}

/** Unpacks `count` numbers. Stops if the packed data hold more. */
function unpackField(text: unknown, count: number): Float32Array {
  // The size follows from the dimensions and not from the packed bytes: a lattice of 4 by 4 by 4
  // has 192 numbers, which makes 768 bytes.
  const announced = { needed: 0, read: () => 4 * count };
  const bytes = genericio.fromzbase64(typeof text === "string" ? text : "", true, announced);
  if (bytes.length !== 4 * count) {
    throw new Error("The grid's displacements do not fit its dimensions.");
  }
  // Takes the whole buffer without copying, which relies on `bytes` filling its buffer from the
  // start.
  return new Float32Array(bytes.buffer);
}

/**
 * Displacements on a lattice of control points. Between these it is a cubic B-spline, or linear.
 */
export class QivWebGridTransformation extends QivWebBaseTransformation implements ControlPoints {
  override jsonformatname = "QivGridTransformation";
  override legacyextension = "grd";
  dimensions: Vec3 = [4, 4, 4];
  spacing: Vec3 = [40, 50, 40];
  origin: Vec3 = [0, 0, 0];
  /**
   * The displacement along axis `c` of control point `n` is at `n + c * count`, with `count` the
   * number of control points. While the length doesn't fit the dimensions, `transformPoint` leaves
   * points where they are.
   */
  dispfield: Float32Array = new Float32Array(0);
  linearinterpmode = false;

  /** With `nonewfield` the grid has no displacements until a file is read. */
  constructor(
    dimensions?: ArrayLike<number>,
    spacing?: ArrayLike<number>,
    origin?: ArrayLike<number>,
    nonewfield = false,
    linearinterpmode = false,
  ) {
    super();
    // The field defaults are set once `super()` returns, so an argument that is left out keeps its
    // default. Without arguments the grid gets 64 control points and 192 zeros.
    this.initialize(dimensions, spacing, origin, nonewfield, linearinterpmode);
  }

  override getDescription(): string {
    const decimals = (values: Vec3) => values.map((value) => value.toFixed(4)).join(" ");
    return (
      `Dimensions:${this.dimensions.join(" ")}, Spacing:${decimals(this.spacing)}, ` +
      `Origin:${decimals(this.origin)}`
    );
  }

  /**
   * Covers the displacements alone, so grids that differ just in spacing, origin or interpolation
   * have the same hash.
   */
  override computeHash(): string {
    return util.SHA256(this.dispfield);
  }

  override getMemorySize(): number {
    return 4 * this.getNumberOfDOF() + 128;
  }

  override serializeToDictionary(): JsonRecord {
    // The offset and length matter when the field is a view into a larger buffer: without them the
    // neighbouring bytes would be packed as well.
    const { buffer, byteOffset, byteLength } = this.dispfield;
    return {
      ...super.serializeToDictionary(),
      origin: this.origin,
      spacing: this.spacing,
      dimensions: this.dimensions,
      dispfield: genericio.tozbase64(new Uint8Array(buffer, byteOffset, byteLength)),
      linearinterpmode: this.linearinterpmode,
    };
  }

  /**
   * A lattice key that is missing from the record keeps the grid's present value.
   */
  override parseFromDictionary(record: JsonRecord): boolean {
    const [dimensions, spacing, origin] = (["dimensions", "spacing", "origin"] as const).map(
      (key) => (record[key] === undefined ? this[key] : readNumbers(record[key], 3, key)),
    );
    // Unpacking comes before `initialize`, so a field of the wrong size throws while the grid is
    // still unchanged.
    const field = unpackField(record.dispfield, 3 * countOf(boundDimensions(dimensions)));
    this.initialize(dimensions, spacing, origin, true, record.linearinterpmode === true);
    this.dispfield = field;
    return super.parseFromDictionary(record);
  }

  /**
   * Returns 1 after reading a grid, or 0 for a block of another kind or size, in which case the
   * grid stays as it was.
   */
  override deserializeWasm(library: LibraryModule, address: number): number {
    const block = unpackStructure(library, address, false, 16);
    const { header_array: header, data_array: field } = block;
    const isGrid =
      block.magic_type === get_grid_magic_code(library) &&
      field instanceof Float32Array &&
      header !== 0 &&
      header.length === headerBytes;
    // The zeros are just a filler for a block that isn't a grid; the next test returns before they
    // are used.
    const dimensions = isGrid ? new Int32Array(header.buffer, 4, 3) : [0, 0, 0];
    if (!isGrid || field.length !== 3 * countOf(boundDimensions(dimensions))) {
      console.log("Bad wasmobj, can not deserialize grid Transformation");
      return 0;
    }
    const [x, y, z, ...origin] = new Float32Array(header.buffer, 16, 6);
    // The flag is 0 for linear and 1 for a B-spline, the reverse of what the property name
    // suggests. `serializeWasmInPlace` must write it the same way.
    const linear = new Int32Array(header.buffer, 0, 1)[0] === 0;
    this.initialize(dimensions, [x, y, z], origin, true, linear);
    this.dispfield = field;
    return 1;
  }

  /** Compares only the displacements, not the positions of their control points. */
  override compareWithOther(other: unknown, method = "maxabs", threshold = 0.01): ComparisonResult {
    if (!(other instanceof QivWebGridTransformation)) {
      return { testresult: false, value: null, metric: "maxabs" };
    }
    console.log("....\t comparing grids:", this.dispfield.length, other.dispfield.length);
    return compareNumbers(this.dispfield, other.dispfield, method, threshold);
  }

  override identity(): void {
    const length = this.getNumberOfDOF();
    // An array that fits is cleared in place, so whoever holds it from `getDisplacementField` sees
    // the zeros too. After a change of dimensions a new array takes its place.
    if (this.dispfield.length === length) this.dispfield.fill(0);
    else this.dispfield = new Float32Array(length);
  }

  override transformPoint(X: ArrayLike<number>, TX: PointOutput): void {
    if (this.dispfield.length !== this.getNumberOfDOF()) {
      for (let axis = 0; axis < 3; axis++) TX[axis] = X[axis];
    } else if (this.linearinterpmode) this.linearTransformPoint(X, TX);
    else this.bsplineTransformPoint(X, TX);
  }

  bsplineTransformPoint(X: ArrayLike<number>, TX: PointOutput): void {
    mapBySpline(this, X, TX);
  }

  linearTransformPoint(X: ArrayLike<number>, TX: PointOutput): void {
    mapLinearly(this, X, TX);
  }

  /**
   * Changes the values that are given. The interpolation becomes a B-spline, or linear with
   * `linearinterpmode`. The displacements become 0, unless `nonewfield` is set.
   */
  initialize(
    dimensions?: ArrayLike<number> | null,
    spacing?: ArrayLike<number> | null,
    origin?: ArrayLike<number> | null,
    nonewfield = false,
    linearinterpmode = false,
  ): void {
    // The dimensions have to be set before `identity` runs, since it sizes the field by them. With
    // `nonewfield` the old array stays, and the caller must supply one that fits.
    this.dimensions = boundDimensions(dimensions ?? this.dimensions);
    if (spacing) this.spacing = toVec3(spacing);
    if (origin) this.origin = toVec3(origin);
    if (!nonewfield) this.identity();
    this.linearinterpmode = linearinterpmode;
  }

  getNumberOfDOF(): number {
    return 3 * this.getNumberOfControlPoints();
  }

  getNumberOfControlPoints(): number {
    return countOf(this.dimensions);
  }

  /**
   * Needs a field of full length, as each control point gets a line with its index and three
   * displacements. Values are rounded to four decimals, so reading the text back can differ
   * slightly from the grid.
   */
  override legacySerialize(): string {
    const decimals = (values: number[]) => values.map((value) => value.toFixed(4)).join(" ");
    const count = this.getNumberOfControlPoints();
    const field = this.dispfield;
    const lines = [
      legacyGridTitle,
      "#Origin",
      decimals(this.origin),
      "#Spacing",
      decimals(this.spacing),
      "#Dimensions",
      this.dimensions.join(" "),
      "#Interpolation Mode",
      this.linearinterpmode ? "1" : "4",
      "#Displacements",
    ];
    for (let n = 0; n < count; n++) {
      lines.push(`${n} ${decimals([field[n], field[n + count], field[n + 2 * count]])}`);
    }
    return lines.join("\n") + "\n";
  }

  override legacyParseFromText(text: string, filename: string, offset = 0): boolean {
    return this.parseFromLines(text.split("\n"), filename, offset);
  }

  /** Reads the older text form from lines, beginning at `offset`. */
  parseFromLines(lines: readonly string[], filename: string, offset: number): boolean {
    const line = (number: number) => (lines[offset + number] ?? "").trim();
    const numbers = (number: number) => line(number).split(" ", 3).map(readNumber);
    const [origin, spacing] = [numbers(2), numbers(4)];
    // Fractions are dropped before the limits are tested, so 4.7 counts as 4, while 3.9 becomes 3
    // and is refused.
    const dimensions = toVec3(numbers(6).map(Math.trunc));
    const count = countOf(dimensions);
    // Settled before the field is allocated, so sizes that the text can't back up cost no memory.
    // A lattice of 4 by 4 by 4 needs 10 + 64 = 74 lines from `offset` on. NaN fails the size
    // comparisons.
    const isGrid =
      line(0) === legacyGridTitle &&
      [...origin, ...spacing].filter(Number.isFinite).length === 6 &&
      dimensions.every((size) => size >= fewestControlPoints && size <= mostControlPoints) &&
      offset + legacyHeadLines + count <= lines.length;
    const field = new Float32Array(isGrid ? 3 * count : 0);
    for (let n = 0; n < field.length / 3; n++) {
      // The leading index is skipped and not checked: the position of the line decides which
      // control point it belongs to.
      const [, ...displacement] = line(legacyHeadLines + n).split(" ", 4);
      for (let c = 0; c < 3; c++) field[n + c * count] = readNumber(displacement[c]);
    }
    if (!isGrid || field.some(Number.isNaN)) {
      const found = `${line(0)},${line(8)}`;
      console.log(`${filename} is not a valid legacy tensor b-spline grid file .grd${found}`);
      return false;
    }
    // Mode 4 means a B-spline; any other value, even one that can't be read, means linear.
    this.initialize(dimensions, spacing, origin, true, parseInt(line(8), 10) !== 4);
    this.dispfield = field;
    return true;
  }

  /** The number of lines that `legacySerialize` writes. */
  getNumberOfLegacyLines(): number {
    return legacyHeadLines + this.getNumberOfControlPoints();
  }

  /**
   * The displacements themselves, not a copy.
   * @public
   */
  getDisplacementField(): Float32Array {
    return this.dispfield;
  }

  /**
   * Returns copies, so changing the result doesn't move the grid, unlike `getDisplacementField`.
   */
  getGridInfo(): { origin: Vec3; spacing: Vec3; dimensions: Vec3 } {
    return {
      origin: [...this.origin],
      spacing: [...this.spacing],
      dimensions: [...this.dimensions],
    };
  }

  /**
   * Gives every control point the displacement of the nearest voxel, or with `inverse` its
   * opposite.
   */
  initializeFromDisplacementField(image: QivWebImage, inverse = false): void {
    takeNearestDisplacements(this, image, inverse);
  }

  /**
   * Lays out control points about `cps` millimetres apart over the extent of another grid.
   * @public
   */
  initializeFromOtherGrid(other: QivWebGridTransformation, image: QivWebImage, cps: number): void {
    checkDisplacementField(image);
    const { dimensions, spacing, origin } = layOutLattice(other.getGridInfo(), cps);
    // Leaving out the last arguments clears the field and sets the interpolation back to a
    // B-spline, whatever mode either grid had.
    this.initialize(dimensions, spacing, origin);
    this.initializeFromDisplacementField(image);
  }

  /**
   * Finds the direction in which a cost grows fastest. It is only evaluated for the voxels near
   * each control point; see `computeCostGradient`.
   * @public
   */
  computeGradientForOptimization(
    params: ArrayLike<number>,
    grad: number[] | Float32Array | Float64Array,
    stepsize: number,
    imgbounds: Readonly<VoxelBounds>,
    imgspa: ArrayLike<number>,
    windowsize: number,
    computeValueFunctionPiece: (grid: this, bounds: VoxelBounds) => number,
  ): number {
    const options = { stepsize, imgbounds, imgspa, windowsize };
    // Binds this grid to the caller's function, so `computeCostGradient` has to pass nothing but
    // the bounds of the voxels to evaluate.
    const cost = (bounds: VoxelBounds) => computeValueFunctionPiece(this, bounds);
    return computeCostGradient(this, params, grad, options, cost);
  }

  /**
   * Must agree with what `serializeWasmInPlace` packs. For 64 control points that is 40 + 768
   * bytes after the head of the block.
   */
  override getWASMNumberOfBytes(): number {
    return blockHeadBytes + headerBytes + 4 * this.getNumberOfDOF();
  }

  override serializeWasmInPlace(library: LibraryModule, address: number): number {
    const header = new ArrayBuffer(headerBytes);
    new Int32Array(header, 0, 4).set([this.linearinterpmode ? 0 : 1, ...this.dimensions]);
    new Float32Array(header, 16, 6).set([...this.spacing, ...this.origin]);
    const kind = get_grid_magic_code(library);
    return packRawStructureInPlace(library, address, new Uint8Array(header), this.dispfield, kind);
  }
}
