import * as util from "../core/qiv_util.js";
import {
  get_matrix_magic_code,
  packRawStructureInPlace,
  unpackStructure,
} from "../core/qiv_wasmutils.js";
import type { ComparisonResult, JsonRecord, LibraryModule, Matrix4 } from "../core/types.js";
import { compareNumbers } from "./comparenumbers.js";
import {
  QivWebBaseTransformation,
  readNumbers,
  type PointOutput,
} from "./qivweb_basetransformation.js";

export interface ParameterOptions {
  /** Whether to use only the three translations and the three rotations. */
  rigidOnly?: boolean;
  /** Whether scales are given in percent instead of as factors. */
  scale?: boolean;
}

/**
 * The parameters of the identity: translations in millimetres, rotations in degrees, scale factors,
 * and the rotations before the scaling.
 */
const identityParameters: readonly number[] = [0, 0, 0, 0, 0, 0, 1, 1, 1, 0, 0, 0];

/** The parameters of each mode: first four modes in space, then three in the plane. */
const slotsOfMode: readonly (readonly number[])[] = [
  [0, 1, 2, 3, 4, 5],
  [0, 1, 2, 3, 4, 5, 6],
  [0, 1, 2, 3, 4, 5, 6, 7, 8],
  [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11],
  [0, 1, 5],
  [0, 1, 5, 6],
  [0, 1, 5, 6, 7, 11],
];
const rigidSlots = slotsOfMode[0];

/** How many values a registration returns: the matrix, the parameters and the mode. */
const registrationValues = 29;
const blockBytes = 88;

function inPlaceIdentity(matrix: Matrix4): void {
  matrix.forEach((row, i) => row.forEach((_, j) => (row[j] = i === j ? 1 : 0)));
}

function newIdentity(): Matrix4 {
  const matrix = util.zero(4, 4);
  inPlaceIdentity(matrix);
  return matrix;
}

/** Writes the rotation matrix for three angles in degrees, which begin at `offset` in the list. */
function eulerXYZRotationMatrix(angles: readonly number[], offset: number, out: Matrix4): void {
  const radians = (axis: number) => (angles[offset + axis] * Math.PI) / 180;
  const [cx, cy, cz] = [0, 1, 2].map((axis) => Math.cos(radians(axis)));
  const [sx, sy, sz] = [0, 1, 2].map((axis) => Math.sin(radians(axis)));
  const rows = [
    [cy * cz, cy * sz, sy],
    [-cx * sz - sx * sy * cz, cx * cz - sx * sy * sz, sx * cy],
    [sx * sz - cx * sy * cz, -sx * cz - cx * sy * sz, cx * cy],
  ];
  rows.forEach((row, i) => row.forEach((value, j) => (out[i][j] = value)));
}

function rotation(angles: readonly number[], offset = 0): Matrix4 {
  const matrix = newIdentity();
  eulerXYZRotationMatrix(angles, offset, matrix);
  return matrix;
}

function scaling(...factors: number[]): Matrix4 {
  const matrix = newIdentity();
  factors.forEach((factor, axis) => (matrix[axis][axis] = factor));
  return matrix;
}

function translation(...offsets: number[]): Matrix4 {
  const matrix = newIdentity();
  offsets.forEach((offset, axis) => (matrix[axis][3] = offset));
  return matrix;
}

function inPlaceMatrixMultiply(a: Matrix4, b: Matrix4, result: Matrix4): void {
  const size = result.length;
  for (let i = 0; i < size; i++) {
    for (let j = 0; j < size; j++) {
      let sum = 0;
      for (let k = 0; k < size; k++) sum += a[i][k] * b[k][j];
      result[i][j] = sum;
    }
  }
}

/** The factor between a parameter as callers see it and as it is stored. */
function unit(slot: number, { scale = false }: ParameterOptions): number {
  return scale && slot >= 6 && slot <= 8 ? 100 : 1;
}

/** The centre of an image in millimetres. */
export function centreOf(dimensions: ArrayLike<number>, spacing: ArrayLike<number>): number[] {
  return [0, 1, 2].map((axis) => 0.5 * (dimensions[axis] - 1) * spacing[axis]);
}

/**
 * A linear transformation: a 4 × 4 matrix from millimetres to millimetres. It is set directly or
 * built from parameters.
 */
export class QivWebLinearTransformation extends QivWebBaseTransformation {
  override jsonformatname = "QivLinearTransformation";
  override legacyextension = "matr";
  mode = 0;
  parameters: number[] = [...identityParameters];
  matrix: Matrix4 = newIdentity();
  /** Moves the reference's centre to the origin. */
  mshift1: Matrix4 = newIdentity();
  /** Moves the origin to the target's centre. */
  mshift2: Matrix4 = newIdentity();
  private readonly temp: readonly [Matrix4, Matrix4] = [newIdentity(), newIdentity()];
  /**
   * The first three rows of the matrix, and the target's spacing, for fast mapping of many points.
   */
  private internal_cache = {
    ...{ A00: 0, A01: 0, A02: 0, A03: 0, A10: 0, A11: 0, A12: 0, A13: 0 },
    ...{ A20: 0, A21: 0, A22: 0, A23: 0, spa0: 0, spa1: 0, spa2: 0 },
  };
  private optimized = false;

  constructor(mode = 0) {
    super();
    this.initialize(mode);
  }

  override getDescription(pretty = false): string {
    return pretty ? `${this.filename}\n${this.legacySerialize()}` : this.legacySerialize("; ");
  }

  override computeHash(): string {
    return util.SHA256(Float64Array.from(this.matrix.flat()));
  }

  /** The matrix as a text, without the rounding errors of inverting it twice. */
  getContent(): string {
    return this.matrix.flat().map((value) => util.scaledround(value, 1e9)).join(); // prettier-ignore
  }

  override getMemorySize(): number {
    return 256;
  }

  override serializeToDictionary(): JsonRecord {
    return {
      ...super.serializeToDictionary(),
      matrix: this.matrix,
      parameters: this.parameters
        .slice(0, this.getNumberOfDOF())
        .map((value, slot) => value * unit(slot, { scale: true })),
    };
  }

  /**
   * Reads a document. Its matrix counts, even if the parameters don't match it. Parameters that
   * this mode doesn't use are dropped. Files hold the first parameters up to the number that their
   * mode uses, so they have the same places in every mode.
   */
  override parseFromDictionary(record: JsonRecord): boolean {
    const parameters = readNumbers(record.parameters, 0, "parameter list");
    const rows = Array.isArray(record.matrix) ? record.matrix.slice(0, 4) : [];
    if (rows.length < 4) throw new Error("The transformation's matrix has fewer than four rows.");
    const matrix = rows.map((row) => readNumbers(row, 4, "matrix row"));
    this.initialize(this.mode);
    parameters.slice(0, this.getNumberOfDOF()).forEach((value, slot) => {
      this.parameters[slot] = value / unit(slot, { scale: true });
    });
    this.setMatrix(matrix);
    return super.parseFromDictionary(record);
  }

  override deserializeWasm(library: LibraryModule, address: number): number {
    const { magic_type, data_array: data, dimensions } = unpackStructure(library, address);
    const [rows, columns] = dimensions ?? [];
    const isMatrix = magic_type === get_matrix_magic_code(library) && data !== 0;
    const hasParameters = isMatrix && data.length === registrationValues;
    if (!hasParameters && !(isMatrix && rows === 4 && columns === 4 && data.length === 16)) {
      console.log("Bad wasmobj", magic_type, dimensions, data === 0 ? 0 : data.length);
      return 0;
    }
    this.initialize(hasParameters ? Math.floor(data[28]) : this.mode);
    this.setMatrix([0, 4, 8, 12].map((start) => [...data.slice(start, start + 4)]));
    if (hasParameters) this.parameters = [...data.slice(16, 28)];
    return 1;
  }

  override compareWithOther(other: unknown, method = "maxabs", threshold = 0.01): ComparisonResult {
    if (!(other instanceof QivWebLinearTransformation)) {
      return { testresult: false, value: null, metric: "maxabs" };
    }
    console.log("....\t comparing transformation matrices: 4,4 4,4");
    return compareNumbers(this.matrix.flat(), other.matrix.flat(), method, threshold);
  }

  /** Resets the matrix and the parameters, but not the mode and the centres. */
  override identity(): void {
    inPlaceIdentity(this.matrix);
    this.parameters = [...identityParameters];
    this.optimized = false;
    this.setFilename("identity.matr");
  }

  override transformPoint(X: ArrayLike<number>, TX: PointOutput): void {
    const [x, y, z] = [X[0], X[1], X[2]];
    for (let i = 0; i < 3; i++) {
      const row = this.matrix[i];
      TX[i] = row[0] * x + row[1] * y + row[2] * z + row[3];
    }
  }

  /** Sets the matrix to the product of three to five matrices. Tiny elements become 0. */
  seriesMultiply(factors: readonly Matrix4[]): void {
    let product = factors[factors.length - 1];
    for (let i = factors.length - 2; i >= 0; i--) {
      const result = i === 0 ? this.matrix : this.temp[i % 2];
      inPlaceMatrixMultiply(factors[i], product, result);
      product = result;
    }
    for (const row of this.matrix) {
      row.forEach((value, column) => {
        if (Math.abs(value) < 0.00001) row[column] = 0;
      });
    }
  }

  updateInternalMatrix2d(): void {
    const p = this.parameters;
    const moved = rotation([0, 0, p[5]]);
    moved[0][3] = p[0];
    moved[1][3] = p[1];
    const factors = [this.mshift2, moved];
    if (this.mode === 5) factors.push(scaling(p[6], p[6]));
    if (this.mode === 6) factors.push(scaling(p[6], p[7]), rotation([0, 0, p[11]]));
    this.seriesMultiply([...factors, this.mshift1]);
  }

  updateInternalMatrix(): void {
    if (this.mode > 3) return this.updateInternalMatrix2d();
    const p = this.parameters;
    const moved = rotation(p, 3);
    for (let axis = 0; axis < 3; axis++) moved[axis][3] = p[axis];
    const factors = [this.mshift2, moved];
    if (this.mode === 1) factors.push(scaling(p[6], p[6], p[6]));
    if (this.mode >= 2) factors.push(scaling(p[6], p[7], p[8]));
    if (this.mode === 3) factors.push(rotation(p, 9));
    this.seriesMultiply([...factors, this.mshift1]);
  }

  initialize(mode = 0): void {
    this.mode = util.range(Math.trunc(mode) || 0, 0, slotsOfMode.length - 1);
    this.matrix = newIdentity();
    this.mshift1 = newIdentity();
    this.mshift2 = newIdentity();
    this.identity();
  }

  getNumberOfDOF(): number {
    return slotsOfMode[this.mode].length;
  }

  override transformPointToVoxel(
    X: ArrayLike<number>,
    TX: PointOutput,
    spacing: ArrayLike<number>,
  ): void {
    if (this.optimized) this.transformPointToVoxelFast(X, TX);
    else this.transformPointToVoxelSlow(X, TX, spacing);
  }

  transformPointToVoxelSlow(
    X: ArrayLike<number>,
    TX: PointOutput,
    spacing: ArrayLike<number>,
  ): void {
    super.transformPointToVoxel(X, TX, spacing);
  }

  /** Like `transformPointToVoxel`, but with the matrix and the spacing of the last `optimize`. */
  transformPointToVoxelFast(X: ArrayLike<number>, TX: PointOutput): void {
    const cache = this.internal_cache;
    const x = X[0];
    const y = X[1];
    const z = X[2];
    TX[0] = (cache.A00 * x + cache.A01 * y + cache.A02 * z + cache.A03) / cache.spa0;
    TX[1] = (cache.A10 * x + cache.A11 * y + cache.A12 * z + cache.A13) / cache.spa1;
    TX[2] = (cache.A20 * x + cache.A21 * y + cache.A22 * z + cache.A23) / cache.spa2;
  }

  /** The matrix itself, not a copy. */
  getMatrix(): Matrix4 {
    return this.matrix;
  }

  /** Sets the matrix. The parameters are not changed, and no longer match it. */
  setMatrix(matrix: readonly ArrayLike<number>[]): void {
    for (let i = 0; i < 4; i++) for (let j = 0; j < 4; j++) this.matrix[i][j] = matrix[i][j];
    this.optimized = false;
  }

  override optimize(spacing: ArrayLike<number>): void {
    const [[A00, A01, A02, A03], [A10, A11, A12, A13], [A20, A21, A22, A23]] = this.matrix;
    this.internal_cache = {
      ...{ A00, A01, A02, A03, A10, A11, A12, A13, A20, A21, A22, A23 },
      ...{ spa0: spacing[0], spa1: spacing[1], spa2: spacing[2] },
    };
    this.optimized = true;
  }

  /** Writes the older text form: the matrix with three decimals, without parameters and mode. */
  override legacySerialize(delimiter = "\n"): string {
    const line = (row: number[]) => row.map((value) => value.toFixed(3)).join(" ") + delimiter;
    return this.matrix.map(line).join("");
  }

  override legacyParseFromText(text: string, filename: string): boolean {
    this.identity();
    const lines = text.split("\n");
    if (lines.length < 4) {
      console.log(`Failed to deserialize ${filename} bad file`);
      return false;
    }
    for (let i = 0; i < 4; i++) {
      const line = lines[i].replace(/ +/g, " ").trim();
      const fields = line.split(" ");
      const row = fields.map((field) => util.numberIn(field) ?? NaN);
      if (row.length !== 4 || !row.every(Number.isFinite)) {
        const found = `split=${fields.join(":")}, line=${line}`;
        console.log(`Failed to deseriaalize ${filename} bad file. ${found}`);
        return false;
      }
      this.matrix[i] = row;
    }
    return true;
  }

  copy(other: QivWebLinearTransformation): void {
    this.parseFromDictionary(other.serializeToDictionary());
    this.commentlist = other.getCommentList();
  }

  /** Lets the parameters act about the centres of the two images from now on. */
  setShifts(
    dim_ref: ArrayLike<number>,
    spa_ref: ArrayLike<number>,
    dim_trg: ArrayLike<number>,
    spa_trg: ArrayLike<number>,
  ): void {
    this.mshift1 = translation(...centreOf(dim_ref, spa_ref).map((offset) => -offset));
    this.mshift2 = translation(...centreOf(dim_trg, spa_trg));
    this.updateInternalMatrix();
    this.optimized = false;
  }

  setParameterVector(values: ArrayLike<number>, options: ParameterOptions = {}): void {
    this.identity();
    const slots = options.rigidOnly ? rigidSlots : slotsOfMode[this.mode];
    slots.slice(0, values.length).forEach((slot, i) => {
      this.parameters[slot] = values[i] / unit(slot, options);
    });
    this.updateInternalMatrix();
  }

  getParameterVector(options: ParameterOptions = {}): number[] {
    const slots = options.rigidOnly ? rigidSlots : slotsOfMode[this.mode];
    return slots.map((slot) => this.parameters[slot] * unit(slot, options));
  }

  /**
   * Writes as many parameters into `out` as it has room for.
   * @public
   */
  storeParameterVector(
    out: number[] | Float32Array | Float64Array,
    options: ParameterOptions = {},
  ): void {
    const values = this.getParameterVector(options);
    const room = options.rigidOnly ? values.length : out.length;
    values.slice(0, room).forEach((value, i) => (out[i] = value));
  }

  override getWASMNumberOfBytes(): number {
    return blockBytes;
  }

  override serializeWasmInPlace(library: LibraryModule, address: number): number {
    const header = new Uint8Array(Int32Array.of(4, 4).buffer);
    const data = Float32Array.from(this.matrix.flat());
    return packRawStructureInPlace(library, address, header, data, get_matrix_magic_code(library));
  }

  protected override emptyLikeThis(): this {
    const empty = new QivWebLinearTransformation(this.mode);
    empty.mshift1 = this.mshift1;
    empty.mshift2 = this.mshift2;
    return empty as this;
  }
}
