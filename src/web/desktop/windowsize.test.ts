/*
 * Checks how a page's name is read from its address, and how its window gets a size and a place.
 * The sizes of the applications come from the real `tools.json`, so a change to that list can fail
 * these tests.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import type { ApplicationEntry } from "../applicationlist.js";
import { pageNameOf, placeWindow, sizeOfPage } from "./windowsize.js";

const list = readFileSync("src/images/tools.json", "utf8");
const tools: ApplicationEntry[] = Object.values(JSON.parse(list).tools);
const large = { width: 2560, height: 1400, scale: 1 };

// The scale is applied before the limits of the display: `index` at 1.25 wants 812.5 by 750, and
// the width is rounded to 813.
test.each([
  ["viewer", large, [800, 600]],
  ["connviewer", large, [1024, 800]],
  ["mni2tal", large, [600, 600]],
  ["index", large, [650, 600]],
  ["console", large, [1024, 900]],
  ["qivwebtest", large, [2560, 1400]],
  ["viewer", { width: 1440, height: 860, scale: 2 }, [1440, 860]],
  ["index", { ...large, scale: 1.25 }, [813, 750]],
  ["connviewer", { width: 1280, height: 680, scale: 1 }, [1024, 680]],
  ["mni2tal", { width: 500, height: 400, scale: 1 }, [600, 400]],
])("the window of %s on a display of %o", (name, display, [width, height]) => {
  expect(sizeOfPage(name, tools, display)).toEqual({ width, height });
});

test("an application that names no size gets one for all", () => {
  const [{ title, url, description, picture }] = tools;
  // `height` is left out, so 900 is the fallback of `wantedSize`.
  const entry = { title, url, description, picture, width: "" };
  expect(sizeOfPage(url, [entry], large)).toEqual({ width: 700, height: 900 });
});

test.each([
  ["qivara://pages/app/viewer.html", "viewer"],
  ["qivara://pages/app/overlayviewer.html?load=images/viewer.qivwebstate#a/b", "overlayviewer"],
  ["file:\\app\\editor.html", "editor"],
  ["qivara://pages/app/", "unnamed"],
  ["", "unnamed"],
])("%s shows the page %s", (address, name) => {
  // The query is cut off before the path is split, so the slashes in
  // `images/viewer.qivwebstate#a/b` can't yield a wrong name.
  expect(pageNameOf(address, "unnamed")).toBe(name);
});

test("windows stay on the screen, and don't cover each other exactly", () => {
  const screen = { width: 1440, height: 860 };
  // The offset is random, from 100 to 110, so one try would prove little. At most 110 + 800 = 910
  // fits into 1440, so `x` is always given.
  for (let i = 0; i < 50; i++) {
    const { x, y, ...size } = placeWindow({ width: 800, height: 850 }, screen, false);
    expect(size).toEqual({ width: 800, height: 850 });
    expect(x).toBeGreaterThanOrEqual(100);
    expect(x).toBeLessThanOrEqual(110);
    // The window would reach below the screen.
    expect(y).toBeUndefined();
  }
  // The launcher gets no position, and 10 pixels less than the screen each way.
  expect(placeWindow({ width: 1440, height: 860 }, screen, true)).toEqual({
    width: 1430,
    height: 850,
  });
});
