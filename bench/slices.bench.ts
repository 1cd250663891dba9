/*
 * Times how slices of 512³ volumes are turned into colours, in each of the three planes and with a
 * tilted overlay. Each call of `paint` takes one slicer through the same 32 slices and drops the
 * pictures. `measureInTurns` gives figures for each named case, which are then held against the
 * limits.
 */
import { test } from "vitest";
import * as util from "../src/core/qiv_util.js";
import type { Plane } from "../src/core/types.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { mapVoxels } from "../src/dataobjects/voxelmapping.js";
import { QivImageSlicer, type SlicerOptions } from "../src/algorithms/slices/qiv_imageslicer.js";
import { measureInTurns, tellIfSlow } from "./measure.js";

const size = 512;
const colors = util.mapoverlayfactory(100, 900, 200);

function makeImage(type: string): QivWebImage {
  const image = new QivWebImage();
  image.createImage({ type, dimensions: [size, size, size], orientation: "RAS" });
  const { voxels } = image;
  for (let i = 0; i < voxels.length; i++) voxels[i] = (i * 7919) % 1000;
  return image;
}

/**
 * `plane` comes after the spread, so it wins over one in the options. The first test relies on the
 * order YZ, XZ, XY when it takes the array apart.
 */
function slicersOf(image: QivWebImage, options: SlicerOptions = {}): QivImageSlicer[] {
  return ([0, 1, 2] as Plane[]).map((plane) => new QivImageSlicer(image, { ...options, plane }));
}

/** Slices from all over the image. A single slice would stay in the processor's cache. */
const slices = Array.from({ length: 32 }, (_, n) => (n * size) / 32);
const bytes = slices.length * 4 * size ** 2;

function paint(slicer: QivImageSlicer, mapper = colors): void {
  for (const slice of slices) slicer.getslice(slice, 0, mapper);
}

test.each([
  { type: "short", promised: 50 },
  { type: "float", promised: 130 },
])("slices of $type voxels", async ({ type, promised }) => {
  const [yz, xz, xy] = slicersOf(makeImage(type));
  const figures = await measureInTurns(bytes, {
    [`colour XY slices, 512² ${type}`]: () => paint(xy),
    [`colour XZ slices, 512² ${type}`]: () => paint(xz),
    [`colour YZ slices, 512² ${type}`]: () => paint(yz),
    [`the three with new colours, 512² ${type}`]: () => {
      const newColors = util.mapoverlayfactory(100, 900, 200);
      for (const slicer of [xy, xz, yz]) paint(slicer, newColors);
    },
  });
  // The figures keep the order in which the cases are written, so after reversing, the one with
  // new colours comes first and the single planes follow. A case added at the end would take its
  // place.
  const [all, ...each] = Object.values(figures)
    .map((figure) => figure.copies)
    .toReversed();
  tellIfSlow("copies for the slowest plane", Math.max(...each), promised);
  // `bytes` counts the slices of one plane, though this case paints three. Together they get twice
  // the limit of a single plane, 100 copies for short voxels.
  tellIfSlow("copies for new colours", all, 2 * promised);
});

test("slices of an overlay that lies tilted in its image", async () => {
  const [image, overlay] = [makeImage("short"), makeImage("float")];
  const { struct } = overlay.getHeader();
  struct.srow_x = [0.98, 0.17, 0.1, 3];
  struct.srow_y = [-0.17, 0.98, 0.1, 5];
  struct.srow_z = [-0.1, -0.1, 0.99, 7];
  const slicers = slicersOf(image, { overlay: mapVoxels(image, overlay) });
  const paintAll = (isBlended: boolean) => () => {
    for (const slicer of slicers) {
      // Both cases share these slicers, so each run must set its own blending before it paints.
      slicer.setBlending(isBlended);
      paint(slicer);
    }
  };
  const figures = await measureInTurns(3 * bytes, {
    nearest: paintAll(false),
    blended: paintAll(true),
  });
  tellIfSlow("copies for nearest voxels", figures.nearest.copies, 220);
  tellIfSlow("copies for blended voxels", figures.blended.copies, 300);
});
