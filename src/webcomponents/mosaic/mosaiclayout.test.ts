/*
 * Checks the layout of a mosaic as plain arithmetic, without a viewer. viewportInGrid gives each
 * view's place, and the label tests feed these places to labelView and labelGrid. Views are
 * measured in fractions of the canvas from the bottom, labels in pixels from the top, so the tests
 * convert between the two.
 */
import { describe, expect, test } from "vitest";
import { labelGrid, labelView, limitGrid, limitSlices, viewportInGrid } from "./mosaiclayout.js";

const canvas = { width: 1000, height: 800 };
/**
 * The start and the width of the share, not its two ends: [0.4, 0.6] reaches from 0.4 to 1.
 */
const whole = [0, 1] as const;

describe("the grid", () => {
  test("runs from the bottom left to the right and upwards, above the colour scale", () => {
    const grid = { rows: 2, columns: 3 };
    // View 0 is at the bottom left; view 4 is the middle one of the upper row, as 4 = 1 × 3 + 1.
    // Both are about 325.6 pixels wide and high.
    const rounded = [0, 4].map((view) => {
      const { x0, y0, x1, y1 } = viewportInGrid(view, grid, canvas, whole);
      return [x0, y0, x1, y1].map((value) => Number(value.toFixed(5)));
    });
    expect(rounded).toEqual([
      [0.00166, 0.12972, 0.32724, 0.53669],
      [0.33389, 0.545, 0.65947, 0.95198],
    ]);
    // Six views have the numbers 0 to 5, so 6 gets an empty place instead of an error.
    expect(viewportInGrid(6, grid, canvas, whole)).toEqual({ x0: 0, y0: 0, x1: 0, y1: 0 });
  });

  test.each([
    [1, 1, [0, 1]],
    [8, 8, [0, 1]],
    [1, 8, [0, 0.4]],
    [8, 1, [0.4, 0.6]],
  ] as const)("of %d × %d has square views apart from each other in %o", (rows, columns, share) => {
    const views = Array.from({ length: rows * columns }, (_, view) =>
      viewportInGrid(view, { rows, columns }, canvas, share),
    );
    for (const { x0, y0, x1, y1 } of views) {
      expect((x1 - x0) * canvas.width).toBeCloseTo((y1 - y0) * canvas.height);
      expect(x0).toBeGreaterThan(share[0]);
      expect(x1).toBeLessThan(share[0] + share[1]);
      expect(y0).toBeGreaterThanOrEqual(0.09);
      expect(y1).toBeLessThan(1);
    }
    // Two views overlap only if they do so in both directions. The test j > i takes each pair once
    // and never compares a view with itself.
    const overlapping = views.filter((a, i) =>
      views.some((b, j) => j > i && a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1),
    );
    expect(overlapping).toEqual([]);
  });
});

test.each([
  [10, 0, 10, 1],
  [10, 50, 10, 20],
  [-5, -3, 0, -3],
  [500, 1, 180, 1],
  [NaN, NaN, 0, 1],
  [3.7, -30.2, 3, -20],
])("slices from %d by %d become %d by %d", (first, increment, limitedFirst, limitedIncrement) => {
  const limited = { first: limitedFirst, increment: limitedIncrement };
  expect(limitSlices(first, increment, 181)).toEqual(limited);
});

test("a grid has whole numbers of rows and columns between 1 and 8", () => {
  expect(limitGrid(2.6, NaN)).toEqual({ rows: 3, columns: 1 });
  expect(limitGrid(-4, 99)).toEqual({ rows: 1, columns: 8 });
});

test("labels stand inside their view, and only where they can be read", () => {
  const view = viewportInGrid(4, { rows: 2, columns: 3 }, canvas, whole);
  const { labels } = labelView(view, canvas, "Axial-ij=45", "RLAP", 18);
  // The letters in "RLAP" stand for left, right, top and bottom, but labelView returns the bottom
  // one before the top one. labelGrid keeps the order of the text.
  expect(labels.map(({ text }) => text)).toEqual(["R", "L", "P", "A", "Axial-ij=45"]);
  for (const { x, y } of labels) {
    expect(x / canvas.width).toBeGreaterThan(view.x0);
    expect(x / canvas.width).toBeLessThan(view.x1);
    expect(1 - y / canvas.height).toBeGreaterThan(view.y0);
    expect(1 - y / canvas.height).toBeLessThan(view.y1);
  }
  const [left, right, bottom, top] = labels;
  expect(left.x).toBeLessThan(right.x);
  expect(top.y).toBeLessThan(bottom.y);
  const small = viewportInGrid(0, { rows: 8, columns: 8 }, canvas, whole);
  expect(labelView(small, canvas, "Axial-ij=45", "RLAP", 18).labels).toEqual([]);
});

// On the wide surface the height limits the square views, on the tall one the width does.
test.each([
  { width: 1000, height: 600 },
  { width: 600, height: 1000 },
])("on $width × $height pixels a grid of small views has its letters at its edges", (surface) => {
  const grid = { rows: 8, columns: 8 };
  // Views 0 and 63 are opposite corners, so together they give the outline of the whole grid.
  const [first, last] = [0, 63].map((view) => viewportInGrid(view, grid, surface, whole));
  const place = { x0: first.x0, y0: first.y0, x1: last.x1, y1: last.y1 };
  const [left, right, top, bottom] = labelGrid(place, surface, "RLAP", 18);
  expect([left, right, top, bottom].map(({ text }) => text).join("")).toBe("RLAP");
  expect(left.x).toBeLessThan((place.x0 + 0.01) * surface.width);
  expect(right.x).toBeGreaterThan((place.x1 - 0.01) * surface.width);
  // The grid's upper edge is at 1 - y1 from the top, so the letter may be at most 3% of the height
  // below it.
  expect(top.y).toBeLessThan((1.03 - place.y1) * surface.height);
  expect(bottom.y).toBeGreaterThan((0.97 - place.y0) * surface.height);
  for (const { x, y } of [left, right, top, bottom]) {
    expect(x).toBeGreaterThan(0);
    expect(x).toBeLessThan(surface.width);
    expect(y).toBeGreaterThan(9);
    expect(y).toBeLessThan(0.95 * surface.height);
  }
});

// The usual size can be raised as well as lowered: 8 becomes 12, and 18 becomes 9. With two
// columns, a view is at most 500, 210 or 160 pixels wide.
test.each([
  ["usual where there is room", 1000, 18, 18],
  ["readable on a narrow screen", 420, 8, 12],
  ["smaller in small views", 320, 18, 9],
])("letters are %s", (_, width, usual, expected) => {
  const surface = { width, height: 600 };
  const view = viewportInGrid(0, { rows: 1, columns: 2 }, surface, whole);
  expect(labelView(view, surface, "Axial-ij=45", "RLAP", usual).fontsize).toBe(expected);
});
