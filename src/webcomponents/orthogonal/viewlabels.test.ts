import { expect, test } from "vitest";
import type { Plane, Vec3 } from "../../core/types.js";
import { displayModeNames, makeSquare, viewportsOf } from "./displaymodes.js";
import { hasLabels, labelSlice } from "./viewlabels.js";

test.each([
  { width: 1100, height: 810 },
  { width: 1620, height: 810 },
  { width: 1620, height: 510 },
  { width: 3140, height: 1210 },
])("on $width × $height pixels no label stands in the place of another view", (canvas) => {
  const shares = [
    [0, 1],
    [0, 0.5],
    [0.5, 0.5],
  ];
  const strayed = shares.flatMap((share) =>
    displayModeNames.flatMap((name, mode) =>
      viewportsOf(mode, share)
        .slice(0, 3)
        .map((place) => makeSquare(place, canvas))
        .filter((view) => hasLabels(view, canvas))
        .filter((view) => {
          const places = labelSlice(view, canvas, 2, [0, 1, 2], 18).map(({ x }) => x);
          // Views stand a little apart.
          const gap = 3;
          const { x0, x1 } = view.old;
          return (
            Math.min(...places) < x0 * canvas.width - gap ||
            Math.max(...places) > x1 * canvas.width + gap
          );
        })
        .map(() => `${name} in ${share.join()}`),
    ),
  );
  expect(strayed).toEqual([]);
});

test.each<{ stored: string; invaxis: Vec3; plane: Plane; name: string; around: string }>([
  { stored: "axial", invaxis: [0, 1, 2], plane: 2, name: "Axial-ij", around: "RLAP" },
  { stored: "axial", invaxis: [0, 1, 2], plane: 1, name: "Coronal-ik", around: "RLSI" },
  { stored: "coronal", invaxis: [0, 2, 1], plane: 2, name: "Coronal-ij", around: "RLSI" },
  { stored: "sagittal", invaxis: [1, 2, 0], plane: 2, name: "Sagittal-ij", around: "APSI" },
  { stored: "sagittal", invaxis: [1, 2, 0], plane: 1, name: "Axial-ik", around: "RLAP" },
])("plane $plane of $stored slices is $name with $around around", ({ invaxis, plane, ...view }) => {
  const canvas = { width: 1000, height: 800 };
  const place = makeSquare(viewportsOf(3, [0, 1])[2], canvas);
  const labels = labelSlice(place, canvas, plane, invaxis, 18);
  const letters = labels.filter(({ text }) => text.length === 1);
  const by = (axis: "x" | "y") => [...letters].sort((a, b) => a[axis] - b[axis]);
  const [columns, rows] = [by("x"), by("y")];
  const around = [columns[0], columns[3], rows[0], rows[3]].map(({ text }) => text).join("");
  expect([labels.at(-1)!.text, around]).toEqual([view.name, view.around]);
});
