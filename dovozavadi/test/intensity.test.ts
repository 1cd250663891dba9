/*
 * Checks that an image is shifted, scaled, rounded and clamped in that order, and that no block
 * stays behind.
 */
import { beforeAll, expect, test } from "vitest";
import { call, startLibrary } from "./library.js";
import type { LoadedLibrary } from "../loader.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

test("shifts, scales, rounds and clamps", () => {
  const image = { data: Int16Array.of(-10, 0, 3, 300), dimensions: [2, 2, 1] };
  const parameters = { shift: 1, scale: 0.5, datatype: "uchar" };
  const result = call(library, "shiftScaleImageWASM", image, parameters, 0);
  // (-10 + 1) * 0.5 = -4.5 is clamped to 0, and the halves 0.5 and 150.5 round up.
  expect([...result.data]).toEqual([0, 1, 2, 151]);
  expect(result.dimensions).toEqual([2, 2, 1, 1, 1]);
  expect(library.call("countBlocks")).toBe(0);
});
