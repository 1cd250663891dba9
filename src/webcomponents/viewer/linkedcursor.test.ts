import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import type { Vec3 } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import { followCursor, followPlane } from "./linkedcursor.js";

function loadHead(name: string, order = "None", isPlaced = true): QivWebImage {
  const file = new Uint8Array(gunzipSync(readFileSync(`test/fixtures/heads/${name}.nii.gz`)));
  // These bytes are the codes of both matrices. With 0 there, the header tells no place.
  if (!isPlaced) file.fill(0, 252, 256);
  const image = new QivWebImage();
  image.parseNII(file, order);
  return image;
}

/** The value at a place in millimetres from the first voxel. */
function valueAt(image: QivWebImage, mm: Vec3): number {
  const spacing = image.getSpacing();
  return image.getVoxel(mm.map((place, axis) => Math.round(place / spacing[axis])));
}

const away: Vec3 = [0, 0, 0];

test("a cursor follows another one, however both heads were scanned and stored", () => {
  const [upright, tilted] = ["ras", "sagittal"].map((name) => loadHead(name));
  // The nose, in voxels of 3 mm.
  const nose: Vec3 = [3 * 14, 3 * 34, 3 * 16];
  const there = followCursor(nose, away, mapVoxels(upright, tilted));
  expect(valueAt(tilted, there)).toBe(250);
  followCursor(there, away, mapVoxels(tilted, upright)).forEach((mm, axis) =>
    expect(mm).toBeCloseTo(nose[axis]),
  );

  // If the headers tell no place, the orientation in which the voxels were read decides.
  const stored = loadHead("ras", "None", false);
  for (const order of ["LPS", "LAS"]) {
    const turned = loadHead("ras", order, false);
    expect(valueAt(turned, followCursor(nose, away, mapVoxels(stored, turned)))).toBe(250);
  }

  // The cursor stays if it is already in the right coarse voxel, or if the images don't overlap.
  const coarse = loadHead("las");
  const nearby = followCursor(nose, away, mapVoxels(upright, coarse)).map((mm) => mm + 0.3) as Vec3;
  const back = followCursor([4 * 11, 4 * 26, 3 * 15], nose, mapVoxels(coarse, upright));
  expect(back).toEqual(nose);
  expect(followCursor([4 * 11, 4 * 22, 3 * 15], nose, mapVoxels(coarse, upright))).not.toEqual(
    nose,
  );
  coarse.getHeader().struct.srow_x[3] += 1000;
  expect(followCursor(nose, nearby, mapVoxels(upright, coarse))).toEqual(nearby);
});

test("the plane of one image leads to the plane of the other that shows the same slice", () => {
  const [axial, sagittal] = ["ras", "sagittal"].map((name) => loadHead(name));
  expect(
    ([-1, 0, 1, 2, 3] as const).map((plane) => followPlane(plane, mapVoxels(axial, sagittal))),
  ).toEqual([-1, 2, 0, 1, 3]);
});
