/*
 * Checks the geometry of the display modes: squaring a view, sharing a canvas between two viewers,
 * and which views each mode shows. The later tests take their places from `viewportsOf` and filter
 * them by size, so a changed arrangement fails here if views overlap or reach under the colour
 * scale.
 */
import { expect, test } from "vitest";
import { stripPart } from "../viewer/bottomstrip.js";
import {
  displayModeNames,
  makeSquare,
  modeNumber,
  offeredModes,
  viewportsOf,
  type ModeName,
} from "./displaymodes.js";

/**
 * Start 0 and width 1 leave the places of the arrangement unchanged.
 */
const full = [0, 1];

test("views become square on any canvas, around the same middle", () => {
  const [, coronal] = viewportsOf(0, full);
  const [single] = viewportsOf(1, full);
  // The view is 540 by 270 pixels, so its x values are halved. The shift 0.5 * (0.03 + 0.48) * 0.5
  // = 0.1275 restores the middle.
  expect(makeSquare(coronal, { width: 1200, height: 600 })).toMatchObject({
    x0: expect.closeTo(0.1425),
    x1: expect.closeTo(0.3675),
    y0: 0.55,
    y1: 1,
    shiftx: expect.closeTo(0.1275),
    shifty: 0,
  });
  expect(makeSquare(single, { width: 600, height: 1200 })).toMatchObject({
    x0: 0.05,
    x1: 0.95,
    y0: expect.closeTo(0.315),
    y1: expect.closeTo(0.765),
    shiftx: 0,
    shifty: expect.closeTo(0.27),
  });
});

test("two viewers share a canvas without touching each other", () => {
  const [sagittal] = viewportsOf(0, [0.6, 0.4]);
  // 0.52 * 0.4 + 0.6 = 0.808.
  expect([sagittal.x0, sagittal.x1]).toEqual([expect.closeTo(0.808), expect.closeTo(0.988)]);
  for (const mode of displayModeNames.keys()) {
    for (const { x1 } of viewportsOf(mode, [0, 0.6])) expect(x1).toBeLessThanOrEqual(0.6);
    for (const { x0 } of viewportsOf(mode, [0.6, 0.4]).slice(0, 4)) {
      expect(x0).toBeGreaterThanOrEqual(0.6);
    }
  }
});

/** Views are only drawn if they are larger than this part of the canvas in both directions. */
const smallest = 0.01;

test.each<{ mode: ModeName; shown: number[] }>([
  { mode: "Slices", shown: [0, 1, 2] },
  { mode: "Sagittal", shown: [0] },
  { mode: "Coronal", shown: [1] },
  { mode: "Axial", shown: [2] },
  { mode: "Slices+3D", shown: [0, 1, 2, 3] },
  { mode: "3D Only", shown: [3] },
  { mode: "Simple + 3D", shown: [0, 1, 2, 3] },
  { mode: "Conn 2", shown: [0, 1, 2, 3] },
  { mode: "Conn 3", shown: [0, 1, 2] },
  { mode: "Simple Mode", shown: [0, 1, 2] },
  { mode: "Simple + 3D 2", shown: [0, 1, 2, 3] },
])("$mode shows views $shown, and they don't overlap", ({ mode, shown }) => {
  const views = viewportsOf(modeNumber(mode), full).slice(0, 4);
  // The comparison must be strict, since hidden places at the left are exactly 0.01 wide.
  const drawn = views.map(({ x0, y0, x1, y1 }) => x1 - x0 > smallest && y1 - y0 > smallest);
  expect(drawn).toEqual([0, 1, 2, 3].map((view) => shown.includes(view)));
  const places = shown.map((view) => views[view]);
  // Each pair is compared once. Views that only share an edge don't count as overlapping.
  const touching = places.filter((a, i) =>
    places.slice(i + 1).some((b) => a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1),
  );
  expect(touching).toEqual([]);
});

test.each(offeredModes)("%s shows nothing behind the colour scale", (mode) => {
  const views = viewportsOf(modeNumber(mode), full);
  // Only the right half of the strip counts. The width check skips hidden places, which may lie at
  // the bottom right too.
  const behind = views.filter(({ x0, y0, x1 }) => x1 - x0 > smallest && x1 > 0.5 && y0 < stripPart);
  expect(behind).toEqual([]);
});
