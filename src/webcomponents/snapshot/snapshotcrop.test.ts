/*
 * Checks the crop plans of planCrop on synthetic pictures. Each test paints boxes on a plain
 * background with makePicture, and most use placesOf to read where the kept blocks land. Expected
 * positions are sums of borders, shrunken gaps and box sizes.
 */
import { expect, test } from "vitest";
import { planCrop, type Crop, type Pixels } from "./snapshotcrop.js";

type Box = [x: number, y: number, width: number, height: number];

/** A picture with boxes of another colour than its background. */
function makePicture(width: number, height: number, boxes: Box[], dowhite = false): Pixels {
  // Each word is one pixel. On a little-endian machine its lowest byte is red, so boxes get an
  // opaque red of 254.
  const words = new Uint32Array(width * height).fill(dowhite ? 0xffffffff : 0xff000000);
  for (const [x, y, w, h] of boxes) {
    for (let row = y; row < y + h; row++)
      words.fill(0xff0000fe, row * width + x, row * width + x + w);
  }
  return { data: new Uint8ClampedArray(words.buffer), width, height };
}

/** Where the boxes end up, as `planCrop` moves them. */
const placesOf = ({ blocks }: Crop): Box[] =>
  blocks.map(({ from, to }) => [to.x, to.y, from.width, from.height]);

// Below 450 pixels of width the border is 4 pixels wide and gaps shrink to 1.
test.each<{ of: string; boxes: Box[]; size: [number, number]; places: Box[] }>([
  {
    of: "a box that touches no edge",
    boxes: [[50, 60, 20, 10]],
    size: [29, 19],
    places: [[5, 5, 20, 10]],
  },
  { of: "a box in the corner", boxes: [[0, 0, 20, 10]], size: [28, 18], places: [[4, 4, 20, 10]] },
  {
    of: "boxes above each other",
    boxes: [
      [0, 0, 20, 10],
      [0, 70, 20, 10],
    ],
    size: [28, 29],
    places: [
      [4, 4, 20, 10],
      [4, 15, 20, 10],
    ],
  },
  { of: "nothing", boxes: [], size: [4, 4], places: [] },
])("a crop to $of keeps a border and closes gaps", ({ boxes, size, places }) => {
  // The background must not affect the plan. For the first box the width is 4 of border, 1 of gap,
  // 20 of box and 4 of border, which makes 29.
  for (const dowhite of [false, true]) {
    const crop = planCrop(makePicture(300, 200, boxes, dowhite), dowhite, false);
    expect([crop.width, crop.height]).toEqual(size);
    expect(placesOf(crop)).toEqual(places);
  }
});

test("a colour scale stays whole, and what is narrower is centred above it", () => {
  // The scale stands in the lowest 9 of 100 rows.
  const picture = makePicture(300, 100, [
    [100, 20, 40, 30],
    [150, 93, 50, 4],
    [210, 93, 50, 4],
  ]);
  const crop = planCrop(picture, false, true);
  // The gap of 10 columns between the two parts of the scale shrinks to 4, giving 116 in all.
  const width = 8 + 4 + 50 + 4 + 50;
  expect(crop.width).toBe(width);
  // The upper view needs 5 + 40 + 4 = 49 columns. Half of the remaining 67 rounds to 34, so its
  // box starts at 39.
  expect(placesOf(crop)).toEqual([
    [Math.round((width - 49) / 2) + 5, 5, 40, 30],
    [8, 5 + 30 + 1 + 4, 50, 4],
    [62, 5 + 30 + 1 + 4, 50, 4],
  ]);
  expect(crop.height).toBe(5 + 30 + 1 + 4 + 4 + 4);

  // This is too small for a colour scale, so only its empty rows remain.
  const speck = planCrop(
    makePicture(300, 100, [
      [100, 20, 40, 30],
      [150, 93, 1, 4],
    ]),
    false,
    true,
  );
  expect(placesOf(speck)).toEqual([[5, 5, 40, 30]]);
});

// The left box covers rows 20 to 94 and so enters the lowest 9 rows. Both blocks then span rows 20
// to 96, which gives their height of 77.
test("a view that reaches down beside the colour scale stays whole", () => {
  const picture = makePicture(300, 100, [
    [100, 20, 40, 75],
    [150, 93, 50, 4],
  ]);
  const places = placesOf(planCrop(picture, false, true));
  expect(places).toEqual([
    [5, 5, 40, 77],
    [46, 5, 50, 77],
  ]);
});

test("a magnified crop is a crop of the magnified picture", () => {
  const boxes: Box[] = [
    [10, 20, 40, 30],
    [52, 20, 9, 30],
    [150, 93, 50, 4],
  ];
  const magnify = (box: Box, scale: number) => box.map((value) => scale * value) as Box;
  const large = makePicture(
    900,
    300,
    boxes.map((box) => magnify(box, 3)),
  );
  const expected = planCrop(large, false, true);
  const crop = planCrop(makePicture(300, 100, boxes), false, true, 3);
  expect([crop.width, crop.height]).toEqual([expected.width, expected.height]);
  // Block sizes are in pixels of the small picture but targets are already magnified, so only
  // width and height are multiplied.
  const magnified = placesOf(crop).map(([x, y, w, h]) => [x, y, 3 * w, 3 * h]);
  expect(magnified).toEqual(placesOf(expected));
});

// A width of 40,000 exceeds 32,767, the largest signed 16-bit number. The box fills every column,
// so the extra 800 are border.
test("pictures may be wider than 16 bits can count", () => {
  const width = 40_000;
  const crop = planCrop(makePicture(width, 2, [[0, 0, width, 1]]), false, false);
  expect(crop.width).toBe(width + 800);
});
