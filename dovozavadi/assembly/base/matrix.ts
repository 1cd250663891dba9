import { allocateMatrix } from "./algebra";
import { MATRIX, VECTOR, Block, createBlock } from "./block";
import { FLOAT32, elementBytes, readDoubles, readElement, writeDoubles } from "./elements";

/**
 * A matrix of numbers, stored row by row. A vector counts as one column, since callers may pass
 * either.
 */
export class MatrixBlock extends Block {
  readonly rows: i32;
  readonly columns: i32;

  constructor(address: usize) {
    super(address);
    if (this.kind === VECTOR) {
      this.rows = this.length;
      this.columns = 1;
    } else if (this.kind === MATRIX && this.headerBytes === 8) {
      this.rows = load<i32>(this.header);
      this.columns = load<i32>(this.header, 4);
    } else {
      throw new Error("This block is not a matrix.");
    }
    const bytes = <f64>this.rows * <f64>this.columns * <f64>elementBytes(this.type);
    if (this.rows < 0 || this.columns < 0 || bytes !== <f64>this.dataBytes) {
      throw new Error("A matrix has more or fewer elements than its size says.");
    }
  }

  get(row: i32, column: i32): f64 {
    return readElement(this.type, this.data, row * this.columns + column);
  }

  /** Address of a copy of all elements as doubles, row by row. */
  doubles(): usize {
    const copy = allocateMatrix(this.rows, this.columns);
    readDoubles(this.type, this.data, copy, this.length);
    return copy;
  }
}

/** Makes a matrix of floats from doubles that lie row by row at an address. */
export function matrixFrom(doubles: usize, rows: i32, columns: i32): MatrixBlock {
  const matrix = createMatrix(rows, columns);
  writeDoubles(FLOAT32, doubles, matrix.data, matrix.length);
  return matrix;
}

/** Makes a matrix, its elements unset. */
export function createMatrix(rows: i32, columns: i32, type: u32 = FLOAT32): MatrixBlock {
  const address = createBlock(MATRIX, type, 8, <u64>rows * columns * elementBytes(type));
  store<i32>(address, rows, 16);
  store<i32>(address, columns, 20);
  return new MatrixBlock(address);
}
