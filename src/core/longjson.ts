/**
 * JSON documents that hold images as texts. The longest text of a script ends near half a billion
 * characters, and a document may have several texts of that size, so it is never one text.
 */

/** Shorter texts stay in the frame, the document without its long texts. */
const usualLimit = 2 ** 20;

const placeMark = "\u0000long text ";
const placePattern = /"\\u0000long text (\d+)"/;

/** The document in pieces, to be written one after the other. */
export function stringifyInPieces(value: unknown, indent = 0, limit = usualLimit): string[] {
  const texts: string[] = [];
  const frame = JSON.stringify(
    value,
    (_key, part: unknown) => {
      if (typeof part !== "string" || part.length <= limit) return part;
      return `${placeMark}${texts.push(part) - 1}`;
    },
    indent,
  );
  // Between the parts of the frame stand the numbers of the texts that belong there.
  return frame
    .split(placePattern)
    .map((part, i) => (i % 2 === 0 ? part : JSON.stringify(texts[Number(part)])));
}

const quote = 0x22;
const backslash = 0x5c;

/** Where the text ends that begins behind `start`: at its closing quote. */
function closingQuote(bytes: Uint8Array, start: number): number {
  for (let end = bytes.indexOf(quote, start); end >= 0; end = bytes.indexOf(quote, end + 1)) {
    let escapes = 0;
    while (bytes[end - 1 - escapes] === backslash) escapes++;
    if (escapes % 2 === 0) return end;
  }
  return bytes.length;
}

/** Reads a document out of its bytes; fails like `JSON.parse`. */
export function parsePieces(bytes: Uint8Array, limit = usualLimit): unknown {
  const decoder = new TextDecoder();
  const texts: string[] = [];
  let frame = "";
  let done = 0;
  for (let start = bytes.indexOf(quote); start >= 0;) {
    const end = closingQuote(bytes, start + 1);
    if (end - start > limit) {
      texts.push(JSON.parse(decoder.decode(bytes.subarray(start, end + 1))));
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
