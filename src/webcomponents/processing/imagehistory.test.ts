/*
 * Puts images through an `ImageHistory` and checks what comes back. One test takes overlays above
 * the size limit through packing and compares hash and marks with the original; the other walks
 * back two steps and asks which work the history still holds. The viewer shows the same scan
 * throughout, which keeps the line of steps alive.
 */
import { expect, test, vi } from "vitest";
import { isHandwork, isUnsaved, markAsEdited, markAsUnsaved } from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { ImageHistory } from "./imagehistory.js";

vi.mock("../../coreweb/toolkit/modals.js", () => ({}));

/** An overlay that is too large to be kept as it is. */
function createOverlay(isNoise: boolean): QivWebImage {
  const image = new QivWebImage();
  // 51 slices of 1024 x 1024 one-byte voxels are 51 MiB, just over the 50 MiB from which the
  // history tries to pack an overlay.
  image.createImage({ type: "uchar", dimensions: [1024, 1024, 51] });
  const { voxels } = image;
  if (isNoise) for (let i = 0; i < voxels.length; i++) voxels[i] = i;
  voxels.fill(7, 1000, 2000);
  return image;
}

test.each<[string, boolean, (work: object) => void, [unsaved: boolean, hand: boolean] | null]>([
  ["regions out of a file", false, () => {}, [false, false]],
  ["regions that a module has made", false, markAsUnsaved, [true, false]],
  ["painted regions", false, markAsEdited, [true, true]],
  ["intensities that a module has made", true, markAsUnsaved, null],
  ["intensities with something painted in them", true, markAsEdited, [true, true]],
])("what comes back of a large overlay: %s", (_kind, isNoise, mark, expected) => {
  const image = createOverlay(isNoise);
  mark(image);
  const scan = new QivWebImage();
  const history = new ImageHistory(() => ({ viewer1: scan }));
  const left = history.keep([{ image, options: { viewersource: "overlay" } }]);
  // A failed comparison of such images would print them and take all memory.
  expect(left.includes(image)).toBe(expected === null);
  // Undo finds no step if `keep` gave the image up, so null stands for an overlay that can't come
  // back.
  const back = history.walk(true)?.[0].image ?? null;
  expect(back && [isUnsaved(back), isHandwork(back)]).toEqual(expected);
  expect(back?.computeHash()).toBe(expected ? image.computeHash() : undefined);
});

test("corrections made by hand count until nobody can redo them", () => {
  const [scan, loaded, made, corrected] = Array.from({ length: 4 }, () => new QivWebImage());
  for (const image of [made, corrected]) markAsUnsaved(image);
  markAsEdited(corrected);
  const place = (image: QivWebImage) => [{ image, options: { viewersource: "overlay" } }];
  const history = new ImageHistory(() => ({ viewer1: scan }));
  for (const replaced of [loaded, made]) history.keep(place(replaced));
  for (const [back, replaced] of [
    [made, corrected],
    [loaded, made],
  ]) {
    expect(history.walk(true)![0].image).toBe(back);
    history.exchange(place(replaced));
  }
  // Both steps now wait for redo. `made` counts although no hand changed it, because its step was
  // undone last.
  expect(history.getWork([scan])).toEqual([made, corrected]);
  // A new step would drop both. Here `made` is an ordinary module result, so just the handwork
  // counts.
  expect(history.getWorkLostWith(place(loaded))).toEqual([corrected]);
});
