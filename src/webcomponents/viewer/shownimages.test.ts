/*
 * Takes one `ShownImages` through a series of changes and compares its frames, mapping target and
 * overlay colour mode after each step, so that a stale value shows up.
 */
import { expect, test } from "vitest";
import { sampleImage } from "../../../test/sampleimage.js";
import type { ColorMapControllerPayload } from "../../coreweb/colormappayload.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import { ShownImages } from "./shownimages.js";

const size = [6, 5, 4];
const makeImage = (frames = 1, components = 1) =>
  sampleImage((i) => i, { dimensions: [...size, frames, components] });

const payload = {
  image: null,
  objectmap: () => {},
  functionalparams: { isfunctional: true, colormode: "Red" },
} as unknown as ColorMapControllerPayload;

test("image, overlay, mapping, frames and colours always belong together", () => {
  const shown = new ShownImages(mapVoxels);
  let changes = 0;
  shown.addEventListener("change", () => changes++);
  // Asking for the mapping also makes `shown` cache it, so later steps prove that a new image or
  // overlay discards it.
  const look = () => [shown.frames, shown.getOverlayMapping()?.to, shown.overlayStyle.colormode];

  const [image, other] = [makeImage(), makeImage(2)];
  const [overlay, single] = [makeImage(3, 2), makeImage()];
  shown.setImage(image);
  expect(look()).toEqual([1, undefined, "Overlay"]);
  // Without an overlay, colours for overlays are ignored.
  shown.setColors(payload);
  expect(look()).toEqual([1, undefined, "Overlay"]);
  shown.setOverlay(overlay);
  shown.setColors(payload);
  // Three frames of two components count as 3 * 2 = 6, more than the image's single frame.
  expect(look()).toEqual([6, overlay, "Red"]);
  shown.setOverlay(single);
  expect(look()).toEqual([1, single, "Red"]);
  shown.setImage(other);
  expect(look()).toEqual([2, single, "Red"]);
  expect(shown.getOverlayMapping()!.from).toBe(other);
  shown.clearOverlay();
  expect(look()).toEqual([2, undefined, "Objectmap"]);
  // Each of the seven setter calls sends one event, even the first `setColors`, whose overlay
  // colours were ignored.
  expect(changes).toBe(7);
});
