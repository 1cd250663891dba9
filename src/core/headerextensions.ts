/**
 * Extensions of a NIfTI-1 header: entries of a size and a code (two 32-bit integers), then the
 * content. Our own entry holds an image's comments as JSON.
 */
import * as genericio from "./qiv_genericio.js";
import { map_array_to_string } from "./qiv_wasmutils.js";
import type { JsonRecord, JsonValue } from "./types.js";
import { swapBytes } from "./voxeltypes.js";

const entryHeadBytes = 8;

/** Images have a handful. Millions of empty ones would keep the reader busy for minutes. */
const mostEntries = 1000;

export function commentsToBinary(comments: JsonValue[]): Uint8Array {
  const text = JSON.stringify({ extensions: comments }, null, 2);
  return genericio.string2binary(genericio.escapeJSON(text), true);
}

function sizeAt(bytes: Uint8Array, position: number): number {
  return new DataView(bytes.buffer, bytes.byteOffset + position).getUint32(0, true);
}

/** Turns sizes and codes from big-endian to little-endian; contents stay as they are. */
export function swapEntries(extensions: Uint8Array): void {
  let position = 0;
  while (position + entryHeadBytes <= extensions.length) {
    swapBytes(extensions.subarray(position, position + entryHeadBytes), 4);
    const size = sizeAt(extensions, position);
    if (size < entryHeadBytes) break;
    position += size;
  }
}

function* entries(extensions: Uint8Array): Generator<Uint8Array> {
  let position = 0;
  for (let count = 1; position < extensions.length; count++) {
    const left = extensions.length - position;
    const size = left >= entryHeadBytes ? sizeAt(extensions, position) : left;
    // Some programs fill up the space before the voxels with zeros.
    if (size === 0) return;
    const isSound = size >= entryHeadBytes && (size === left || (size < left && size % 4 === 0));
    if (!isSound || count > mostEntries) {
      throw new Error("The extensions of the header are damaged.");
    }
    yield extensions.subarray(position + entryHeadBytes, position + size);
    position += size;
  }
}

function commentsIn(text: string): JsonValue[] {
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch {
    return [{ Legacy: text }];
  }
  const comments = (document as JsonRecord | null)?.extensions as JsonValue | undefined;
  if (comments === undefined || comments === null) return [{ Legacy: text }];
  return Array.isArray(comments) ? comments : [comments || []];
}

export function binaryToComments(extensions: Uint8Array): JsonValue[] {
  return Array.from(entries(extensions)).flatMap((content) =>
    commentsIn(map_array_to_string(content).replaceAll("\0", "").trim()),
  );
}
