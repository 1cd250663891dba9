/**
 * Reads and writes JSON documents that hold images as texts. JavaScript texts end near half a
 * billion characters, and a document may have several texts of that size. So it is never held as
 * one text.
 */

import type { Steps } from "./steps.js";

/** Longer texts are taken out of the document. The rest of it is called the frame. */
const usualLimit = 2 ** 20;

const placeMark = "\u0000long text ";
const placePattern = /"\\u0000long text (\d+)"/;

/** A text in pieces. Only the first and the last piece may hold characters that need escaping. */
export type TextInPieces = string[];

function quoteText(text: string | TextInPieces): string | string[] {
  if (typeof text === "string") return JSON.stringify(text);
  const [start, end] = [text[0], text.at(-1)!].map((piece) => JSON.stringify(piece));
  return [start.slice(0, -1), ...text.slice(1, -1), end.slice(1)];
}

/**
 * Turns a document into pieces of text, to be written one after the other. `texts` gives long texts
 * that replace some objects of the document.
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
  // `split` also returns the number of the text that belongs between two parts of the frame.
  return frame
    .split(placePattern)
    .flatMap((part, i) => (i % 2 === 0 ? part : quoteText(longTexts[Number(part)])));
}

const quote = 0x22;
const backslash = 0x5c;
const letterU = 0x75;

/** The position of the quote that ends a text. `start` is the text's first character. */
function closingQuote(bytes: Uint8Array, start: number): number {
  for (let end = bytes.indexOf(quote, start); end >= 0; end = bytes.indexOf(quote, end + 1)) {
    let escapes = 0;
    while (bytes[end - 1 - escapes] === backslash) escapes++;
    if (escapes % 2 === 0) return end;
  }
  return bytes.length;
}

/**
 * Reads the text between two quotes. Most of an image's text has no escapes, so it needs no
 * parsing.
 */
function readText(bytes: Uint8Array, start: number, end: number, limit: number): string {
  const decoder = new TextDecoder();
  const parse = (from: number, to: number) =>
    JSON.parse(`"${decoder.decode(bytes.subarray(from, to))}"`) as string;
  // An escape such as "\u0041" has four digits after its letter.
  const afterEscape = (at: number) => at + (bytes[at + 1] === letterU ? 6 : 2);
  for (let from = start, next = start; from < end; from = afterEscape(next)) {
    next = bytes.indexOf(backslash, from);
    if (next < 0 || next > end) next = end;
    // The long run without escapes is decoded as it is; only the ends around it are parsed.
    if (next - from > limit)
      return parse(start, from) + decoder.decode(bytes.subarray(from, next)) + parse(next, end);
  }
  return parse(start, end);
}

/** Reads a JSON document from its bytes. Throws a `SyntaxError` like `JSON.parse`. */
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
