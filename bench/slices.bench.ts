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

  const [yz, xz, xy] = ([0, 1, 2] as Plane[]).map((plane) => new QivImageSlicer(image, { plane }));
  const paint = (slicer: QivImageSlicer, colors: util.ColorMapperFunction) =>
    slicer.getslice(size / 2, 0, colors);
  const colors = util.mapoverlayfactory(100, 900, 200);
  const figures = await measureInTurns(4 * size ** 2, {
    [`colour an XY slice, 512² ${type}`]: () => paint(xy, colors),
    [`colour an XZ slice, 512² ${type}`]: () => paint(xz, colors),
    [`colour a YZ slice, 512² ${type}`]: () => paint(yz, colors),
    [`the three with new colours, 512² ${type}`]: () => {
      const newColors = util.mapoverlayfactory(100, 900, 200);
      for (const slicer of [xy, xz, yz]) paint(slicer, newColors);
    },
  });
  const [all, ...each] = Object.values(figures)
    .map((figure) => figure.milliseconds)
    .toReversed();
  for (const milliseconds of each) expect(milliseconds).toBeLessThanOrEqual(promised);
  expect(all).toBeLessThanOrEqual(3 * promised);
});
