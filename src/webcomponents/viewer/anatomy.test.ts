/*
 * Checks the half of the head and the side letters that `nameSlice` derives from an image's
 * matrix. Each case builds its own image with `makeHead`, so only the rows, and the axis that runs
 * between left and right, decide the outcome. The last test changes its image halfway, so its two
 * expectations depend on their order.
 */
import { expect, test } from "vitest";
import type { Plane } from "../../core/types.js";
import { markPlaceUnknown, placeVoxels, type Rows } from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { nameSlice } from "./anatomy.js";

/**
 * Makes an image of 100 voxels of 2 mm along each axis. `rows` is the matrix from voxel indices to
 * millimetres.
 */
function makeHead(rows: Rows): QivWebImage {
  const image = new QivWebImage();
  image.createImage({ type: "uchar", dimensions: [100, 100, 100], spacing: [2, 2, 2] });
  placeVoxels(image.internal, rows);
  return image;
}

const toFront = [0, 2, 0, -100];
const up = [0, 0, 2, -100];

test.each<{ of: string; rows: Rows; plane?: Plane; halves: string[] }>([
  {
    of: "from left to right",
    rows: [[2, 0, 0, -99], toFront, up],
    halves: ["L", "L", "", "R", "R"],
  },
  {
    of: "from right to left",
    rows: [[-2, 0, 0, 99], toFront, up],
    halves: ["R", "R", "", "L", "L"],
  },
  {
    of: "from right to left along the last axis",
    rows: [
      [0, 0, -2, 99],
      [2, 0, 0, -100],
      [0, 2, 0, -100],
    ],
    plane: 2,
    halves: ["R", "R", "", "L", "L"],
  },
  {
    of: "from left to right with the image's middle 30 mm beside that of the head",
    rows: [[2, 0, 0, -69], toFront, up],
    halves: ["L", "", "", "R", "R"],
  },
  {
    of: "through only one half of the head",
    rows: [[2, 0, 0, 0], toFront, up],
    halves: ["", "", "", "", ""],
  },
])("sagittal slices $of name their half where it is certain", ({ rows, plane = 0, halves }) => {
  const image = makeHead(rows);
  // A half needs more than 10 mm (a twentieth of the 200 mm width) beyond both the origin and the
  // image's middle. With the offset -69 the middle is at 30 mm, so slice 30 at -9 mm and slice 48
  // at 27 mm get none, while slice 80 at 91 mm is "R".
  expect([0, 30, 48, 80, 99].map((index) => nameSlice(image, plane, index).half)).toEqual(halves);
  const others = ([0, 1, 2] as const).filter((other) => other !== plane);
  expect(others.map((other) => nameSlice(image, other, 10).half)).toEqual(["", ""]);
});

test("sides that the header doesn't tell get a question mark", () => {
  const image = makeHead([[2, 0, 0, -99], toFront, up]);
  const describe = () =>
    ([0, 1, 2] as const).map((plane) => {
      const { letters, half } = nameSlice(image, plane, 10);
      return letters.join("") + half;
    });
  // Slice 10 lies at 2 * 10 - 99 = -79 mm, hence the final "L" of the sagittal entry.
  expect(describe()).toEqual(["APSIL", "RLSI", "RLAP"]);
  markPlaceUnknown(image.getHeader().struct);
  expect(describe()).toEqual(["APSI", "R?L?SI", "R?L?AP"]);
});
