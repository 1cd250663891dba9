import { gunzip, gzip, type SizeReader } from "./gzip.js";
import type { Steps } from "./steps.js";
import type { Bytes } from "./types.js";

/** Base64 text of the bytes, packed with gzip unless `dogzip` is false. */
export function tozbase64(bytes: Uint8Array, dogzip = true): string {
  return toBase64(dogzip ? gzip(bytes) : bytes);
}

/** Bytes from a Base64 text, unpacked unless `dogzip` is false. For `announced` see `gunzip`. */
export function fromzbase64(
  text: string,
  dogzip = true,
  announced: SizeReader | null = null,
): Bytes {
  const bytes = fromBase64(text);
  return dogzip ? gunzip(bytes, announced) : bytes;
}

const base64Codes = new TextEncoder().encode(
  "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/",
);

/** The longest text that JavaScript engines allow. */
const longestText = 2 ** 29 - 24;

function checkLength(length: number): void {
  if (length <= longestText) return;
  throw new RangeError("This is too large for a JSON document. Save the image as .nii.gz instead.");
}

/**
 * Encodes bytes directly. The platforms' own encoders take texts, and converting bytes to text
 * first is many times slower.
 */
function toBase64(bytes: Uint8Array): string {
  const length = Math.ceil(bytes.length / 3) * 4;
  checkLength(length);
  const text = new Uint8Array(length);
  for (let from = 0, to = 0; from < bytes.length; from += 3, to += 4) {
    const triple = (bytes[from] << 16) | (bytes[from + 1] << 8) | bytes[from + 2];
    text[to] = base64Codes[triple >> 18];
    text[to + 1] = base64Codes[(triple >> 12) & 63];
    text[to + 2] = base64Codes[(triple >> 6) & 63];
    text[to + 3] = base64Codes[triple & 63];
  }
  const padding = (3 - (bytes.length % 3)) % 3;
  text.fill("=".charCodeAt(0), text.length - padding);
  return new TextDecoder().decode(text);
}

function fromBase64(text: string): Bytes {
  return fromCharCodes(atob(text));
}

/**
 * How many bytes are encoded at once, so that pages stay responsive. It must be a multiple of
 * three, as three bytes make four characters.
 */
const codedAtOnce = 3 * 2 ** 18;

/** The Base64 text of the bytes, in pieces. */
export async function base64PiecesOf(data: Blob): Promise<string[]> {
  checkLength((4 / 3) * data.size);
  const pieces: string[] = [];
  for (let start = 0; start < data.size; start += codedAtOnce) {
    const piece = await data.slice(start, start + codedAtOnce).arrayBuffer();
    pieces.push(toBase64(new Uint8Array(piece)));
  }
  return pieces;
}

/** Decodes the part of a text that holds bytes in Base64. */
export function* bytesOfBase64(text: string, start: number, end: number): Steps<Blob> {
  const pieces: Bytes[] = [];
  const step = (4 / 3) * codedAtOnce;
  for (let next = start; next < end; next += step) {
    pieces.push(fromBase64(text.slice(next, Math.min(next + step, end))));
    yield;
  }
  return new Blob(pieces);
}

function fromCharCodes(text: string, target: Bytes = new Uint8Array(text.length)): Bytes {
  for (let i = 0; i < text.length; i++) target[i] = text.charCodeAt(i);
  return target;
}

/**
 * Turns a text into bytes, one for each character. Only Latin-1 survives this; see `escapeJSON`.
 * With `donifti` the result is an extension of a NIfTI-1 header: its size, the code of comments,
 * the text, and padding.
 */
export function string2binary(text: string, donifti = false): Bytes {
  if (!donifti) {
    const bytes = new Uint8Array(text.length + 2);
    bytes[text.length] = " ".charCodeAt(0);
    return fromCharCodes(text, bytes);
  }
  const size = 16 * (Math.floor((text.length + 2) / 16) + 2);
  const bytes = new Uint8Array(size);
  const view = new DataView(bytes.buffer);
  view.setUint32(0, size, true);
  view.setUint32(4, 4, true);
  bytes.fill(" ".charCodeAt(0), 8 + text.length, size - 9);
  fromCharCodes(text, bytes.subarray(8));
  return bytes;
}

/**
 * Reverses `string2binary`. The text keeps its padding of blanks, but not the last byte.
 * @public
 */
export function binary2string(bytes: Uint8Array, donifti = false): string {
  const codes = bytes.subarray(donifti ? 8 : 0, -1).filter((code) => code !== 0);
  let text = "";
  for (let start = 0; start < codes.length; start += 8192) {
    text += String.fromCharCode(...codes.subarray(start, start + 8192));
  }
  return text;
}

/** Rewrites a JSON document so that all its characters are Latin-1, which take one byte each. */
export function escapeJSON(json: string): string {
  return json.replace(
    /[^\0-\xff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}

/** @public */
export function dataURLToBlob(url: string): Blob {
  const comma = url.indexOf(",");
  const header = url.slice(0, comma);
  const data = url.slice(comma + 1);
  const [, type = ""] = header.replace(/;base64$/, "").split(":");
  return new Blob([header.endsWith(";base64") ? fromBase64(data) : decodeURIComponent(data)], {
    type,
  });
}
