/**
 * Memory for the language's own objects: texts, arrays, instances of classes. They are all freed
 * together when the call ends; there is no garbage collection. Hence two rules: no object that a
 * call has made may stay in a global, and a loop that runs often reuses its objects.
 */
import { failureCode, failureResult, numberFailure, onFailure } from "./failure";
import { allocate, closeCall, openCall, release } from "./memory";

const PAGE: usize = 1 << 16;
const HEAD: usize = 16;

let next: usize = 0;
let end: usize = 0;

/** The loader calls this before every entry, and `finishCall` after it. */
export function startCall(): void {
  next = 0;
  end = 0;
  onFailure(0);
  numberFailure(0);
  openCall();
}

export function resultOfFailure(): f64 {
  return failureResult;
}

export function codeOfFailure(): i32 {
  return failureCode;
}

export function finishCall(result: usize): bool {
  return closeCall(result);
}

@global @unsafe
export function __alloc(size: usize): usize {
  const room = (size + 15) & ~15;
  if (room > PAGE / 4) return allocate(size + 8) + 8;
  if (room > end - next) {
    const page = allocate(PAGE);
    next = page + 24;
    end = page + PAGE;
  }
  const address = next;
  next += room;
  return address;
}

/** Only large objects have a block of their own that can be freed early. */
@global @unsafe
export function __free(address: usize): void {
  release(address - 8);
}

/** Makes an object. Compiled code expects the object's class and size in the 8 bytes before it. */
@global @unsafe
export function __new(size: usize, id: u32): usize {
  const address = __alloc(HEAD + size) + HEAD;
  store<u32>(address - 8, id);
  store<u32>(address - 4, <u32>size);
  memory.fill(address, 0, size);
  return address;
}

@global @unsafe
export function __renew(old: usize, size: usize): usize {
  const address = __new(size, load<u32>(old - 8));
  memory.copy(address, old, min(<usize>load<u32>(old - 4), size));
  __free(old - HEAD);
  return address;
}

@global @unsafe
export function __link(_parent: usize, _child: usize, _many: bool): void {}

@global @unsafe
export function __visit(_object: usize, _cookie: u32): void {}
