/*
 * Checks how intensities become bytes and how a crop becomes fractions of each axis, with
 * `chooseByteMapping` and `makeVolumeBytes` run together.
 */
import { expect, test } from "vitest";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { chooseByteMapping, cropBounds, makeVolumeBytes } from "./volumebytes.js";

// In the overlay case the limit is 5 and the scale 25.5, so −3 gives 51, and 0 gives 127.5, which
// rounds down to 127.
test.each([
  {
    name: "small whole numbers as they are",
    type: "uchar",
    values: [0, 7, 200],
    bytes: [0, 7, 200],
  },
  { name: "other numbers stretched", type: "float", values: [0, 7, 200], bytes: [0, 9, 255] },
  { name: "an image from its lowest", type: "short", values: [-3, 0, 5], bytes: [0, 96, 255] },
  {
    name: "an overlay around 0",
    type: "short",
    isoverlay: true,
    values: [-3, 0, 5],
    bytes: [51, 127, 255],
  },
  {
    name: "an infinite value as the largest",
    type: "float",
    values: [0, Infinity, 200],
    bytes: [0, 255, 255],
  },
  { name: "one value everywhere", type: "float", values: [4, 4, 4], bytes: [0, 0, 0] },
])("bytes of a volume: $name", ({ type, values, bytes, isoverlay = false }) => {
  const image = new QivWebImage();
  image.createImage({ type, dimensions: [3, 2, 1] });
  image.voxels.set([...values, ...values]);
  expect([...makeVolumeBytes(image, chooseByteMapping(image, isoverlay))]).toEqual([
    ...bytes,
    ...bytes,
  ]);
});

test("crops by voxel indices", () => {
  expect(cropBounds([0, 99, 0, 9, 0, 0], [100, 10, 1])).toEqual([
    [0, 0, 0],
    [1, 1, 1],
  ]);
  // Reversed ends are sorted, so 20 and 10 become 0.1 and 0.2. An axis with one voxel spans 0 to
  // 1, which avoids dividing by 0.
  expect(cropBounds([20, 10, 3, 6, 0, 0], [101, 10, 1])).toEqual([
    [0.1, 1 / 3, 0],
    [0.2, 2 / 3, 1],
  ]);
});
