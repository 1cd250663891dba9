/*
 * Checks the cursor's text and the voxel lookup against images whose values encode their own
 * indices. A wrong voxel or frame therefore shows up as a wrong number in the text.
 */
import { expect, test } from "vitest";
import type { Vec3 } from "../../core/types.js";
import { describeCursor, nearestVoxel, type Cursor } from "./cursorreadout.js";

/** Makes an image in which the value of each voxel tells its indices. */
function makeImage(dimensions: number[], factor = 1) {
  return {
    dimensions,
    // Voxel (3,2,1) in frame 3 gives 3 + 20 + 100 + 3000 = 3123, before the factor.
    getVoxel: ([i, j, k, frame]: Cursor) => factor * (i + 10 * j + 100 * k + 1000 * frame),
  };
}

test.each([
  { of: "one frame", frames: 1, over: null, text: " Img (3,2,1) =123" },
  { of: "four frames", frames: 4, over: null, text: " Img (3,2,1,3) =3123" },
  { of: "an overlay on its grid", frames: 1, over: [9, 9, 9, 1], text: " =123, Ovr:15.38" },
  {
    of: "an overlay with more frames",
    frames: 1,
    over: [9, 9, 9, 8],
    text: " =123, Ovr: (3,2,1,5)=640.38",
  },
  {
    of: "an overlay on another grid",
    frames: 1,
    over: [9, 9, 9, 1],
    at: [1, 1, 0] as Vec3,
    text: " =123, Ovr: (1,1,0)=1.38",
  },
  {
    of: "an overlay that ends before the cursor",
    frames: 1,
    over: [9, 9, 9, 1],
    at: null,
    text: "(3,2,1) =123",
  },
  {
    of: "an overlay with tiny values",
    frames: 1,
    over: [9, 9, 9, 1],
    factor: 0.00001,
    text: ", Ovr:0.0012",
  },
])("the read-out of $of", ({ frames, over, factor = 0.125, at = [3, 2, 1] as Vec3, text }) => {
  const overlay = over && makeImage(over, factor);
  // Frame 5 is past the end of most of these images, so it is cut to their last one. A null `at`
  // stays null, as defaults replace only undefined.
  const read = describeCursor(makeImage([9, 9, 9, frames]), [3, 2, 1, 5], overlay, at);
  expect(read.endsWith(text)).toBe(true);
});

test("each place leads to the nearest voxel of the image, even from outside", () => {
  expect(nearestVoxel([10.5, 3, 4], [1, 1, 1], [20, 20, 20])).toEqual([11, 3, 4]);
  // Here -3 rises to 0, 500 drops to 29, and 2.9 / 2 = 1.45 rounds to 1.
  expect(nearestVoxel([-3, 500, 2.9], [1, 1, 2], [20, 30, 20])).toEqual([0, 29, 1]);
});
