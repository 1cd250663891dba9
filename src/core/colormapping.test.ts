/*
 * Pins down the colour tables, the mapping functions and the conversion to and from hexadecimal
 * text, all reached through qiv_util.js. The table cases build a mapper, colour one value with it
 * and compare the four channels as a single text, so fractions such as 127.5 must match exactly.
 * The expected colours depend on the tables, so changing a table can break the digests and these
 * cases together.
 */
import { describe, expect, test } from "vitest";
import * as util from "./qiv_util.js";
import type { ColorMapperFunction } from "./qiv_util.js";

function colorOf(mapper: ColorMapperFunction, value: number): string {
  // A channel that the mapper fails to write stays -1, which no expected colour contains.
  const color = [-1, -1, -1, -1];
  mapper([value], 0, color);
  return color.join(" ");
}

test("the colour tables hold the agreed values", () => {
  // Flattening keeps the order, so swapping two colours changes a digest as well.
  const digests = [util.objectmapcolormap, util.f2map, util.f4map].map((table) =>
    util.SHA256(table.flat()),
  );
  expect(digests).toEqual([
    "f0bc5b41dacb0af7ebcd6c865d3334372fec4a03692fd4a9efb49d697c354036",
    "602055e4207cad4737967eef49fccb4a216d1939d88e0b8c8dd330853d8aa20f",
    "cad52af6f033c74b1954d4af8428c9273723d613acb71d72c63fdac605fcb88d",
  ]);
});

describe("mapping functions", () => {
  const clear = "0 0 0 0";
  const labels = util.mapobjectmapfactory();
  const window = (mode?: number, low = 10, high = 20) =>
    util.mapstepcolormapfactory(low, high, 255, mode);
  // The fractional opacity shows that it reaches the result without rounding.
  const overlay = (mode?: number, usef4 = false, low = 2, high = 5) =>
    util.mapoverlayfactory(low, high, 100.5, mode, usef4);

  // Halves round up, so 2.5 counts as label 3. Beyond 118 the colours repeat from label 2: 119
  // gives 2 + 117 % 117 = 2, and 235 gives 118.
  test.each([
    [3, "255 255 0 255"],
    [2.5, "255 255 0 255"],
    [0, clear],
    [-4, clear],
    [118, "202 106 101 255"],
    [119, "255 158 0 255"],
    [235, "202 106 101 255"],
    [236, "255 158 0 255"],
    [Infinity, clear],
    [NaN, clear],
  ])("gives the label %d the colour %s", (value, color) => {
    expect(colorOf(labels, value)).toBe(color);
  });

  // From 10 to 20, the value 15 gives 255 / 10 * 5 = 127.5, which rounds to level 128. Equal ends
  // are widened by 1, so 5.5 also lies halfway.
  test.each([
    ["grey", window(), 15, "128 128 128 255"],
    ["grey below", window(), 9.99, clear],
    ["grey above", window(), 25, "255 255 255 255"],
    ["no number", window(), NaN, clear],
    ["orange", window(3), 15, "128 64 0 255"],
    ["orange at its full", window(3), 20, "255 127.5 0 255"],
    ["azure", window(6), 15, "0 64 128 255"],
    ["mode above the last", window(9), 15, "128 128 128 255"],
    ["mode below the first", window(-2), 15, "128 0 0 255"],
    ["ends exchanged", window(7, 20, 10), 15, "128 128 128 255"],
    ["no width", window(7, 5, 5), 5.5, "128 128 128 255"],
  ])("colours a window: %s", (_case, mapper, value, color) => {
    expect(colorOf(mapper, value)).toBe(color);
  });

  // Thresholds count by their size, so -5 and -2 act as 2 and 5. Zero takes the negative branch,
  // hence the blue of -2.
  test.each([
    ["positive", overlay(), 3.5, "255 255 50 100.5"],
    ["negative", overlay(), -3.5, "132 0 255 100.5"],
    ["at the thresholds", overlay(), 2, "255 0 0 100.5"],
    ["at the negative threshold", overlay(), -2, "0 0 255 100.5"],
    ["beyond", overlay(), 9, "255 255 163 100.5"],
    ["beyond, negative", overlay(), -9, "255 0 255 100.5"],
    ["between the thresholds", overlay(), -1.9, clear],
    ["no number", overlay(), NaN, clear],
    ["positive values only", overlay(1), -3.5, clear],
    ["negative values only", overlay(2), 3.5, clear],
    ["thresholds below zero", overlay(3, false, -5, -2), 3.5, "255 255 50 100.5"],
    ["equal thresholds", overlay(3, false, 3, 3), 3.5, "255 255 50 100.5"],
    ["zero without a lower threshold", overlay(3, false, 0, 5), 0, "0 0 255 100.5"],
    ["few steps", overlay(3, true), 2, "175 0 0 100.5"],
    ["few steps, beyond", overlay(3, true), -9, "51 204 255 100.5"],
  ])("colours an overlay: %s", (_case, mapper, value, color) => {
    expect(colorOf(mapper, value)).toBe(color);
  });

  test("an overlay can take its colours from other voxels, but not for a colour bar", () => {
    const mapper = util.mapoverlayfactory(2, 5, 255, 3, false, Float32Array.of(0, 3.5));
    const color = [0, 0, 0, 0];
    mapper([9, 9], 1, color);
    expect(color).toEqual([255, 255, 50, 255]);
    // A negative index skips the other voxels and colours the 9 itself, which is capped at the
    // upper threshold.
    mapper([9], -1, color);
    expect(color).toEqual([255, 255, 163, 255]);
  });
});

test("colours become hexadecimal texts and back", () => {
  expect(util.rgbToHex(10, 0, 255)).toBe("#0a00ff");
  expect(util.hexToRgb("0A00FF")).toEqual({ r: 10, g: 0, b: 255 });
  expect(util.hexToRgb("#abc")).toBeNull();
});
