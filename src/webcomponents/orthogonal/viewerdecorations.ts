import type { Plane } from "../../core/types.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { firstMovieButton } from "./arrowbuttons.js";
import { describeCursor, indexAt, type Cursor, type ReadableImage } from "./cursorreadout.js";
import type { PlacedViewport } from "./displaymodes.js";
import type { OrthogonalViewsElement } from "./orthogonalviewselement.js";
import { smallestLabel } from "../viewer/anatomy.js";
import { drawViewLabels, hasLabels, placeLabels } from "./viewlabels.js";

/** In pixels; a line of figures can still be read where single letters can't. */
const smallestReadout = 10;
/** Narrower viewers have no colour scale at the right of the read-out. */
const narrowestWithScale = 500;

/** The viewer's part of the canvas, in pixels. */
function shareOf(viewer: OrthogonalViewsElement) {
  const { width, height } = viewer.internal.layoutcontroller!.canvas;
  const [start, part] = viewer.cleararea;
  return { left: start * width, width: part * width, height };
}

function readable(image: QivWebImage, frames: number): ReadableImage {
  return {
    getVoxel: (voxel) => image.getVoxel(voxel),
    dimensions: [...image.getDimensions().slice(0, 3), frames],
  };
}

function readoutOf(viewer: OrthogonalViewsElement, volume: QivWebImage): string {
  const { slicecoord, imagedim, objectmap, objectmapspa, objectmapnumframes } = viewer.internal;
  const masterPrefix = viewer.slave_viewer ? "V1:" : "";
  const prefix = viewer.is_slave_viewer ? "V2:" : masterPrefix;
  const image = readable(volume, imagedim[3]);
  if (!objectmap) return prefix + describeCursor(image, slicecoord, null);
  const [i, j, k] = viewer
    .getobjectmapcoordinates()
    .map((position, axis) => indexAt(position, objectmapspa[axis]));
  const overlaycursor: Cursor = [i, j, k, slicecoord[3]];
  const overlay = readable(objectmap, objectmapnumframes);
  return prefix + describeCursor(image, slicecoord, overlay, overlaycursor);
}

/** Writes the cursor and the values beneath it at the bottom of the viewer. */
export function drawReadout(viewer: OrthogonalViewsElement): void {
  const { volume, showdecorations, simplemode, layoutcontroller } = viewer.internal;
  if (!volume || !showdecorations || simplemode) return;
  const { left, width, height } = shareOf(viewer);
  if (width < 200) return;
  const { context, canvas } = layoutcontroller!;
  const text = readoutOf(viewer, volume);
  const crowding = Math.min(width / text.length / 20, 1);
  const fontsize = Math.max(Math.round(webutil.getfontsize(canvas) * crowding), smallestReadout);
  const room = width < narrowestWithScale ? width : 0.5 * width;
  // Nothing may stay before the colour scale's half: snapshots would take it for content.
  context.clearRect(left, 0.95 * height, room + 1, 0.05 * height);
  context.font = `${fontsize}px Arial`;
  context.fillStyle = layoutcontroller!.isCanvasDark() ? "#dddddd" : "#222222";
  context.textAlign = "left";
  context.textBaseline = "alphabetic";
  const margin = 0.01 * canvas.width;
  context.fillText(text, left + margin, 0.99 * height, room - margin - 4);
}

/** Names and frames the views, and puts the arrow buttons beside them. */
export function drawLabels(viewer: OrthogonalViewsElement): void {
  const { volume, simplemode, showdecorations, layoutcontroller } = viewer.internal;
  if (!volume) return;
  const layout = layoutcontroller!;
  const { context, canvas } = layout;
  const { left, width, height } = shareOf(viewer);
  context.clearRect(Math.floor(left), 0, Math.floor(width), height);

  const scale = simplemode ? 2 / 3 : viewer.cleararea[1];
  const fontsize = Math.max(Math.round(webutil.getfontsize(canvas) * scale), smallestLabel);
  const iconsize = viewer.createarrowbuttons(layout, fontsize);
  viewer.createmidline();
  viewer.hidearrowbuttons();
  if (showdecorations) {
    context.font = `${fontsize}px Arial`;
    context.fillStyle = simplemode ? "#884400" : "#cc6600";
    context.strokeStyle = layout.isCanvasDark() ? "#222222" : "#dddddd";
    context.lineWidth = 1;
    const views = viewer.getplacedviewports();
    views.forEach((view, index) => {
      if (!hasLabels(view, canvas)) return;
      if (index === 3) strokeFrame(context, view.old);
      else labelSlice(viewer, view, index as Plane, fontsize, iconsize);
    });
    placeMovieButtons(viewer, iconsize);
    viewer.drawtext();
  }
  // It stands in the part that was cleared.
  viewer.drawcolorscale();
}

/** Along the inner edge of a view: a line beyond it would belong to the colour scale's strip. */
function strokeFrame(
  context: CanvasRenderingContext2D,
  { x0, y0, x1, y1 }: PlacedViewport["old"],
): void {
  const { width, height } = context.canvas;
  // Between two rows of pixels a line would be blurred.
  const [left, top] = [Math.floor(x0 * width) + 0.5, Math.floor((1 - y1) * height) + 0.5];
  const [right, bottom] = [Math.floor(x1 * width) - 1.5, Math.floor((1 - y0) * height) - 1.5];
  context.strokeRect(left, top, right - left, bottom - top);
}

function labelSlice(
  viewer: OrthogonalViewsElement,
  view: PlacedViewport,
  plane: Plane,
  fontsize: number,
  iconsize: number,
): void {
  const { volume, layoutcontroller, arrowbuttons } = viewer.internal;
  const layout = layoutcontroller!;
  const { context, canvas } = layout;
  const places = placeLabels(view, canvas, fontsize);
  strokeFrame(context, view);
  drawViewLabels(context, plane, volume!.getOrientation().invaxis, places);

  const upperQuarter = 1 - (0.75 * view.y1 + 0.25 * view.y0);
  const top = Math.round(upperQuarter * canvas.height) + layout.getviewertop();
  const left = Math.max(0, Math.round(view.x0 * canvas.width - (2 + places.outside)));
  const right = Math.round(view.x1 * canvas.width + places.outside - (iconsize + 1));
  arrowbuttons?.show(2 * plane, left + layout.getviewerleft(), top);
  arrowbuttons?.show(2 * plane + 1, right + layout.getviewerleft(), top);
}

/** In a row above the read-out that ends before the colour scale; without room for it, nowhere. */
function placeMovieButtons(viewer: OrthogonalViewsElement, iconsize: number): void {
  const { layoutcontroller, arrowbuttons, maxnumframes } = viewer.internal;
  const layout = layoutcontroller!;
  const { left, width, height } = shareOf(viewer);
  if (maxnumframes < 2 || layout.canvas.width < 500) return;
  const button = iconsize + 6;
  const [margin, gap] = [50, 20];
  const room = width < narrowestWithScale ? width : 0.5 * width;
  const step = Math.min((room - margin - gap - button) / 5, 40);
  if (step <= button) return;
  const readouttop = 0.99 * height - webutil.getfontsize(layout.canvas);
  const top = Math.min(0.92 * height, readouttop - button) + layout.getviewertop();
  for (let k = 0; k < 6; k++) {
    const x = left + margin + step * k + (k > 3 ? gap : 0);
    arrowbuttons?.show(firstMovieButton + k, x + layout.getviewerleft(), top);
  }
}
