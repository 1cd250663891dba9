import { COMBO, MATRIX, createBlock } from "./block";
import { FLOAT32, elementBytes, readDoubles, writeDoubles } from "./elements";
import { Grid } from "./grid";
import { MATRIX_BYTES } from "./linear";
import { allocate, blockBytes } from "./memory";

/** A combo block begins with five integers; the last is the number of grids. */
const HEAD_BYTES: usize = 20;
/** Size of the block of a 4 × 4 matrix of floats. */
const LINEAR_BYTES: usize = 88;

/** A combined transformation: grids, of which the last acts first, then a matrix. */
export class Combo {
  /** 4 × 4 doubles, row by row. */
  readonly matrix: usize = allocate(MATRIX_BYTES);
  readonly grids: Grid[] = [];

  constructor() {
    for (let n = 0; n < 16; n++) store<f64>(this.matrix + 8 * n, n % 5 === 0 ? 1 : 0);
  }

  /** A new block with all parts. */
  result(): usize {
    let bytes = HEAD_BYTES + LINEAR_BYTES;
    for (let n = 0; n < this.grids.length; n++) bytes += this.grids[n].bytes;
    const address = createBlock(COMBO, FLOAT32, 4, <u64>(bytes - HEAD_BYTES));
    store<u32>(address, <u32>bytes, 12);
    store<i32>(address, this.grids.length, 16);
    const linear = address + HEAD_BYTES;
    store<u32>(linear, MATRIX);
    store<u32>(linear, FLOAT32, 4);
    store<u32>(linear, 8, 8);
    store<u32>(linear, 64, 12);
    store<u32>(linear, 4, 16);
    store<u32>(linear, 4, 20);
    writeDoubles(FLOAT32, this.matrix, linear + 24, 16);
    let at = linear + LINEAR_BYTES;
    for (let n = 0; n < this.grids.length; n++) {
      memory.copy(at, this.grids[n].address, this.grids[n].bytes);
      at += this.grids[n].bytes;
    }
    return address;
  }
}

export function readCombo(address: usize): Combo {
  const room = blockBytes(address);
  if (room < HEAD_BYTES + LINEAR_BYTES || load<u32>(address) !== COMBO) {
    throw new Error("This block is not a combined transformation.");
  }
  const linear = address + HEAD_BYTES;
  const type = load<u32>(linear, 4);
  const is4x4 = load<i32>(linear, 16) === 4 && load<i32>(linear, 20) === 4;
  if (load<u32>(linear) !== MATRIX || !is4x4 || elementBytes(type) !== 4) {
    throw new Error("The linear part of a transformation is not a 4 × 4 matrix of floats.");
  }
  const combo = new Combo();
  readDoubles(type, linear + 24, combo.matrix, 16);
  let at = linear + LINEAR_BYTES;
  for (let left = load<u32>(address, 16); left > 0; left--) {
    const grid = new Grid(at, address + room);
    combo.grids.push(grid);
    at += grid.bytes;
  }
  return combo;
}
