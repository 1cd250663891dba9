/**
 * Reads and writes the extensions of a NIfTI-1 header. Each entry has a size and a code (two 32-bit
 * integers), then its content. Our own entry holds an image's comments as JSON.
 */
import { joinBytes } from "./bytes.js";
import * as genericio from "./qiv_genericio.js";
import { map_array_to_string } from "./qiv_wasmutils.js";
import type { JsonRecord, JsonValue } from "./types.js";
import { swapBytes } from "./voxeltypes.js";

const entryHeadBytes = 8;

/**
 * The most entries that are read. Images have a handful; millions of empty ones would take minutes.
 */
const mostEntries = 1000;

/**
 * Marks an entry in which we keep bytes that were not an entry before. Some atlases store the names
 * of their labels like that.
 */
const foreignCode = 0;

/**
 * The deepest nesting of a comment that is kept. Writing thousands of levels would need too much
 * memory.
 */
const deepestComment = 100;

interface Entry {
  code: number;
  content: Uint8Array;
}

function headAt(bytes: Uint8Array, position: number): [size: number, code: number] {
  const view = new DataView(bytes.buffer, bytes.byteOffset + position);
  return [view.getUint32(0, true), view.getUint32(4, true)];
}

/** Splits extensions into entries and the remaining bytes, which form no entry. */
function split(extensions: Uint8Array): { entries: Entry[]; rest: Uint8Array } {
  const entries: Entry[] = [];
  let position = 0;
  while (extensions.length - position >= entryHeadBytes && entries.length < mostEntries) {
    const left = extensions.length - position;
    const [size, code] = headAt(extensions, position);
    const isSound = size >= entryHeadBytes && (size === left || (size < left && size % 4 === 0));
    if (!isSound) break;
    const content = extensions.subarray(position + entryHeadBytes, position + size);
    entries.push({ code, content });
    position += size;
  }
  return { entries, rest: withoutPadding(extensions.subarray(position)) };
}

/** Removes the zeros with which programs fill the space before the voxels. */
function withoutPadding(bytes: Uint8Array): Uint8Array {
  return bytes.subarray(0, bytes.findLastIndex((byte) => byte !== 0) + 1);
}

/** Whether other programs will find any entries. */
export function hasEntries(extensions: Uint8Array): boolean {
  return split(extensions).entries.length > 0;
}

/**
 * Changes the byte order of sizes and codes from big-endian to little-endian. Contents stay as they
 * are.
 */
export function swapEntries(extensions: Uint8Array): void {
  let position = 0;
  while (position + entryHeadBytes <= extensions.length) {
    const head = extensions.subarray(position, position + entryHeadBytes);
    swapBytes(head, 4);
    const [size] = headAt(extensions, position);
    if (size < entryHeadBytes || size > extensions.length - position) {
      swapBytes(head, 4);
      return;
    }
    position += size;
  }
}

/**
 * Makes an entry with the comments. Bytes of `previous` that could not be read are kept in a second
 * entry.
 */
export function commentsToBinary(
  comments: JsonValue[],
  previous: Uint8Array = new Uint8Array(0),
): Uint8Array {
  const text = JSON.stringify({ extensions: comments }, null, 2);
  const own = genericio.string2binary(genericio.escapeJSON(text), true);
  const { entries, rest } = split(previous);
  const kept = entries.filter(({ code }) => code === foreignCode).map(({ content }) => content);
  const foreign = [...kept, rest].filter(({ length }) => length > 0).map(foreignEntry);
  return joinBytes([own, ...foreign]);
}

function foreignEntry(content: Uint8Array): Uint8Array {
  const entry = new Uint8Array(16 * Math.ceil((content.length + entryHeadBytes) / 16));
  new DataView(entry.buffer).setUint32(0, entry.length, true);
  new DataView(entry.buffer).setUint32(4, foreignCode, true);
  entry.set(content, entryHeadBytes);
  return entry;
}

/** Copies a comment from a file. Parts that are nested too deeply become "…". */
export function readComment(comment: JsonValue, depth = 0): JsonValue {
  if (typeof comment !== "object" || comment === null) return comment;
  if (depth === deepestComment) return "…";
  if (Array.isArray(comment)) return comment.map((member) => readComment(member, depth + 1));
  return Object.fromEntries(
    Object.entries(comment).map(([key, member]) => [key, readComment(member, depth + 1)]),
  );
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
  return (Array.isArray(comments) ? comments : [comments || []]).map((c) => readComment(c));
}

export function binaryToComments(extensions: Uint8Array): JsonValue[] {
  return split(extensions)
    .entries.filter(({ code }) => code !== foreignCode)
    .flatMap(({ content }) => commentsIn(map_array_to_string(content).replaceAll("\0", "").trim()));
}
