/*
 * Checks that a document written in pieces equals plain JSON and reads back unchanged, and that
 * broken input throws a `SyntaxError`. The limit of 100 lets small samples take the path for long
 * texts.
 */
import { expect, test } from "vitest";
import { parsePieces, stringifyInPieces } from "./longjson.js";
import { takeAtOnce } from "./steps.js";

/**
 * These are 232 characters, so the text counts as long at a limit of 100.
 */
const long = '"quoted" \\ and \\" \u0000 Zürich 脳 '.repeat(8);
const document = {
  app: "viewer",
  'a key with "quotes"': [1, null, { image: long, overlay: `${long}\\` }],
  short: 'ends with \\"',
  empty: "",
};

test("a document in pieces is the same document", () => {
  const pieces = stringifyInPieces(document, 4, 100);
  // The two long texts cut the frame into three parts, which makes five pieces.
  expect(pieces.length).toBeGreaterThan(3);
  expect(pieces.join("")).toBe(JSON.stringify(document, null, 4));
  const bytes = new TextEncoder().encode(pieces.join(""));
  expect(takeAtOnce(parsePieces(bytes, 100))).toEqual(document);
  // Under the usual limit no text is taken out, so `JSON.parse` reads everything.
  expect(takeAtOnce(parsePieces(bytes))).toEqual(document);
});

test("a long text may begin with any character that is written as an escape", () => {
  for (const escape of ["\\u0000", "\\ud83e\\udde0", "\\n", '\\"', "\\\\"]) {
    const text = `{"a": "${escape}${"x".repeat(200)}${escape}"}`;
    const bytes = new TextEncoder().encode(text);
    expect(takeAtOnce(parsePieces(bytes, 100)), escape).toEqual(JSON.parse(text));
  }
});

// The fourth text passes the limit without a closing quote, so `parsePieces` itself throws; the
// others fail in `JSON.parse`.
test.each(["", "{", '{"a": "', `{"a": "${long.replaceAll(/["\\]/g, "")}`, "<html>"])(
  "%j is not a document",
  (text) => {
    expect(() => takeAtOnce(parsePieces(new TextEncoder().encode(text), 100))).toThrow(SyntaxError);
  },
);
