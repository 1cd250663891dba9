/*
 * Checks that landmarks stay on the same spots of a head when another image of it is shown, and
 * after a set is saved and read again. Expected places come from voxel indices in a JSON file,
 * turned into millimetres with the spacing of each image. The tests then move the points with
 * `followHead` or `placeInImage` and compare them with those marks, or with the voxel values found
 * there.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { QivImageSlicer } from "../../algorithms/slices/qiv_imageslicer.js";
import type { Vec3 } from "../../core/types.js";
import { LandmarkSet } from "../../dataobjects/qiv_landmarks.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import { followHead, placeInImage } from "./pointplaces.js";

/**
 * The folder with one head in five files. `voxels.json` tells at which voxels NiBabel finds its
 * marks.
 */
const heads = "test/fixtures/heads";
const voxels = JSON.parse(readFileSync(`${heads}/voxels.json`, "utf8")) as Record<
  string,
  Record<string, Vec3>
>;
const names = Object.keys(voxels);

function loadHead(name: string, order = "None", forget = false): QivWebImage {
  const file = new Uint8Array(gunzipSync(readFileSync(`${heads}/${name}.nii.gz`)));
  // Clears the codes of both matrices, without which a header tells no place.
  if (forget) file.fill(0, 252, 256);
  const image = new QivWebImage();
  image.parseNII(file, order);
  return image;
}

function marksIn(name: string): Vec3[] {
  const spacing = loadHead(name).getSpacing();
  // A place is the voxel index times the spacing, so index 10 at 2 mm gives 20 mm. The marks must
  // be listed in the same order for each file, since points are compared by position.
  return Object.values(voxels[name]).map(
    (voxel) => voxel.map((index, axis) => index * spacing[axis]) as Vec3,
  );
}

function expectClose(points: Vec3[], expected: Vec3[]): void {
  // The loop below runs over `points` alone, so a missing point would go unnoticed without this
  // check.
  expect(points.length).toBe(expected.length);
  points.flat().forEach((mm, i) => expect(mm).toBeCloseTo(expected.flat()[i], 1));
}

test("points and undone ones stay on their marks, whichever file shows the head", () => {
  const set = new LandmarkSet(20);
  const [nose, ear, crown] = marksIn(names[0]);
  for (const point of [nose, ear, crown]) set.addpoint(point);
  // These three edits leave two points, both on the nose. Undoing them must bring back nose, ear
  // and crown.
  set.movepoint(1, nose);
  set.deletepoint(2);
  set.renamepoint(0, "Nose");
  let shown = loadHead(names[0]);
  // Each image takes over from the one before, so the points pass through a chain of conversions
  // and return to the first file on the way.
  for (const name of [...names.slice(1), names[0], names[3]]) {
    const image = loadHead(name);
    followHead(set, mapVoxels(shown, image));
    shown = image;
    for (let i = 0; i < 3; i++) set.undo();
    const marks = marksIn(name);
    expectClose(set.points, marks);
    for (let i = 0; i < 3; i++) set.redo();
    expectClose(set.points, [marks[0], marks[0]]);
  }
});

test("a saved set finds its marks in every file of the head, and in the same one without a place", () => {
  for (const name of names) {
    for (const forget of [false, true]) {
      const set = new LandmarkSet();
      for (const point of marksIn(name)) set.addpoint(point);
      placeInImage(set, loadHead(name, "None", forget));
      const read = () => {
        const copy = new LandmarkSet();
        copy.deserialize(set.serialize(), "marks.ljson");
        return copy;
      };
      // Without a place in the header, points can't be matched to another file, so only the same
      // file is tried.
      for (const other of forget ? [] : names) {
        const copy = read();
        placeInImage(copy, loadHead(other));
        expectClose(copy.points, marksIn(other));
      }
      for (const order of ["LPS", "RAS", "LAS", "None"]) {
        // `placeInImage` changes the set it gets, so each order starts from a fresh copy.
        const copy = read();
        const image = loadHead(name, order, forget);
        placeInImage(copy, image);
        const spacing = image.getSpacing();
        const values = copy.points.map((point) =>
          image.getVoxel(point.map((mm, axis) => Math.round(mm / spacing[axis]))),
        );
        expect(values, `${name} in ${order}`).toEqual([250, 200, 150]);
      }
    }
  }
});

test("points and slices keep their places between voxels of less than a micrometre", () => {
  const stack = new QivWebImage();
  stack.createImage({ dimensions: [30, 20, 10], spacing: [0.0003, 0.0003, 0.0007] });
  const turned = new QivWebImage();
  turned.parseNII(stack.serializeToNII(), "LPS");
  const set = new LandmarkSet();
  set.addpoint([0.0003, 0.0006, 0.0021]);
  followHead(set, mapVoxels(stack, turned));
  // The point lies at voxel (1, 2, 3). Turning flips the first two axes: 29 - 1 = 28 and 19 - 2 =
  // 17, times 0.0003 gives 0.0084 and 0.0051.
  set.points[0].forEach((mm, axis) => expect(mm).toBeCloseTo([0.0084, 0.0051, 0.0021][axis], 5));
  const slicer = new QivImageSlicer(turned);
  slicer.getslice(3);
  expect(slicer.getsliceoffset()[2]).toBeCloseTo(0.0021, 5);
});
