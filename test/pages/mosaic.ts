/** A page with a mosaic viewer, and an orthogonal viewer out of sight. */
import * as userpreferences from "../../src/core/qivweb_userpreferences.js";
import * as util from "../../src/core/qiv_util.js";
import * as colormode from "../../src/coreweb/qivweb_css.js";
import * as webutil from "../../src/coreweb/qiv_webutil.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import "../../src/webcomponents/colors/qivweb_colormapcontrollerelement.js";
import "../../src/webcomponents/page/qivweb_components.js";
import "../../src/webcomponents/mosaic/qivweb_mosaicviewerelement.js";
import "../../src/webcomponents/orthogonal/qivweb_orthogonalviewerelement.js";
import "../../src/webcomponents/snapshot/qivweb_snapshotelement.js";
import "../../src/webcomponents/page/qivweb_viewerlayoutelement.js";
import { colorsAt, distanceToSpot, pixelOf } from "./viewpixels.js";

void userpreferences.initialize();
webutil.registerElements();

/**
 * Resolves once load has finished, so callers get an image that is ready to be shown; a failed
 * load rejects the promise.
 */
async function loadImage(name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(`/images/${name}`, "None");
  return image;
}

/**
 * Fills an image from a function of voxel position and frame. Without a fourth dimension there is
 * one frame.
 */
function makeImage(
  dimensions: number[],
  spacing: number[],
  type: string,
  valueOf: (i: number, j: number, k: number, frame: number) => number,
): QivWebImage {
  const image = new QivWebImage();
  const [x, y, z, numframes = 1] = dimensions;
  image.createImage({ type, dimensions: [x, y, z], numframes, spacing, orientation: "RAS" });
  // The first axis runs fastest and frames slowest. With dimensions [4, 3, 2, 2], n = 30 gives
  // slice 2, hence valueOf(2, 1, 0, 1).
  image.voxels.forEach((_, n, voxels) => {
    const slice = Math.floor(n / (x * y));
    voxels[n] = valueOf(n % x, Math.floor(n / x) % y, slice % z, Math.floor(slice / z));
  });
  return image;
}

/** Both viewers show the same image, as in two tabs of an application. */
function link(): void {
  const { mosaic, orthogonal } = mosaicPage;
  // Image changes go one way, from the orthogonal viewer to the mosaic; colormap and frame changes
  // go both ways.
  orthogonal.addImageChangedObserver(mosaic);
  for (const [viewer, other] of [
    [orthogonal, mosaic],
    [mosaic, orthogonal],
  ]) {
    viewer.addColormapObserver(other);
    viewer.addFrameChangedObserver(other);
  }
}

const mosaicPage = {
  layout: document.querySelector("qivweb-viewerlayoutelement")!,
  mosaic: document.querySelector("qivweb-mosaicviewer")!,
  orthogonal: document.querySelector("qivweb-orthogonalviewer")!,
  loadImage,
  makeImage,
  link,
  colorsAt,
  distanceToSpot,
  pixelOf,
  QivWebImage,
  colormode,
  util,
};
export type MosaicPage = typeof mosaicPage;
// By now both viewers have been looked up and the helpers are complete.
Object.assign(globalThis, { mosaicPage });
