/*
 * Checks the mapping between the voxels of two images against marks in stored heads and against
 * small boxes with known headers. The boxes are written to NIfTI bytes and parsed again, so what
 * counts is what the reader makes of a header. Together the tests reach all three bases of a
 * mapping: places from both headers, a common grid, and centres when a header gives no usable
 * place.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import type { Vec3 } from "../core/types.js";
import { QivWebImage } from "./qivweb_image.js";
import { mapVoxels } from "./voxelmapping.js";

/**
 * A head with three marks, stored in five orders, grids and tilts. The files were written with
 * NiBabel, and the voxels of the marks were computed with its matrices.
 */
const heads = "test/fixtures/heads";
type Marks = Record<"nose" | "leftear" | "crown", Vec3>;
const voxelsOfMarks = JSON.parse(readFileSync(`${heads}/voxels.json`, "utf8")) as Record<
  string,
  Marks
>;
/**
 * Each mark has its own intensity, so a voxel can be recognised even where its index is not known
 * in advance.
 */
const valuesOfMarks = { nose: 250, leftear: 200, crown: 150 };

function loadHead(name: string, order = "None"): QivWebImage {
  const image = new QivWebImage();
  const packed = readFileSync(`${heads}/${name}.nii.gz`);
  image.parseNII(gunzipSync(packed), order);
  return image;
}

/** A box of 1 mm voxels that begins at `first`, and what a header may say besides. */
function makeBox(counts: number[], first: number[], fields: object = {}): QivWebImage {
  const image = new QivWebImage();
  image.createImage({ type: "uchar", dimensions: counts, orientation: "RAS" });
  const { struct } = image.getHeader();
  // The fourth number of each row is the offset in millimetres. `fields` is assigned afterwards
  // and may replace whole rows.
  [struct.srow_x, struct.srow_y, struct.srow_z].forEach((row, axis) => (row[3] = first[axis]));
  Object.assign(struct, fields);
  const stored = new QivWebImage();
  stored.parseNII(image.serializeToNII(), "None");
  return stored;
}

test.each(Object.keys(voxelsOfMarks))("what %s shows lies at the same place in all", (name) => {
  for (const [other, marks] of Object.entries(voxelsOfMarks)) {
    // Each head is also paired with itself.
    const mapping = mapVoxels(loadHead(name), loadHead(other));
    for (const mark of ["nose", "leftear", "crown"] as const) {
      const found = mapping.map(voxelsOfMarks[name][mark]);
      found.forEach((index, axis) => expect(index).toBeCloseTo(marks[mark][axis], 2));
      const back = mapping.inverse().map(marks[mark]);
      back.forEach((i, axis) => expect(i).toBeCloseTo(voxelsOfMarks[name][mark][axis], 2));

      const [size, otherSize] = [mapping.from, mapping.to].map((image) => image.getSpacing());
      const place = [0, 0, 0];
      // The transformation counts millimetres from the centre of the first voxel along the voxel
      // axes, so an index only has to be multiplied by the spacing.
      const mm = voxelsOfMarks[name][mark].map((index, axis) => index * size[axis]);
      mapping.toTransformation().transformPoint(mm, place);
      place.forEach((mm, axis) => expect(mm / otherSize[axis]).toBeCloseTo(marks[mark][axis], 2));
    }
    // The listed voxels hold for the stored order only. Once the other head is reordered on
    // loading, the intensity at the mapped voxel has to identify the mark.
    for (const order of ["RAS", "LPS", "LAS"]) {
      const turned = mapVoxels(loadHead(name), loadHead(other, order));
      for (const mark of ["nose", "leftear", "crown"] as const) {
        const voxel = turned.voxelAt(voxelsOfMarks[name][mark])!;
        expect(turned.to.getVoxel(voxel)).toBe(valuesOfMarks[mark]);
      }
    }
  }
});

/** A quarter turn about the vertical axis, and 5 mm to the right. */
const quarterTurn = { qform_code: 1, quatern_d: Math.SQRT1_2, qoffset_x: 5 };

test("the matrix says where an image lies, and the quaternion in which order it is turned", () => {
  const image = makeBox([20, 20, 20], [0, 0, 0]);
  const registered = makeBox([12, 14, 16], [3, 2, 1], quarterTurn);
  expect(registered.getOrientationName()).toBe("ALS");
  // The rows of the matrix still hold no turn, so only the offset counts: 10 − 3, 10 − 2 and 10 −
  // 1. The quaternion shows in the name "ALS" alone.
  expect(mapVoxels(image, registered).map([10, 10, 10])).toEqual([7, 8, 9]);

  const turned = new QivWebImage();
  turned.parseNII(registered.serializeToNII(), "RAS");
  // Saving and loading once more shows that the reordered header still describes the same place.
  const again = new QivWebImage();
  again.parseNII(turned.serializeToNII(), "None");
  for (const loaded of [turned, again]) {
    expect(loaded.getOrientationName()).toBe("RAS");
    // i runs along the old j, backwards, and j along the old i.
    expect(mapVoxels(image, loaded).voxelAt([10, 10, 10])).toEqual([13 - 8, 7, 9]);
  }
});

test("without a place in one header the centres lie together, however we turned the voxels", () => {
  const image = makeBox([20, 30, 40], [-50, 8, 3]);
  const unplaced = { sform_code: 0, pixdim: [1, 2, 2, 2, 1, 1, 1, 1] };
  // Two equal rows make the determinant zero. Such a matrix cannot be inverted, so it has to count
  // as no place.
  const flat = { srow_x: [1, 1, 1, 0], srow_y: [1, 1, 1, 0] };
  const nowhere = makeBox([10, 15, 30], [0, 0, 0], unplaced);
  // The offset of −50 mm plays no part. Along i the scale is 1/2 and the centres are 9.5 and 4.5,
  // so index 0 lands on 4.5 − 4.75 = −0.25.
  expect(mapVoxels(image, nowhere).map([0, 1, 19.5])).toEqual([-0.25, 0.25, 14.5]);
  const reordered = new QivWebImage();
  reordered.parseNII(nowhere.serializeToNII(), "LPS");
  const saved = new QivWebImage();
  saved.parseNII(reordered.serializeToNII(), "None");
  const copied = new QivWebImage();
  copied.cloneImage(saved);
  for (const turned of [reordered, saved, copied]) {
    for (const [from, voxel] of [
      [image, [0, 1, 19.5]],
      [nowhere, [-0.25, 0.25, 14.5]],
    ] as const) {
      const mapping = mapVoxels(from, turned);
      expect(mapping.basis).toBe("centres");
      // Turning to "LPS" reverses i and j: 9 + 0.25 = 9.25 and 14 − 0.25 = 13.75. Matching the
      // axes by their order alone would leave the old numbers and swap left and right.
      expect(mapping.map(voxel)).toEqual([9.25, 13.75, 14.5]);
      expect(mapVoxels(turned, from).map([9.25, 13.75, 14.5])).toEqual(voxel);
    }
  }
  expect(mapVoxels(image, makeBox([20, 30, 40], [0, 0, 0], flat)).basis).toBe("centres");
});

test.each([
  { moved: 0.4, basis: "grid", voxel: [3, 4, 5] },
  { moved: 0.6, basis: "headers", voxel: [2, 4, 5] },
  { moved: 30, basis: "headers", voxel: null },
])("an overlay that lies $moved voxels aside", ({ moved, basis, voxel }) => {
  // A shift of 0.4 stays within the half voxel that still counts as a common grid, so the index is
  // kept. With 0.6 the place is 3 − 0.6 = 2.4, which lies in voxel 2. With 30 it is −27, outside
  // the image.
  const mapping = mapVoxels(makeBox([20, 20, 20], [0, 0, 0]), makeBox([20, 20, 20], [moved, 0, 0]));
  expect(mapping.basis).toBe(basis);
  expect(mapping.voxelAt([3, 4, 5])).toEqual(voxel);
  // In these three cases the voxel is null just when the boxes lie apart; in general a voxel can
  // also miss an image that overlaps.
  expect(mapping.doImagesMeet()).toBe(voxel !== null);
});
