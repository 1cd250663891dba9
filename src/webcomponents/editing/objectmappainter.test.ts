/*
 * Checks which voxels the brush paints, how strokes join up, what limits them, and how undo and
 * the unsaved state follow. The tests drive a real `ObjectmapPainter` through `press`, `drag` and
 * `release`, and then read the voxel array directly. `createPainter` gives each test fresh images
 * of 7 by 6 by 5 voxels, where voxel (i, j, k) has the index i + 7 * (j + 6 * k). Slices are
 * compared as rows of digits, so labels in those tests need to have one digit.
 */
import { expect, test, vi } from "vitest";
import type { Vec3 } from "../../core/types.js";
import { isUnsaved, markAsSaved } from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { ObjectmapPainter, type Brush } from "./objectmappainter.js";

// Vitest moves this call above the imports, so the real module isn't loaded by anything that the
// tests import.
vi.mock("../../coreweb/toolkit/modals.js", () => ({}));

/**
 * The defaults: label 1, a square of 3 by 3 voxels, and no limits other than that labelled voxels
 * are kept.
 */
const brush: Brush = {
  currentvalue: 1,
  brushsize: 3,
  threed: false,
  overwrite: false,
  threshold: false,
  minth: 0,
  maxth: 0,
  connect: false,
};

/**
 * Makes a painter for an image and an objectmap with two frames, of which only the first may be
 * used.
 */
function createPainter(settings: Partial<Brush> = {}, type = "short") {
  const [image, objectmap] = ["short", type].map((name) => {
    const made = new QivWebImage();
    made.createImage({ type: name, dimensions: [7, 6, 5], numframes: 2 });
    return made;
  });
  // A copy that the painter holds by reference. Tests change it between strokes to change the
  // settings, and the defaults stay intact for the next test.
  const live = { ...brush, ...settings };
  const painter = new ObjectmapPainter(objectmap, image, live);
  const labels = objectmap.voxels;
  // Counts in the whole voxel array, not only in the first frame, so that a label written too far
  // would be noticed.
  const count = (label: number) => [...labels].filter((value) => value === label).length;
  // Gives the six rows of slice k, with x running from left to right.
  const slice = (k: number) =>
    Array.from({ length: 6 }, (_, j) =>
      labels.subarray(7 * (j + 6 * k), 7 * (j + 6 * k + 1)).join(""),
    );
  return { painter, image, labels, brush: live, count, slice };
}

test("labels lie where their image does", () => {
  const { painter, image } = createPainter();
  // Changed after the painter was made, so the constructor can't have brought this value over and
  // `setimage` has to.
  image.getHeader().struct.srow_x[3] = 17;
  painter.setimage(image);
  expect(painter.objectmap.getHeader().struct.srow_x[3]).toBe(17);
});

// The reach is half the size, rounded down, so sizes 2 and 3 both give 3 by 3 voxels. At the
// corner [0, 0, 2], size 5 reaches only from 0 to 2 along x and y, which leaves 9. At [6, 3, 4] in
// plane 1, x runs from 5 to 6 and z from 3 to 4, which leaves 4. Plane 3 matches no axis, so the
// brush is a cube there even without `threed`.
test.each([
  { brushsize: 1, x: [3, 3, 2], plane: 2, painted: 1 },
  { brushsize: 2, x: [3, 3, 2], plane: 2, painted: 9 },
  { brushsize: 3, x: [3, 3, 2], plane: 0, painted: 9 },
  { brushsize: 5, x: [0, 0, 2], plane: 2, painted: 9 },
  { brushsize: 3, x: [6, 3, 4], plane: 1, painted: 4 },
  { brushsize: 3, x: [3, 3, 2], plane: 2, threed: true, painted: 27 },
  { brushsize: 3, x: [3, 3, 2], plane: 3, painted: 27 },
] as const)("a brush of $brushsize at $x in plane $plane paints $painted voxels", (row) => {
  const { x, plane, painted, ...settings } = row;
  const { painter, count, labels } = createPainter(settings);
  painter.press([...x], plane);
  expect(count(1)).toBe(painted);
  // In plane 0 the square spans y and z. Its first voxel is (3, 2, 1), with the index 3 + 7 * (2 +
  // 6 * 1) = 59.
  if (painted === 9 && plane === 0) {
    expect(labels.findIndex(Boolean)).toBe(3 + 7 * (2 + 6));
  }
});

test("a fast stroke leaves no gaps, and stays in the slices that were on show", () => {
  const { painter, slice, count } = createPainter({ brushsize: 1 });
  painter.press([0, 0, 1], 2);
  painter.drag([6, 3, 1], 2);
  // The longest side of the move is 6, so there are six dabs after the press. Their y is 0.5, 1,
  // 1.5, 2, 2.5 and 3 before rounding, which gives 1, 1, 2, 2, 3 and 3.
  expect(slice(1)).toEqual(["1000000", "0110000", "0001100", "0000011", "0000000", "0000000"]);
  // The slice changes from 1 to 4 here, so there is a single dab at the new place: 7 + 1 voxels,
  // and none in slices 2 and 3.
  painter.drag([6, 0, 4], 2);
  expect(count(1)).toBe(8);
  expect(slice(4)[0]).toBe("0000001");
});

test("a stroke ends at the edge of the image, and goes on where it comes back", () => {
  const { painter, slice, count } = createPainter();
  // The middle lies outside, so nothing is painted, although the brush would reach row 0.
  painter.press([3, -1, 1], 2);
  painter.drag([-9, -1, 1], 2);
  painter.drag([-9, 2, 1], 2);
  expect(count(1)).toBe(0);
  // The stroke comes from x = -9, and its dabs at x = 0 and x = 1 cover columns 0 to 2. The next
  // move goes down to the last row and out of the image.
  painter.drag([1, 2, 1], 2);
  painter.drag([1, 99, 1], 2);
  painter.drag([99, 99, 1], 2);
  painter.drag([99, 4, 1], 2);
  expect(slice(1)).toEqual(["0000000", "1110000", "1110000", "1110000", "1110000", "1110000"]);
});

test("labels, intensities and their connections hold the brush back", () => {
  const { painter, image, slice, brush, labels } = createPainter({ brushsize: 5 });
  // A hook, and two voxels beside it that share no face with it.
  const bright = ["0000000", "0011100", "0010000", "0010010", "0000100", "0000000"];
  // Slice 2 starts at index 7 * 6 * 2 = 84.
  bright.forEach((row, j) =>
    [...row].forEach((value, i) => (image.voxels[84 + 7 * j + i] = +value)),
  );
  // Settings stay in force for later calls, so each call names only what changes. The undo clears
  // the slice again for the next picture.
  const paint = (x: Vec3, settings: Partial<Brush>) => {
    Object.assign(brush, settings);
    painter.press(x, 2);
    painter.release();
    const picture = slice(2);
    painter.undo();
    return picture;
  };
  const all = { threshold: true, minth: 1, maxth: 1 };
  expect(paint([3, 3, 2], all)).toEqual(bright);
  // The voxel in the middle has intensity 0, outside the bounds, so with `connect` there is
  // nothing to start from.
  expect(paint([3, 3, 2], { connect: true }).join("")).not.toContain("1");
  // The box covers x from 0 to 4. Voxel (4, 4) lies in it and is bright, but touches the hook only
  // across empty voxels, so it's left out.
  expect(paint([2, 3, 2], {}).join(" ")).toBe("0000000 0011100 0010000 0010000 0000000 0000000");
  // Bounds from 2 to 1 let no intensity through.
  expect(paint([2, 3, 2], { minth: 2 }).join("")).not.toContain("1");
  expect(paint([2, 3, 2], { connect: false, minth: 0, maxth: 0 })[1]).toBe("1100000");

  Object.assign(brush, { threshold: false, currentvalue: 7, brushsize: 1 });
  // Not released on purpose: the next press has to close this stroke as an edit of its own, or the
  // undo in `paint` would remove the 7 as well.
  painter.press([3, 3, 2], 2);
  expect(paint([3, 3, 2], { currentvalue: 2 })[3]).toBe("0007000");
  expect(paint([3, 3, 2], { overwrite: true, brushsize: 3 })[3]).toBe("0022200");
  expect(paint([3, 3, 2], { currentvalue: 0, brushsize: 1 })[3]).toBe("0000000");
  // The index of voxel (3, 3) in slice 2, as 24 = 3 + 7 * 3. The 7 is back after being painted
  // over and erased.
  expect(labels[84 + 24]).toBe(7);
});

test.each(["short", "float"])("strokes in %s labels are undone and redone one by one", (type) => {
  const { painter, brush, labels } = createPainter({ brushsize: 1, overwrite: true }, type);
  // A label from before the first stroke, which that stroke paints over. The fraction shows
  // whether undo keeps values that aren't integers.
  labels[5] = type === "float" ? 2.5 : 2;
  const states = [labels.join()];
  const stroke = (from: Vec3, to: Vec3) => {
    painter.press(from, 2);
    // The label changes during the stroke, so the way back repaints voxels within the same edit.
    // Voxel 5 goes from its old label to 1 and then to 2, and undo gets the old one back only by
    // going backwards.
    brush.currentvalue++;
    painter.drag(to, 2);
    painter.drag(from, 2);
    states.push(labels.join());
  };
  stroke([5, 0, 0], [5, 3, 0]);
  painter.release();
  // The end of this stroke isn't reported, as happens with a finger.
  stroke([0, 0, 0], [6, 5, 0]);
  stroke([6, 0, 0], [0, 5, 0]);
  // The last stroke is still open, so the first undo has to close it. The fourth undo finds no
  // edit and changes nothing.
  for (const step of [2, 1, 0, 0]) {
    painter.undo();
    expect(labels.join()).toBe(states[step]);
  }
  for (const step of [1, 2, 3, 3]) {
    painter.redo();
    expect(labels.join()).toBe(states[step]);
  }
  const smooth = labels.map((label) => (label === 3 ? 0 : label));
  const changed = painter.replaceLabels(smooth);
  // The number of voxels with label 3, found by subtracting those with other labels.
  expect(changed).toBe(
    labels.length - states[3].split(",").filter((label) => label !== "3").length,
  );
  expect(labels).toEqual(smooth);
  painter.undo();
  expect(labels.join()).toBe(states[3]);
});

test("of a hundred and one strokes the last ninety-one can be undone", () => {
  const { painter, count } = createPainter({ brushsize: 1 });
  for (let n = 0; n <= 100; n++) {
    // Each n up to 100 gives another voxel, so the labels left over count the strokes that weren't
    // undone.
    painter.press([n % 7, Math.floor(n / 7) % 6, Math.floor(n / 42)], 2);
    painter.release();
  }
  for (let n = 0; n <= 100; n++) painter.undo();
  expect(count(1)).toBe(10);
});

test("an objectmap is unsaved while its labels differ from those in its file", () => {
  const { painter } = createPainter();
  // Each act builds on the state that the earlier ones left, so the order matters. The stroke on
  // the painted place is an edit without changes: the first undo after it takes back only that,
  // and the second one takes back the paint that was saved.
  const acts: [act: () => unknown, isUnsaved: boolean][] = [
    [() => painter.undo(), false],
    [() => painter.press([3, 3, 2], 2), true],
    [() => painter.release(), true],
    [() => painter.undo(), false],
    [() => painter.redo(), true],
    [() => markAsSaved(painter.objectmap), false],
    // This place is painted already.
    [() => painter.press([3, 3, 2], 2), false],
    [() => painter.drag([3, 3, 2], 2), false],
    [() => painter.release(), false],
    [() => painter.undo(), false],
    [() => painter.undo(), true],
    [() => painter.redo(), false],
    [() => painter.replaceLabels(painter.objectmap.voxels.slice()), false],
    [() => painter.replaceLabels(painter.objectmap.voxels.map(() => 2)), true],
    [() => painter.undo(), false],
  ];
  // Runs all acts before comparing, so a failure shows the whole sequence at once.
  const found = acts.map(([act]) => {
    act();
    return isUnsaved(painter.objectmap);
  });
  expect(found).toEqual(acts.map(([, isUnsaved]) => isUnsaved));
});
