/*
 * Checks which clusters are listed for a sign and a smallest size, with their peaks and order, and
 * how the list becomes CSV text. The clusters come from the real numbering step, run on a small
 * map with a threshold of 2, so the listing is tested together with it.
 */
import { expect, test, vi } from "vitest";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { createClusterNumberImage } from "../../algorithms/filters/clusters.js";
import type { SignChoice } from "../colors/colormapsettings.js";
import { clusterCSV, listClusters } from "./clustertable.js";

vi.spyOn(console, "log").mockImplementation(() => {});

function createMap(values: Record<number, number>): QivWebImage {
  const map = new QivWebImage();
  map.createImage({ type: "double", dimensions: [6, 4, 3] });
  for (const [index, value] of Object.entries(values)) map.voxels[+index] = value;
  return map;
}

/**
 * Clusters of three sizes: the very first voxel, three voxels in a row at the back, and two
 * negative ones.
 */
const map = createMap({ 0: 3, 48: 4, 49: 4.5, 50: 4.5, 70: -2, 71: -5.2 });

// Index 49 is 2 × 24 + 1, hence peak 1, 0, 2. Voxel 50 has the same 4.5, but only a stronger value
// replaces a peak, so the first one stays. The peak at 0, 0, 0 shows that index 0 counts as found,
// unlike −1.
test.each<{ sign: SignChoice; smallest: number; rows: unknown[] }>([
  {
    sign: "Both",
    smallest: 1,
    rows: [
      [3, [1, 0, 2], 4.5],
      [2, [5, 3, 2], -5.2],
      [1, [0, 0, 0], 3],
    ],
  },
  {
    sign: "Positive",
    smallest: 1,
    rows: [
      [3, [1, 0, 2], 4.5],
      [1, [0, 0, 0], 3],
    ],
  },
  { sign: "Negative", smallest: 1, rows: [[2, [5, 3, 2], -5.2]] },
  {
    sign: "Both",
    smallest: 2,
    rows: [
      [3, [1, 0, 2], 4.5],
      [2, [5, 3, 2], -5.2],
    ],
  },
])("lists clusters of $smallest voxels and more, signs: $sign", ({ sign, smallest, rows }) => {
  const found = listClusters(createClusterNumberImage(map, 2), map, smallest, sign);
  expect(found.map(({ size, peak, value }) => [size, peak, value])).toEqual(rows);
});

test("a table of clusters keeps its lines, whatever the file is called", () => {
  const rows = [{ coordinates: "10, 20, 30", size: 125, value: 4.5 }];
  // A line break left in the description would add a fourth line here and push the header down.
  expect(clusterCSV("two\r\nlines.nii dim=6,4", rows).split("\n")).toEqual([
    ",two lines.nii dim=6,4",
    "#, ,Coordinates of Peak, , Size (voxels), Value at Peak",
    "1,10, 20, 30,125,4.5",
  ]);
});
