/*
 * Fails when the stored glyphs.css differs from what makeGlyphs returns now.
 */
import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { makeGlyphs } from "./makeglyphs.mjs";

it("every glyph that the sources name is there to be shown", () => {
  expect(readFileSync("src/coreweb/glyphs.css", "utf8")).toBe(makeGlyphs());
});
