/**
 * Reads matrices from uncompressed MAT-files of level 5, as MATLAB 6 writes them. After 128 bytes
 * of head, elements follow one after the other. Each has a tag with its type and size.
 */
import {
  FLOAT32,
  FLOAT64,
  INT16,
  INT32,
  INT8,
  UINT16,
  UINT32,
  UINT8,
  elementBytes,
  readElement,
} from "./elements";
import { MatrixBlock, createMatrix } from "./matrix";

const FILE_HEAD: usize = 128;
const MATRIX_ELEMENT: u32 = 14;
const COMPRESSED_ELEMENT: u32 = 15;
/** The array classes with numbers: from doubles to 32-bit integers. */
const FIRST_NUMERIC: u32 = 6;
const LAST_NUMERIC: u32 = 13;
/** Flag of matrices with an imaginary part. These can't be read. */
const COMPLEX: u8 = 8;

function typeOf(code: u32): u32 {
  switch (code) {
    case 1:
      return INT8;
    case 2:
      return UINT8;
    case 3:
      return INT16;
    case 4:
      return UINT16;
    case 5:
      return INT32;
    case 6:
      return UINT32;
    case 7:
      return FLOAT32;
    case 9:
      return FLOAT64;
    default:
      throw new Error("The MAT-file holds numbers of an unknown kind.");
  }
}

/** One element of the file, or of an array in the file. */
class Element {
  readonly code: u32;
  readonly bytes: u32;
  readonly data: usize;
  /** Where the next element begins. */
  readonly next: usize;

  constructor(at: usize, end: usize) {
    if (at > end || end - at < 8) throw new Error("The MAT-file ends too early.");
    const tag = load<u32>(at);
    // Data of up to four bytes lie in the tag itself.
    const isSmall = tag >> 16 !== 0;
    this.code = isSmall ? tag & 0xffff : tag;
    this.bytes = isSmall ? tag >> 16 : load<u32>(at, 4);
    this.data = at + (isSmall ? 4 : 8);
    if (this.bytes > <u32>(end - this.data)) throw new Error("The MAT-file ends too early.");
    const padded = this.code === COMPRESSED_ELEMENT ? this.bytes : (this.bytes + 7) & ~7;
    this.next = isSmall ? at + 8 : this.data + padded;
  }
}

/** The matrix in an array element; null if it has another name or holds no real numbers. */
function readArray(array: Element, name: string): MatrixBlock | null {
  const end = array.data + array.bytes;
  const flags = new Element(array.data, end);
  const dimensions = new Element(flags.next, end);
  const title = new Element(dimensions.next, end);
  const kind = load<u8>(flags.data);
  if (name.length > 0 && String.UTF8.decodeUnsafe(title.data, title.bytes) !== name) return null;
  if (kind < FIRST_NUMERIC || kind > LAST_NUMERIC || dimensions.bytes < 8) return null;
  if (load<u8>(flags.data, 1) & COMPLEX) return null;

  const values = new Element(title.next, end);
  const type = typeOf(values.code);
  const rows = load<i32>(dimensions.data);
  let columns: f64 = 1;
  for (let n: u32 = 4; n < dimensions.bytes; n += 4) columns *= load<i32>(dimensions.data + n);
  const count = <f64>rows * columns;
  if (rows < 0 || columns < 0 || count * elementBytes(type) !== <f64>values.bytes) {
    throw new Error("A matrix of the MAT-file has more or fewer numbers than its size says.");
  }
  const matrix = createMatrix(rows, <i32>columns);
  // Columns stand one after the other in the file.
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < matrix.columns; column++) {
      const value = readElement(type, values.data, column * rows + row);
      store<f32>(matrix.data + 4 * (row * matrix.columns + column), <f32>value);
    }
  }
  return matrix;
}

/** Finds a matrix by its name; without a name, the first one that holds real numbers. */
export function readMatFile(bytes: usize, length: usize, name: string): MatrixBlock {
  if (length < FILE_HEAD || load<u16>(bytes, 126) !== 0x4d49) {
    throw new Error("This is not a MAT-file of a known kind.");
  }
  const end = bytes + length;
  let at = bytes + FILE_HEAD;
  while (at < end) {
    const element = new Element(at, end);
    if (element.code === COMPRESSED_ELEMENT) throw new Error("The MAT-file is compressed.");
    const matrix = element.code === MATRIX_ELEMENT ? readArray(element, name) : null;
    if (matrix) return matrix;
    at = element.next;
  }
  throw new Error(`The MAT-file holds no matrix "${name}".`);
}
