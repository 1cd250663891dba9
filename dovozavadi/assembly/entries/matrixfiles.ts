/** Reads and writes matrix files. */
import { VECTOR } from "../base/block";
import { FLOAT32, UINT8 } from "../base/elements";
import { readMatFile } from "../base/matfile";
import { MatrixBlock, createMatrix } from "../base/matrix";
import { Parameters } from "../base/parameters";
import { readText } from "../base/text";
import { TextReader } from "../base/textreader";
import { TextWriter } from "../base/textwriter";

const TITLE = "#tamvoMatrix File";

export function parseMatlabV6WASM(file: usize, parameters: usize, _debug: i32): usize {
  const bytes = new MatrixBlock(file);
  if (bytes.type !== UINT8) throw new Error("The file must be passed as a list of bytes.");
  return readMatFile(bytes.data, bytes.length, new Parameters(parameters).string("name", ""))
    .address;
}

function readRows(text: TextReader, rows: i32, columns: i32, isTransformation: bool): usize {
  if (rows < 0 || columns < 0) throw new Error("A matrix has a negative size.");
  text.expectNumbers(<f64>rows * columns);
  const matrix = createMatrix(rows, columns);
  for (let row = 0; row < rows; row++) {
    text.nextLine();
    for (let column = 0; column < columns; column++) {
      const value = isTransformation ? text.number() : text.element();
      store<f32>(matrix.data + 4 * (row * columns + column), <f32>value);
    }
    text.expectLineEnd();
  }
  return matrix.address;
}

/** Reads a matrix that has a title, or a linear transformation: four rows without a title. */
export function parseMatrixTextFileWASM(address: usize, _debug: i32): usize {
  const text = new TextReader(address);
  text.nextLine();
  if (!text.lineIs(TITLE)) return readRows(new TextReader(address), 4, 4, true);
  text.skipLines(3);
  text.skipTo(":");
  const rows = text.whole();
  text.nextLine();
  text.skipTo(":");
  return readRows(text, rows, text.whole(), false);
}

/** Writes an element with the fewest digits from which it can be read back exactly. */
function digitsOf(matrix: MatrixBlock, row: i32, column: i32): string {
  const value = matrix.get(row, column);
  const digits = matrix.type === FLOAT32 ? (<f32>value).toString() : value.toString();
  return digits.endsWith(".0") ? digits.substring(0, digits.length - 2) : digits;
}

export function createMatrixTextFileWASM(
  address: usize,
  name: usize,
  asTransformation: i32,
  _debug: i32,
): usize {
  const matrix = new MatrixBlock(address);
  const text = new TextWriter();
  if (asTransformation !== 0) {
    if (matrix.rows !== 4 || matrix.columns !== 4) {
      throw new Error("Only a 4 × 4 matrix can be written as a transformation.");
    }
  } else {
    const kind = matrix.kind === VECTOR ? "vector" : "matrix";
    text.text(`${TITLE}\n# name: ${readText(name)}\n# type: ${kind}\n`);
    text.text(`# rows: ${matrix.rows}\n# columns: ${matrix.columns}\n`);
  }
  for (let row = 0; row < matrix.rows; row++) {
    for (let column = 0; column < matrix.columns; column++) {
      if (column > 0) text.text(" ");
      if (asTransformation !== 0) text.fixed(matrix.get(row, column), 3);
      else text.text(digitsOf(matrix, row, column));
    }
    text.text("\n");
  }
  return text.result();
}
