/*
 * Tests how an overlay is placed, blended and masked on the slices of an image with another grid.
 * The first test slices real files in every pairing and looks up known marks in the picture. The
 * others use a single row of voxels, so that each pixel's value can be worked out by hand; `look`
 * turns the painted bytes into the levels they compare.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import * as util from "../../core/qiv_util.js";
import type { Vec3 } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import { QivImageSlicer } from "./qiv_imageslicer.js";

/**
 * One head with three marks, in five files. The voxels at the marks' centres were computed with
 * NiBabel.
 */
const heads = "test/fixtures/heads";
const marks = JSON.parse(readFileSync(`${heads}/voxels.json`, "utf8")) as Record<
  string,
  Record<"nose" | "leftear" | "crown", Vec3>
>;
const values = { nose: 250, leftear: 200, crown: 150 };

function loadHead(name: string): QivWebImage {
  const image = new QivWebImage();
  image.parseNII(gunzipSync(readFileSync(`${heads}/${name}.nii.gz`)), "None");
  return image;
}

const grey = util.mapstepcolormapfactory(0, 255);

/** The red value of each pixel; −1 where the picture is transparent. */
function look(slicer: QivImageSlicer, slice: number, colors = grey) {
  const [width, height] = slicer.getslicedims();
  const bytes = slicer.getslice(slice, 0, colors) as Uint8ClampedArray;
  const levels = Array.from({ length: width * height }, (_, i) =>
    bytes[4 * i + 3] > 0 ? bytes[4 * i] : -1,
  );
  return { width, height, levels };
}

test.each(Object.keys(marks))("slices of %s show what each other head has there", (name) => {
  const image = loadHead(name);
  const counts = image.getDimensions();
  for (const other of Object.keys(marks)) {
    const overlay = mapVoxels(image, loadHead(other));
    for (const plane of [0, 1, 2] as const) {
      const slicer = new QivImageSlicer(image, { plane, overlay });
      // The picture's columns and rows follow the two remaining axes in ascending order.
      const [columns, rows] = [0, 1, 2].filter((axis) => axis !== plane);
      for (const mark of ["nose", "leftear", "crown"] as const) {
        const voxel = marks[name][mark];
        const { width, height, levels } = look(slicer, Math.round(voxel[plane]));
        // A voxel may cover several pixels, so its centre is scaled to the picture's size. With 10
        // voxels on 30 pixels, voxel 3 gives 3.5 × 3 = 10.5, which is pixel 10, the middle one of
        // its three.
        const x = Math.floor(((voxel[columns] + 0.5) * width) / counts[columns]);
        const y = Math.floor(((voxel[rows] + 0.5) * height) / counts[rows]);
        expect(levels[x + width * y]).toBe(values[mark]);
      }
    }
  }
});

function makeImage(counts: number[], spacing: number, first: number, values: number[]) {
  const image = new QivWebImage();
  const [x, y, z] = counts;
  image.createImage({
    type: "float",
    dimensions: [x, y, z],
    spacing: [spacing, spacing, spacing],
    orientation: "RAS",
  });
  // In a NIfTI header this element is the x position of the first voxel in millimetres.
  image.getHeader().struct.srow_x[3] = first;
  image.voxels.set(values);
  return image;
}

/**
 * Shows a row of an overlay with 4 mm voxels on an image with 2 mm voxels, which begins before the
 * overlay.
 */
function blendRow(values: number[], colors = grey): number[] {
  const image = makeImage([12, 1, 1], 2, -4, Array<number>(12).fill(0));
  const overlay = mapVoxels(image, makeImage([values.length, 1, 1], 4, 0, values));
  const slicer = new QivImageSlicer(image, { overlay });
  slicer.setBlending(true);
  return look(slicer, 0, colors).levels;
}

test("values are blended between the overlay's voxels, up to its border", () => {
  // The image's voxels lie at −4, −2, 0 mm and so on, the overlay's at 0, 4, 8 and 12. The one at
  // 2 mm gets (0 + 100) / 2 = 50. The border at −2 mm still belongs to the overlay, the one at 14
  // mm does not.
  expect(blendRow([0, 100, 200, 40])).toEqual([-1, 0, 0, 50, 100, 150, 200, 120, 40, -1, -1, -1]);
  // Some maps have NaN outside the brain.
  const withGap = blendRow([80, 160, NaN, 40]);
  // At 6 and 10 mm, halfway to the gap, the lower neighbour decides: 160 on one side, NaN on the
  // other.
  expect(withGap).toEqual([-1, 80, 80, 120, 160, 160, -1, -1, 40, -1, -1, -1]);
});

test("a cluster that shows takes its blended edge along, and the others are gone", () => {
  const colors = (voxels?: number[]) =>
    util.mapoverlayfactory(50, 255, 255, 3, false, voxels && Float32Array.from(voxels));
  const all = blendRow([200, 0, 0, 200], colors());
  // The pixel at 2 mm has the blended value 100 and touches the first cluster's voxel, so it
  // stays. The one at 10 mm has 100 too, but both voxels around it are 0 in the mask.
  const first = blendRow([200, 0, 0, 200], colors([200, 0, 0, 0]));
  const shown = (levels: number[]) => levels.map((level) => (level < 0 ? "." : "x")).join("");
  expect([all, first].map(shown)).toEqual([".xxx...xx...", ".xxx........"]);
});
