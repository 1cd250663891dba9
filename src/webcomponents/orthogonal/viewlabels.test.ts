/*
 * Runs labelSlices on views built by viewportsOf and makeSquare, with slice names taken from an
 * image whose voxel axes are set by hand. A sweep over canvas sizes, shares of the width and
 * display modes checks that labels exist and stay within their view. Two further tests check the
 * exact texts: the letters around a slice for several storage orders, and what is left on a small
 * view.
 */
import { expect, test } from "vitest";
import type { Plane, Vec3 } from "../../core/types.js";
import { placeVoxels, type Rows } from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { nameSlice } from "../viewer/anatomy.js";
import { displayModeNames, makeSquare, viewportsOf, type PlacedViewport } from "./displaymodes.js";
import { labelSlices } from "./viewlabels.js";

/** Names the middle slices of an image. `invaxis` has the patient's axis for each voxel axis. */
function slicesAlong(invaxis: Vec3) {
  const image = new QivWebImage();
  image.createImage({});
  // Each row belongs to one patient axis and has its 1 in the column of the voxel axis that runs
  // along it; the last column is a zero offset. For [1, 2, 0] the rows start 0 0 1, 1 0 0 and 0 1
  // 0.
  const rows = [0, 1, 2].map((world) => [...invaxis.map((axis) => Number(axis === world)), 0]);
  placeVoxels(image.internal, rows as Rows);
  return ([0, 1, 2] as const).map((plane) => nameSlice(image, plane, 5));
}

const upright = slicesAlong([0, 1, 2]);
/**
 * Fills the slots of the other planes, so that the view under test keeps the index of its slice
 * name.
 */
const nowhere = { x0: 0, y0: 0, x1: 0, y1: 0, shiftx: 0, shifty: 0, old: {} } as PlacedViewport;

test.each([
  { width: 700, height: 713 },
  { width: 1100, height: 810 },
  { width: 1620, height: 810 },
  { width: 1620, height: 510 },
  { width: 3140, height: 1210 },
])("on $width × $height pixels all slices name left and right, in their own place", (canvas) => {
  const shares = [
    [0, 1],
    [0, 0.5],
    [0.5, 0.5],
  ];
  // Collects every failing combination by name, so one run reports them all instead of stopping at
  // the first.
  const wrong = shares.flatMap((share) =>
    displayModeNames.flatMap((name, mode) =>
      ([0, 1, 2] as const)
        .filter((plane) => {
          const view = makeSquare(viewportsOf(mode, share)[plane], canvas);
          const isParked = view.old.x1 - view.old.x0 <= 0.011;
          const views = [nowhere, nowhere, nowhere].with(plane, view);
          const labels = labelSlices(views, canvas, upright, 18);
          const places = labels.map(({ x }) => x);
          // Labels may reach a little into the gap between two views.
          const gap = 3;
          const { x0, x1 } = view.old;
          // Without labels, min gives Infinity and max gives -Infinity, so an empty view never
          // counts as strayed.
          const isStrayed =
            Math.min(...places) < x0 * canvas.width - gap ||
            Math.max(...places) > x1 * canvas.width + gap;
          // The comparison with 2 is evaluated first: a shown view fails with fewer than two
          // labels, a parked one with two or more.
          return isStrayed || labels.length >= 2 === isParked;
        })
        .map((plane) => `${name} in ${share.join()}, plane ${plane}`),
    ),
  );
  expect(wrong).toEqual([]);
});

test.each<{ stored: string; invaxis: Vec3; plane: Plane; name: string; around: string }>([
  { stored: "axial", invaxis: [0, 1, 2], plane: 2, name: "Axial-ij", around: "RLAP" },
  { stored: "axial", invaxis: [0, 1, 2], plane: 1, name: "Coronal-ik", around: "RLSI" },
  { stored: "coronal", invaxis: [0, 2, 1], plane: 2, name: "Coronal-ij", around: "RLSI" },
  { stored: "sagittal", invaxis: [1, 2, 0], plane: 2, name: "Sagittal-ij", around: "APSI" },
  { stored: "sagittal", invaxis: [1, 2, 0], plane: 1, name: "Axial-ik", around: "RLAP" },
])("plane $plane of $stored slices is $name with $around around", ({ invaxis, plane, ...view }) => {
  const canvas = { width: 1000, height: 800 };
  // The viewport is the same for each plane, so only the names can make a difference.
  const views = [nowhere, nowhere, nowhere].with(
    plane,
    makeSquare(viewportsOf(3, [0, 1])[2], canvas),
  );
  const labels = labelSlices(views, canvas, slicesAlong(invaxis), 18);
  const letters = labels.filter(({ text }) => text.length === 1);
  const by = (axis: "x" | "y") => [...letters].sort((a, b) => a[axis] - b[axis]);
  const [columns, rows] = [by("x"), by("y")];
  // Reads left, right, top, bottom, as y grows downwards. Index 3 is the last one only while there
  // are exactly four letters.
  const around = [columns[0], columns[3], rows[0], rows[3]].map(({ text }) => text).join("");
  expect([labels.at(-1)!.text, around]).toEqual([view.name, view.around]);
});

test("a small slice still names left and right, and a sagittal one its half of the head", () => {
  const canvas = { width: 350, height: 700 };
  const view = makeSquare(viewportsOf(0, [0, 1])[0], canvas);
  const [sagittal] = upright;
  const textsOf = (half: "L" | "") =>
    labelSlices([view], canvas, [{ ...sagittal, half }], 12).map(({ text }) => text);
  expect([textsOf("L"), textsOf("")]).toEqual([
    ["A", "P", "(L)"],
    ["A", "P"],
  ]);
});
