import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import * as util from "../core/qiv_util.js";
import {
  get_matrix_magic_code,
  get_vector_magic_code,
  packStructure,
  unpackStructure,
} from "../core/qiv_wasmutils.js";
import type { ComparisonResult, JsonRecord, LibraryModule, VoxelArray } from "../core/types.js";
import { compareNumbers } from "./comparenumbers.js";
import { expectContent } from "./filecontent.js";
import { parseMatrFile, parseRows, serializeMatrFile } from "./matrixtext.js";
import { QivWebDataObject, type DataObjectType } from "./qivweb_dataobject.js";

export type MatrixElementType = "float" | "int" | "uint";

const elementArrays = { float: Float32Array, int: Int32Array, uint: Uint32Array };

function isElementType(name: unknown): name is MatrixElementType {
  return typeof name === "string" && Object.hasOwn(elementArrays, name);
}

function isCount(count: unknown): count is number {
  return Number.isInteger(count) && (count as number) >= 0;
}

function elementTypeOf(data: VoxelArray): MatrixElementType {
  if (data instanceof Int32Array) return "int";
  return data instanceof Uint32Array ? "uint" : "float";
}

/**
 * A table of numbers, such as time series (rows are frames, columns are regions) or points. A
 * vector is a matrix of one column.
 */
export class QivWebMatrix extends QivWebDataObject {
  override jsonformatname = "QivMatrix";
  override extension = ".qivmatr";
  /** The numbers of rows and columns. */
  dimensions: [number, number] = [0, 0];
  /**
   * The elements, row by row. The processing library may return other types than the three that
   * files can hold.
   */
  data: VoxelArray = new Float32Array(0);
  /** Whether a matrix of one column is passed to the processing library as a vector. */
  wasmtype: "matrix" | "vector";
  /** The type of the numbers in files. */
  datatype: MatrixElementType = "float";

  /** A Float32Array becomes a vector and is not copied. */
  constructor(dtype = "matrix", inputmat?: Float32Array | number[][] | number[] | null) {
    super();
    this.wasmtype = dtype === "vector" ? "vector" : "matrix";
    if (inputmat instanceof Float32Array) this.linkToTypedArray(inputmat);
    else if (inputmat) this.setFromNumericMatrix(inputmat);
  }

  override getObjectType(): DataObjectType {
    return "matrix";
  }

  override getDescription(): string {
    return `Matrix: [${this.dimensions.join("*")}], tp=${this.datatype}`;
  }

  override computeHash(): string {
    return util.SHA256(this.data);
  }

  override getMemorySize(): number {
    return this.data.byteLength;
  }

  override async load(file: FileHandle): Promise<string> {
    const { data, filename } = await genericio.read(file);
    this.parseFromText(data, filename);
    this.setFilename(filename);
    console.log("++++\t loaded matrix ", this.getDescription());
    return `loaded matrix transformation from ${filename}`;
  }

  override async save(file: FileHandle): Promise<string> {
    const status = await genericio.write(file, this.serializeToText(file));
    console.log("++++\t saved matrix in", file);
    return status;
  }

  override serializeToDictionary(): JsonRecord {
    const { data, datatype } = this;
    const elements = data instanceof elementArrays[datatype] ? data : Float32Array.from(data);
    const bytes = new Uint8Array(elements.buffer, elements.byteOffset, elements.byteLength);
    return {
      ...super.serializeToDictionary(),
      dimensions: this.getDimensions(),
      datatype,
      matrix: genericio.tozbase64(bytes),
    };
  }

  override parseFromDictionary(record: JsonRecord): boolean {
    const datatype = isElementType(record.datatype) ? record.datatype : "float";
    const [rows, columns] = Array.isArray(record.dimensions) ? record.dimensions : [];
    if (!isCount(rows) || !isCount(columns) || typeof record.matrix !== "string")
      throw new Error("The matrix has no size or no numbers.");
    const size = 4 * rows * columns;
    const announced = { needed: 0, read: () => size };
    const bytes = genericio.fromzbase64(record.matrix, true, announced);
    if (bytes.length !== size)
      throw new Error(`The matrix holds ${bytes.length / 4} numbers, not ${rows}*${columns}.`);
    this.fill(new elementArrays[datatype](bytes.buffer), rows, columns);
    return super.parseFromDictionary(record);
  }

  override serializeWasm(library: LibraryModule): number {
    const isVector = this.wasmtype === "vector" && this.dimensions[1] === 1;
    return packStructure(library, this.data, isVector ? [] : this.dimensions);
  }

  override deserializeWasm(library: LibraryModule, address: number): number {
    const { magic_type: kind, data_array: data, dimensions } = unpackStructure(library, address);
    const isVector = kind === get_vector_magic_code(library);
    if (data === 0 || !(isVector || kind === get_matrix_magic_code(library))) {
      console.log("failed to unpack Matrix");
      return 0;
    }
    const [rows, columns] = dimensions ?? [data.length, 1];
    this.fill(data, rows, columns);
    this.wasmtype = isVector ? "vector" : "matrix";
    return 1;
  }

  /**
   * Compares the elements in their order, even if the shapes differ. `method` is "ssd"; all others
   * mean "maxabs".
   */
  override compareWithOther(other: unknown, method = "maxabs", threshold = 0.01): ComparisonResult {
    const notCompared = { testresult: false, value: null, metric: "maxabs" };
    if (!(other instanceof QivWebMatrix)) {
      console.log("different constructors");
      return notCompared;
    }
    if (other.data.length !== this.data.length) {
      console.log("different lengths");
      return notCompared;
    }
    console.log("....\t comparing matrices:", this.dimensions, other.dimensions, method);
    const metric = method === "ssd" ? "ssd" : "maxabs";
    return compareNumbers(this.data, other.data, metric, threshold);
  }

  allocate(rows: number, columns: number, value = 0, type: string = "float"): void {
    const elements = elementArrays[isElementType(type) ? type : "float"];
    this.fill(new elements(rows * columns).fill(value), rows, columns);
  }

  /** @public */
  zero(rows: number, columns: number): void {
    this.allocate(rows, columns);
  }

  /** @public */
  getElement(row: number, column: number): number {
    return this.data[row * this.dimensions[1] + column];
  }

  setElement(row: number, column: number, value: number): void {
    this.data[row * this.dimensions[1] + column] = value;
  }

  /** The elements themselves, not a copy. */
  getDataArray(): VoxelArray {
    return this.data;
  }

  getDimensions(): [number, number] {
    return [...this.dimensions];
  }

  getNumericMatrix(): number[][] {
    const [rows, columns] = this.dimensions;
    return Array.from({ length: rows }, (_, row) =>
      Array.from(this.data.subarray(row * columns, (row + 1) * columns)),
    );
  }

  /**
   * Sets the matrix from a list of rows. A flat list becomes a column. Missing values become NaN.
   */
  setFromNumericMatrix(input: number[][] | number[]): void {
    const rows = input.filter((row) => Array.isArray(row));
    if (rows.length === 0) {
      this.fill(Float32Array.from(input as number[]), input.length, 1);
      return;
    }
    const columns = rows[0].length;
    const values = rows.flatMap((row) => Array.from({ length: columns }, (_, c) => row[c] ?? NaN));
    this.fill(Float32Array.from(values), rows.length, columns);
  }

  /** Turns this into a vector that uses the caller's array without copying it. */
  linkToTypedArray(data: VoxelArray): void {
    this.fill(data, data.length, 1);
    this.wasmtype = "vector";
  }

  private fill(data: VoxelArray, rows: number, columns: number): void {
    this.data = data;
    this.dimensions = [rows, columns];
    this.datatype = elementTypeOf(data);
  }

  /**
   * Reads a matrix from a text. The file's extension tells its form. Fails if the text holds
   * something else.
   */
  parseFromText(text: string, file: FileHandle): void {
    const name = genericio.getFixedLoadFileName(file);
    expectContent(name, "matrix", () => {
      const rows = parseRows(text, util.fileExtension(name));
      if (!rows) return this.parseFromJSON(text);
      this.setFromNumericMatrix(rows);
      return true;
    });
  }

  /** Writes the matrix as a text. The file's extension decides its form. */
  serializeToText(file: FileHandle): string {
    switch (util.fileExtension(genericio.getFixedLoadFileName(file))) {
      case "csv":
        return this.getNumericMatrix()
          .map((row) => row.join(", "))
          .join("\n");
      case "matr":
        return serializeMatrFile(
          this.getNumericMatrix(),
          this.dimensions[1] === 1 ? "vector" : "matrix",
        );
      default:
        return this.serializeToJSON();
    }
  }

  /** @public */
  static parseMatrFile = parseMatrFile;
  static serializeMatrFile = serializeMatrFile;

  /** @public */
  static async loadNumericMatrix(
    file: FileHandle,
  ): Promise<{ data: number[][]; filename: FileHandle }> {
    const matrix = new QivWebMatrix();
    await matrix.load(file);
    return { data: matrix.getNumericMatrix(), filename: file };
  }
}
