/*
 * Checks the layout of the colour scale as plain numbers, without a canvas. A helper fills in an
 * overlay with both signs, and the tests override the thresholds, the sign mode or the viewer's
 * space. They cover labels and cell values, the places of the bars and the room for the numbers
 * below.
 */
import { expect, test } from "vitest";
import type { FunctionalParameters } from "../../coreweb/colormappayload.js";
import { baseline, layOutColorScale, tickEnd } from "./colorscale.js";

const space = { left: 0, width: 1000, canvasHeight: 800, ismosaic: false, fontsize: 10 };

function scaleOf(values: Partial<FunctionalParameters>, place = space) {
  return layOutColorScale(
    { isfunctional: true, colormode: "Overlay", overlay: true, cmode: 3, ...values },
    place,
  );
}

// Equal thresholds get an upper end of `minth` + 1, so 5 to 5 runs up to 6. A range of 0.003 gives
// a precision of 10000, which keeps 0.0025 apart from its neighbours.
test.each([
  [2, 6, 3, ["-6", "-4", "-2", "2", "4", "6"]],
  [2, 6, 2, ["-6", "-4", "-2"]],
  [2, 6, 1, ["2", "4", "6"]],
  [0, 200, 1, ["0", "100", "200"]],
  [0.01, 0.05, 1, ["0.01", "0.03", "0.05"]],
  [0.001, 0.004, 1, ["0.001", "0.0025", "0.004"]],
  [5, 5, 1, ["5", "5.5", "6"]],
])("from %d to %d with signs %d", (minth, maxth, cmode, labels) => {
  const { bars } = scaleOf({ minth, maxth, cmode });
  expect(bars.flatMap((bar) => bar.labels.map(({ text }) => text))).toEqual(labels);
  // Each label names the value of its cell. Both bars have the strongest colours at their outer end.
  for (const bar of bars) {
    // `sort` works in place; without the copy the bar would be compared with itself.
    expect(bar.values).toEqual([...bar.values].sort((a, b) => a - b));
    for (const { cell, text } of bar.labels) expect(bar.values[cell]).toBeCloseTo(Number(text), 3);
  }
});

test("both signs have the same numbers as labels, even if these are rounded", () => {
  // `Math.round` alone would turn -127.5 into -127, but 127.5 into 128.
  const texts = scaleOf({ minth: 127.5, maxth: 229.5 }).bars.map((bar) =>
    bar.labels.map(({ text }) => text),
  );
  expect(texts).toEqual([
    ["-230", "-179", "-128"],
    ["128", "179", "230"],
  ]);
});

test("two bars share the right half of the viewer, with a cell between them", () => {
  const { bars, cellWidth, top, height } = scaleOf({ minth: 2, maxth: 6 });
  expect(cellWidth).toBeCloseTo(450 / 19);
  // 520 is 0.52 of the width; nine cells and the gap make ten.
  expect(bars.map(({ left }) => left)).toEqual([520, expect.closeTo(520 + 10 * cellWidth, 6)]);
  expect(bars.map(({ values }) => values.length)).toEqual([9, 9]);
  expect(top + height).toBeLessThan(800);
  const second = scaleOf({ minth: 2, maxth: 6 }, { ...space, left: 1000, ismosaic: true });
  expect(second.bars[0].left).toBe(1275);
});

test.each([250, 400, 800])("on a canvas %d pixels high, bars end above their numbers", (height) => {
  const scale = scaleOf({ minth: 2, maxth: 6 }, { ...space, canvasHeight: height });
  // The top of the digits: 250 - 4 - 7 = 239 on the lowest canvas.
  const figures = height - baseline - 0.7 * space.fontsize;
  expect(scale.top + tickEnd * scale.height).toBeLessThanOrEqual(figures);
  expect(scale.height).toBeGreaterThan(2);
});
