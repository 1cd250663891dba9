/**
 * JSON documents that hold images as texts. The longest text of a script ends near half a billion
 * characters, and a document may have several texts of that size, so it is never one text.
 */

import type { Steps } from "./steps.js";

/** Shorter texts stay in the frame, the document without its long texts. */
const usualLimit = 2 ** 20;

const placeMark = "\u0000long text ";
const placePattern = /"\\u0000long text (\d+)"/;

/** A text in pieces. Only the first and the last of them may hold quotes and the like. */
export type TextInPieces = string[];

function quoteText(text: string | TextInPieces): string | string[] {
  if (typeof text === "string") return JSON.stringify(text);
  const [start, end] = [text[0], text.at(-1)!].map((piece) => JSON.stringify(piece));
  return [start.slice(0, -1), ...text.slice(1, -1), end.slice(1)];
}

/**
 * The document in pieces, to be written one after the other. `texts` has those that stand for some of
 * its objects.
 */
export function stringifyInPieces(
  value: unknown,
  indent = 0,
  limit = usualLimit,
  texts: ReadonlyMap<unknown, TextInPieces> = new Map(),
): string[] {
  const longTexts: (string | TextInPieces)[] = [];
  const frame = JSON.stringify(
    value,
    (_key, part: unknown) => {
      const text = texts.get(part) ?? part;
      const isLong = text !== part || (typeof part === "string" && part.length > limit);
      return isLong ? `${placeMark}${longTexts.push(text as string) - 1}` : part;
    },
    indent,
  );
  // Between the parts of the frame stand the numbers of the texts that belong there.
  return frame
    .split(placePattern)
    .flatMap((part, i) => (i % 2 === 0 ? part : quoteText(longTexts[Number(part)])));
}

const quote = 0x22;
const backslash = 0x5c;
const letterU = 0x75;

/** Where the text ends that begins behind `start`: at its closing quote. */
function closingQuote(bytes: Uint8Array, start: number): number {
  for (let end = bytes.indexOf(quote, start); end >= 0; end = bytes.indexOf(quote, end + 1)) {
    let escapes = 0;
    while (bytes[end - 1 - escapes] === backslash) escapes++;
    if (escapes % 2 === 0) return end;
  }
  return bytes.length;
}

/** The text between two quotes. Most of an image's has nothing that needs parsing. */
function readText(bytes: Uint8Array, start: number, end: number, limit: number): string {
  const decoder = new TextDecoder();
  const parse = (from: number, to: number) =>
    JSON.parse(`"${decoder.decode(bytes.subarray(from, to))}"`) as string;
  // Behind the letter of a "\u0041" stand four digits.
  const afterEscape = (at: number) => at + (bytes[at + 1] === letterU ? 6 : 2);
  for (let from = start, next = start; from < end; from = afterEscape(next)) {
    next = bytes.indexOf(backslash, from);
    if (next < 0 || next > end) next = end;
    // Characters of several bytes may stand before the long run, but hardly within it.
    if (next - from > limit)
      return parse(start, from) + decoder.decode(bytes.subarray(from, next)) + parse(next, end);
  }
  return parse(start, end);
}

/** Reads a document out of its bytes; fails like `JSON.parse`. */
export function* parsePieces(bytes: Uint8Array, limit = usualLimit): Steps<unknown> {
  const decoder = new TextDecoder();
  const texts: string[] = [];
  let frame = "";
  let done = 0;
  for (let start = bytes.indexOf(quote); start >= 0;) {
    const end = closingQuote(bytes, start + 1);
    if (end - start > limit) {
      if (end === bytes.length) throw new SyntaxError("The document ends within a text.");
      yield;
      texts.push(readText(bytes, start + 1, end, limit));
      yield;
      frame += decoder.decode(bytes.subarray(done, start));
      frame += JSON.stringify(`${placeMark}${texts.length - 1}`);
      done = end + 1;
    }
    start = bytes.indexOf(quote, end + 1);
  }
  frame += decoder.decode(bytes.subarray(done));
  return JSON.parse(frame, (_key, part: unknown) => {
    if (typeof part !== "string" || !part.startsWith(placeMark)) return part;
    return texts[Number(part.slice(placeMark.length))] ?? part;
  });
}
