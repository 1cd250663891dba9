/**
 * Blocks: the one form in which numbers enter and leave the library. A block begins with four
 * 32-bit integers (kind, element type, header bytes, data bytes). The header follows, then the
 * data. Sizes and addresses are unsigned.
 *
 * Reading an unfit block makes the call fail. A block never moves while a call runs.
 */
import { allocate, blockBytes } from "./memory";
import { elementBytes } from "./elements";

export const VECTOR: u32 = 1911;
export const MATRIX: u32 = 1912;
export const IMAGE: u32 = 1913;
export const GRID: u32 = 1914;
export const COMBO: u32 = 1915;
export const COLLECTION: u32 = 1916;

/** Bytes of the four integers with which a block begins. */
export const HEAD_BYTES: usize = 16;

/** Any block. Images and matrices extend this class. */
export class Block {
  readonly kind: u32;
  /** NIfTI-1 code of the elements; see elements.ts. */
  readonly type: u32;
  readonly headerBytes: usize;
  readonly dataBytes: usize;
  /** Address of the first header byte. */
  readonly header: usize;
  /** Address of the first element. */
  readonly data: usize;

  constructor(readonly address: usize) {
    const room = blockBytes(address);
    if (room < HEAD_BYTES) throw new Error("There is no block at this address.");
    this.kind = load<u32>(address);
    this.type = load<u32>(address, 4);
    this.headerBytes = load<u32>(address, 8);
    this.dataBytes = load<u32>(address, 12);
    this.header = address + HEAD_BYTES;
    this.data = this.header + this.headerBytes;
    if (<u64>HEAD_BYTES + this.headerBytes + this.dataBytes > <u64>room) {
      throw new Error("A block is shorter than it says.");
    }
  }

  /** The number of whole elements. */
  get length(): u32 {
    return <u32>(this.dataBytes / elementBytes(this.type));
  }
}

/** Makes a block with its head written; header and data are left to the caller. */
export function createBlock(kind: u32, type: u32, headerBytes: usize, dataBytes: u64): usize {
  const bytes = <u64>HEAD_BYTES + headerBytes + dataBytes;
  if (bytes > 0xffff0000) throw new Error("The result is too large for the library.");
  const address = allocate(<usize>bytes);
  store<u32>(address, kind);
  store<u32>(address, type, 4);
  store<u32>(address, <u32>headerBytes, 8);
  store<u32>(address, <u32>dataBytes, 12);
  return address;
}
