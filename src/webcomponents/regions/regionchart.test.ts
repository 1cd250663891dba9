/*
 * Checks how region means and sizes turn into chart descriptions and CSV text, with no drawing
 * involved. Small tables pass through regionDataOf, whose result feeds chartRegions and regionCSV.
 * Expected colours come from the real colour table.
 */
import { expect, test } from "vitest";
import { objectmapcolormap } from "../../core/colortables.js";
import { chartRegions, regionCSV, regionDataOf } from "./regionchart.js";

/** A series of two frames with three regions, of which region 2 has no voxels. */
const series = regionDataOf({
  means: [
    [12.5, 0, 7.25],
    [13, 0, 8],
  ],
  numvoxels: Int32Array.of(10, 0, 5),
});
/**
 * With one frame, x holds region numbers, so the only table row starts with 1, not 0.
 */
const single = regionDataOf({ means: [[12.5, 0, 7.25]], numvoxels: Int32Array.of(10, 0, 5) });

test("regions with voxels become lines over frames, bars, and columns of a table", () => {
  // Region n takes entry n, so entry 0 is dropped; the hole skips empty region 2.
  const [red, , yellow] = objectmapcolormap
    .slice(1)
    .map((color) => `rgb(${color.slice(0, 3).join(", ")})`);
  expect(chartRegions(series, false)).toMatchObject({
    type: "line",
    labels: [0, 1],
    xtitle: "Frame",
    series: [
      { label: "Region 1", data: [12.5, 13], color: red },
      { label: "Region 3", data: [7.25, 8], color: yellow },
    ],
  });
  const bars = { type: "bar", labels: ["R1", "R3"], series: [{ color: [red, yellow] }] };
  expect(chartRegions(single, false)).toMatchObject(bars);
  expect(chartRegions(single, false).series[0].data).toEqual([12.5, 7.25]);
  expect(chartRegions(series, true)).toMatchObject({ ...bars, ytitle: "Volume (voxels)" });
  expect(chartRegions(series, true).series[0].data).toEqual([10, 5]);

  const head = " ,Region 1,Region 3\nVolume,10,5\n\nFrame,Region 1,Region 3\n";
  expect(regionCSV(series)).toBe(`${head}0, 12.5,7.25\n1, 13,8\n`);
  expect(regionCSV(single)).toBe(`${head}1, 12.5,7.25\n`);
  expect(regionCSV({ ...series, numvoxels: null })).toContain("\n1, 13,0,8\n");
});

test("the colours come again from region 120 on", () => {
  const y = Array.from({ length: 240 }, (_, i) => [i, i]);
  const data = { x: [0, 1], y, numvoxels: null };
  // Sizes of 1 keep all 240 regions shown, so region n sits at index n - 1.
  const [lines, [bars]] = [false, true].map(
    (showVolume) => chartRegions({ ...data, numvoxels: y.map(() => 1) }, showVolume).series,
  );
  const colorOf = (entry: number) => `rgb(${objectmapcolormap[entry].slice(0, 3).join(", ")})`;
  expect([120, 239, 240].map((region) => lines[region - 1].color)).toEqual(
    [0, 119, 0].map(colorOf),
  );
  // Bars step back by 119, not 120, and so never reach entry 0: 239 becomes 120, then 1.
  expect([120, 239].map((region) => bars.color[region - 1])).toEqual([1, 1].map(colorOf));
});
