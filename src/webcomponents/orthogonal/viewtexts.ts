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

/** The smallest readable size of the read-out, in pixels. Single letters must be larger. */
const smallestReadout = 10;
/** The smallest width of a viewer with a read-out, in pixels. */
const narrowestRead = 200;

function readable(image: QivWebImage, frames: number): ReadableImage {
  return {
    getVoxel: (voxel) => image.getVoxel(voxel),
    dimensions: [...image.getDimensions().slice(0, 3), frames],
  };
}

/** Draws a frame just inside a view, so that it doesn't reach into the strip below. */
function strokeFrame(
  context: CanvasRenderingContext2D,
  { width, height }: SurfaceSize,
  { x0, y0, x1, y1 }: PlacedViewport["old"],
): void {
  // The half pixels put the lines on the centres of pixels. Otherwise they would be blurred.
  const [left, top] = [Math.floor(x0 * width) + 0.5, Math.floor((1 - y1) * height) + 0.5];
  const [right, bottom] = [Math.floor(x1 * width) - 1.5, Math.floor((1 - y0) * height) - 1.5];
  context.strokeRect(left, top, right - left, bottom - top);
}

/** The font size of an orthogonal viewer's labels, in pixels. */
export function labelFont(viewer: OrthogonalViewer, size: SurfaceSize): number {
  const scale = viewer.internal.simplemode ? 2 / 3 : viewer.cleararea[1];
  return Math.max(Math.round(getfontsize(size) * scale), smallestLabel);
}

/** The texts of an orthogonal viewer: names and letters around its views, and the read-out below. */
export class ViewTexts {
  /** The text of the read-out, for screen readers. */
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
    // In simple mode there is no read-out below the views.
    const lowest = simplemode ? size.height - 2 : undefined;
    writeLabels(context, labelSlices(views, size, slices, fontsize, lowest), {
      fontsize,
      color: simplemode ? "#884400" : "#cc6600",
      background: layoutcontroller!.getBackground(),
    });
    if (!simplemode) this.paintReadout(context, size, image, isDark);
  }

  /** Writes the read-out: where the cursor is, and the values there. */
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
    // Otherwise each move of the mouse would interrupt the screen reader.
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
    // If the other cursor is outside this image, the two cursors show different places.
    const doubt = viewer.isPartnerOutside() ? ` V${3 - number} points outside.` : "";
    const prefix = nameInLayout && `V${number}:${doubt}`;
    const below = readable(image, dimensions[3]);
    if (!overlay) return prefix + describeCursor(below, slicecoord, null);
    const voxel = viewer.getOverlayMapping()!.voxelAt(slicecoord);
    const above = readable(overlay, overlayFrames);
    return prefix + describeCursor(below, slicecoord, above, voxel);
  }
}
