/*
 * The result is sized before copying, so each input is copied once; an empty list gives an empty
 * array.
 */
import type { Bytes } from "./types.js";

/** Joins arrays of bytes into one. */
export function joinBytes(arrays: readonly Uint8Array[]): Bytes {
  const all = new Uint8Array(arrays.reduce((sum, { length }) => sum + length, 0));
  let end = 0;
  for (const bytes of arrays) {
    all.set(bytes, end);
    end += bytes.length;
  }
  return all;
}
