/**
 * The library's allocator, for blocks of up to almost 4 GiB. Memory is divided into chunks, each
 * with a head of 24 bytes. Chunks begin 48 bytes past a multiple of 64, so that the voxels of an
 * image, 56 bytes into its block, begin on a cache line.
 *
 * When a call ends, all that it allocated is freed, except the block that it returns. This holds
 * for failed calls as well. Freeing earlier only keeps the peak low.
 */
const GRAIN: usize = 64;
const HEAD: usize = 24;

/** Flags in the low bits of a chunk's size. */
const USED: u32 = 1;
const OF_CALL: u32 = 2;

/** Memory grows in steps of at least this many pages of 64 KiB. */
const GROWTH: u64 = 16;

/** Marks the head of a chunk in use, to recognise addresses that are no blocks. */
const SEAL: u32 = 0x51ab1ed5;

@unmanaged
class Chunk {
  /** Bytes from this head to the next one, combined with the flags `USED` and `OF_CALL`. */
  flaggedSize: u32;
  /** Size of the chunk before this one; 0 for the first. */
  sizeBefore: u32;
  /**
   * Neighbours in the list of free chunks, or in the list of chunks that the running call has made.
   */
  next: Chunk | null;
  previous: Chunk | null;
  bytes: u32;
  seal: u32;

  get size(): usize {
    return this.flaggedSize & ~(USED | OF_CALL);
  }
  get after(): Chunk {
    return changetype<Chunk>(changetype<usize>(this) + this.size);
  }
  get before(): Chunk {
    return changetype<Chunk>(changetype<usize>(this) - this.sizeBefore);
  }
}

let bottom: usize = ((__heap_base + 15) & ~(GRAIN - 1)) + 48;
/** Where the last chunk ends; free chunks never lie there. */
let top: usize = bottom;
let lastSize: u32 = 0;
let free: Chunk | null = null;

let calls: u32 = 0;
let callRuns: bool = false;
let ofCall: Chunk | null = null;

let blocks: u32 = 0;
let bytesInBlocks: f64 = 0;

function unlinkFree(chunk: Chunk): void {
  const next = chunk.next;
  const previous = chunk.previous;
  if (next) next.previous = previous;
  if (previous) previous.next = next;
  else free = next;
}

function linkFree(chunk: Chunk): void {
  const first = free;
  chunk.next = first;
  chunk.previous = null;
  if (first) first.previous = chunk;
  free = chunk;
}

function unlinkFromCall(chunk: Chunk): void {
  const next = chunk.next;
  const previous = chunk.previous;
  if (next) next.previous = previous;
  if (previous) previous.next = next;
  else ofCall = next;
  chunk.flaggedSize &= ~OF_CALL;
}

/** The smallest free chunk that is large enough. */
function bestFit(size: usize): Chunk | null {
  let best: Chunk | null = null;
  let bestSize: usize = usize.MAX_VALUE;
  let chunk: Chunk | null = free;
  while (chunk !== null && bestSize !== size) {
    if (chunk.size >= size && chunk.size < bestSize) {
      best = chunk;
      bestSize = chunk.size;
    }
    chunk = chunk.next;
  }
  return best;
}

function takeFromTop(size: usize): Chunk {
  const pages = <u64>memory.size();
  const end = <u64>top + size + HEAD;
  if (end > pages << 16) {
    const needed = ((end + 0xffff) >> 16) - pages;
    if (pages + needed > 65536) throw new Error("The library's memory is full.");
    const wanted = min(max(needed, GROWTH), 65536 - pages);
    if (memory.grow(<i32>wanted) < 0 && memory.grow(<i32>needed) < 0) {
      throw new Error("The library's memory is full.");
    }
  }
  const chunk = changetype<Chunk>(top);
  chunk.sizeBefore = lastSize;
  top += size;
  lastSize = <u32>size;
  return chunk;
}

/** Address of a new block, its content unset. Fails when there is no room. */
export function allocate(bytes: usize): usize {
  if (bytes > 0xffff0000) throw new Error("A block can't be that large.");
  const size = (bytes + HEAD + GRAIN - 1) & ~(GRAIN - 1);
  let chunk: Chunk | null = bestFit(size);
  if (chunk) {
    unlinkFree(chunk);
    const rest = chunk.size - size;
    if (rest > 0) {
      chunk.flaggedSize = <u32>size;
      const remainder = chunk.after;
      remainder.flaggedSize = <u32>rest;
      remainder.sizeBefore = <u32>size;
      remainder.after.sizeBefore = <u32>rest;
      linkFree(remainder);
    }
  } else {
    chunk = takeFromTop(size);
  }
  chunk.flaggedSize = (<u32>size) | USED;
  chunk.bytes = <u32>bytes;
  chunk.seal = SEAL;
  if (callRuns) {
    const newest = ofCall;
    chunk.flaggedSize |= OF_CALL;
    chunk.next = newest;
    chunk.previous = null;
    if (newest) newest.previous = chunk;
    ofCall = chunk;
  }
  blocks++;
  bytesInBlocks += <f64>bytes;
  return changetype<usize>(chunk) + HEAD;
}

/**
 * Allocates a block for `count` numbers, also when its size would not fit into 32 bits: then it
 * fails.
 */
export function allocateNumbers(count: u64, bytesEach: u64): usize {
  return allocate(<usize>min(count * bytesEach, <u64>u32.MAX_VALUE));
}

export function allocateZeroed(bytes: usize): usize {
  const address = allocate(bytes);
  memory.fill(address, 0, bytes);
  return address;
}

/** The head of the block at an address, or null when no block in use begins there. */
function chunkOf(address: usize): Chunk | null {
  if (address < bottom + HEAD || address >= top || (address & (GRAIN - 1)) !== 8) return null;
  const chunk = changetype<Chunk>(address - HEAD);
  return chunk.seal === SEAL && (chunk.flaggedSize & USED) !== 0 ? chunk : null;
}

/** Size of the block at an address; 0 when no block begins there. */
export function blockBytes(address: usize): usize {
  const chunk = chunkOf(address);
  return chunk ? <usize>chunk.bytes : 0;
}

/** Frees a block. An address where no block begins is ignored. */
export function release(address: usize): void {
  let chunk: Chunk | null = chunkOf(address);
  if (!chunk) return;
  if (chunk.flaggedSize & OF_CALL) unlinkFromCall(chunk);
  blocks--;
  bytesInBlocks -= <f64>chunk.bytes;
  chunk.seal = 0;

  let size = chunk.size;
  if (chunk.sizeBefore > 0 && !(chunk.before.flaggedSize & USED)) {
    chunk = chunk.before;
    unlinkFree(chunk);
    size += chunk.size;
  }
  const end = changetype<usize>(chunk) + size;
  if (end === top) {
    top = changetype<usize>(chunk);
    lastSize = chunk.sizeBefore;
    return;
  }
  const after = changetype<Chunk>(end);
  if (!(after.flaggedSize & USED)) {
    unlinkFree(after);
    size += after.size;
  }
  chunk.flaggedSize = <u32>size;
  chunk.after.sizeBefore = <u32>size;
  linkFree(chunk);
}

/**
 * Begins a call. At the first one, all that was allocated while the library started is kept for
 * good, below the blocks.
 */
export function openCall(): void {
  if (calls++ === 0) {
    bottom = top;
    lastSize = 0;
    blocks = 0;
    bytesInBlocks = 0;
  }
  callRuns = true;
}

/**
 * Ends a call: frees all that it allocated, except its result. Tells whether the result is a block.
 */
export function closeCall(result: usize): bool {
  callRuns = false;
  const kept = chunkOf(result);
  if (kept && kept.flaggedSize & OF_CALL) unlinkFromCall(kept);
  while (ofCall !== null) release(changetype<usize>(ofCall) + HEAD);
  return kept !== null;
}

/**
 * Frees all blocks. Old addresses are recognised as invalid, even when their memory is used again.
 */
export function releaseAll(): void {
  let chunk = changetype<Chunk>(bottom);
  while (changetype<usize>(chunk) < top) {
    chunk.seal = 0;
    chunk = chunk.after;
  }
  top = bottom;
  lastSize = 0;
  free = null;
  ofCall = null;
  blocks = 0;
  bytesInBlocks = 0;
}

export function countBlocks(): u32 {
  return blocks;
}

export function countBytes(): f64 {
  return bytesInBlocks;
}
