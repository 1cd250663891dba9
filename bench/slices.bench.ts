import { expect, test } from "vitest";
import * as util from "../src/core/qiv_util.js";
import type { Plane } from "../src/core/types.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { QivImageSlicer } from "../src/legacy/qiv_imageslicer.js";
import { measureInTurns } from "./measure.js";

const size = 512;

test.each([
  { type: "short", promised: 2 },
  { type: "float", promised: 4 },
])("slices of $type voxels", async ({ type, promised }) => {
  const image = new QivWebImage();
  image.createImage({ type, dimensions: [size, size, size] });
  const { voxels } = image;
  for (let i = 0; i < voxels.length; i++) voxels[i] = (i * 7919) % 1000;

  // A new mapping each time, as when someone moves a slider.
  const color = (plane: Plane) => {
    const slicer = new QivImageSlicer(image, { plane });
    return () => slicer.getslice(size / 2, 0, util.mapoverlayfactory(100, 900, 200));
  };
  const figures = await measureInTurns(4 * size ** 2, {
    [`colour an XY slice, 512² ${type}`]: color(2),
    [`colour an XZ slice, 512² ${type}`]: color(1),
    [`colour a YZ slice, 512² ${type}`]: color(0),
  });
  for (const { milliseconds } of Object.values(figures)) {
    expect(milliseconds).toBeLessThanOrEqual(promised);
  }
});
