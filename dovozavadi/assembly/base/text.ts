import { VECTOR, createBlock } from "./block";
import { UINT16 } from "./elements";

/** A text that the caller passed as zero-terminated UTF-8; empty when there is none. */
export function readText(address: usize): string {
  if (address === 0) return "";
  let end = address;
  while (load<u8>(end) !== 0) end++;
  return String.UTF8.decodeUnsafe(address, end - address);
}

/** Makes a text result: a vector with one 16-bit element for each character. */
export function textResult(text: string): usize {
  const bytes = (<usize>text.length) << 1;
  const address = createBlock(VECTOR, UINT16, 0, bytes);
  memory.copy(address + 16, changetype<usize>(text), bytes);
  return address;
}
