import { getfontsize } from "../../core/fontsize.js";
import type { SurfaceSize } from "../../coreweb/viewgeometry.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { nameSlice, smallestLabel } from "../viewer/anatomy.js";
import { readoutBase, readoutWidth } from "../viewer/bottomstrip.js";
import { writeLabels } from "../viewer/viewlabel.js";
import { describeCursor, type ReadableImage } from "./cursorreadout.js";
import type { PlacedViewport } from "./displaymodes.js";
import type { OrthogonalViewer } from "./orthogonalviewer.js";
import { isVisible, labelSlices } from "./viewlabels.js";

/** In pixels; a line of figures can still be read where single letters can't. */
const smallestReadout = 10;
/** A narrower viewer has no read-out, in pixels. */
const narrowestRead = 200;

function readable(image: QivWebImage, frames: number): ReadableImage {
  return {
    getVoxel: (voxel) => image.getVoxel(voxel),
    dimensions: [...image.getDimensions().slice(0, 3), frames],
  };
}

/** Along the inner edge of a view: a line beyond it would belong to the colour scale's strip. */
function strokeFrame(
  context: CanvasRenderingContext2D,
  { width, height }: SurfaceSize,
  { x0, y0, x1, y1 }: PlacedViewport["old"],
): void {
  // Between two rows of pixels a line would be blurred.
  const [left, top] = [Math.floor(x0 * width) + 0.5, Math.floor((1 - y1) * height) + 0.5];
  const [right, bottom] = [Math.floor(x1 * width) - 1.5, Math.floor((1 - y0) * height) - 1.5];
  context.strokeRect(left, top, right - left, bottom - top);
}

/** The size of an orthogonal viewer's letters on a canvas, in pixels. */
export function labelFont(viewer: OrthogonalViewer, size: SurfaceSize): number {
  const scale = viewer.internal.simplemode ? 2 / 3 : viewer.cleararea[1];
  return Math.max(Math.round(getfontsize(size) * scale), smallestLabel);
}

/** What an orthogonal viewer writes: names and letters around its views, and the read-out below. */
export class ViewTexts {
  /** The line on the canvas, for those who have it read out to them. */
  private readonly readout = document.createElement("output");

  constructor(private readonly viewer: OrthogonalViewer) {}

  paint(context: CanvasRenderingContext2D, size: SurfaceSize): void {
    const { viewer } = this;
    const { simplemode, showdecorations, slicecoord, layoutcontroller } = viewer.internal;
    const { image } = viewer.shown;
    if (!image || !showdecorations) return;
    const isDark = layoutcontroller!.isCanvasDark();
    const views = viewer.getPlacedViewports();
    context.strokeStyle = isDark ? "#222222" : "#dddddd";
    views.forEach((view, index) => {
      if (isVisible(view, size)) strokeFrame(context, size, index === 3 ? view.old : view);
    });

    const slices = ([0, 1, 2] as const).map((plane) => nameSlice(image, plane, slicecoord[plane]));
    const fontsize = labelFont(viewer, size);
    // In simple mode no read-out stands below the views.
    const lowest = simplemode ? size.height - 2 : undefined;
    writeLabels(context, labelSlices(views, size, slices, fontsize, lowest), {
      fontsize,
      color: simplemode ? "#884400" : "#cc6600",
      background: layoutcontroller!.getBackground(),
    });
    if (!simplemode) this.paintReadout(context, size, image, isDark);
  }

  /** Writes the cursor and the values beneath it at the bottom of the viewer. */
  private paintReadout(
    context: CanvasRenderingContext2D,
    size: SurfaceSize,
    image: QivWebImage,
    isDark: boolean,
  ): void {
    const [start, share] = this.viewer.cleararea;
    const width = share * size.width;
    if (width < narrowestRead) return;
    const text = this.describe(image);
    this.announce(text);
    const crowding = Math.min(width / text.length / 20, 1);
    const fontsize = Math.max(Math.round(getfontsize(size) * crowding), smallestReadout);
    context.font = `${fontsize}px Arial`;
    context.fillStyle = isDark ? "#dddddd" : "#222222";
    context.textAlign = "left";
    context.textBaseline = "alphabetic";
    const margin = 0.01 * size.width;
    const left = start * size.width + margin;
    context.fillText(text, left, readoutBase * size.height, readoutWidth(width) - margin - 4);
  }

  private announce(text: string): void {
    const { readout, viewer } = this;
    readout.className = "visually-hidden";
    // Each move of the mouse would interrupt what is being read.
    readout.ariaLive = "off";
    readout.ariaLabel = `Cursor ${viewer.links.nameInLayout}`.trim();
    readout.textContent = text;
    if (!readout.isConnected) viewer.internal.layoutcontroller!.append(readout);
  }

  private describe(image: QivWebImage): string {
    const { viewer } = this;
    const { slicecoord } = viewer.internal;
    const { dimensions, overlay, overlayFrames } = viewer.shown;
    const { nameInLayout } = viewer.links;
    const number = Number(nameInLayout.at(-1));
    // This cursor then stands elsewhere in the head.
    const doubt = viewer.isPartnerOutside() ? ` V${3 - number} points outside.` : "";
    const prefix = nameInLayout && `V${number}:${doubt}`;
    const below = readable(image, dimensions[3]);
    if (!overlay) return prefix + describeCursor(below, slicecoord, null);
    const voxel = viewer.getOverlayMapping()!.voxelAt(slicecoord);
    const above = readable(overlay, overlayFrames);
    return prefix + describeCursor(below, slicecoord, above, voxel);
  }
}
