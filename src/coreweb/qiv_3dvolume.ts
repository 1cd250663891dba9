import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { Qiv2DImageSlice } from "./qiv_3dorthogonalslice.js";
import type { Viewer3DElement } from "./viewer3delement.js";

/**
 * The first frame of an image as a volume. `slices` are those of planes 0, 1 and 2. An image too
 * large for the graphics processor becomes three cards instead, and the user is told.
 */
export function qiv_3dvolume(
  _volume: QivWebImage,
  _slices: readonly Qiv2DImageSlice[],
  _decorations = false,
  _transparent = false,
  _imageplane = true,
  _isoverlay = false,
): Viewer3DElement {
  throw new Error("not built yet");
}
