import * as util from "../../core/qiv_util.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { DragListeners, DragMode, DraggableLine } from "../page/draggableline.js";
import { nameSlice, smallestLabel, type SliceNames } from "../viewer/anatomy.js";
import { isStripWide, readoutBase, readoutWidth, stripTop } from "../viewer/bottomstrip.js";
import { writeLabels } from "../viewer/viewlabel.js";
import { ArrowButtons, firstMovieButton } from "./arrowbuttons.js";
import { describeCursor, type ReadableImage } from "./cursorreadout.js";
import type { PlacedViewport } from "./displaymodes.js";
import type { OrthogonalViewerElement } from "./qivweb_orthogonalviewerelement.js";
import { createDivider } from "./viewdivider.js";
import { hasAllLabels, isVisible, labelSlices, placeArrows } from "./viewlabels.js";

/** In pixels; a line of figures can still be read where single letters can't. */
const smallestReadout = 10;

function readable(image: QivWebImage, frames: number): ReadableImage {
  return {
    getVoxel: (voxel) => image.getVoxel(voxel),
    dimensions: [...image.getDimensions().slice(0, 3), frames],
  };
}

/**
 * What stands around the views of an orthogonal viewer: labels and frames, the read-out of the
 * cursor, buttons that step through slices and frames, and the line between two viewers.
 */
export class ViewDecorations {
  private buttons: ArrowButtons | null = null;
  private divider: DraggableLine | null = null;
  /** The line on the canvas, for those who have it read out to them. */
  private readonly readout = document.createElement("output");

  constructor(private readonly viewer: OrthogonalViewerElement) {}

  private get layout() {
    return this.viewer.internal.layoutcontroller!;
  }

  /** The viewer's part of the canvas, in pixels. */
  private getShare() {
    const { width, height } = this.layout.canvas;
    const [start, part] = this.viewer.cleararea;
    return { left: start * width, width: part * width, height };
  }

  // The read-out

  /** Writes the cursor and the values beneath it at the bottom of the viewer. */
  private paintReadout(context: CanvasRenderingContext2D, volume: QivWebImage): void {
    const { left, width, height } = this.getShare();
    if (width < 200) return;
    const { canvas } = this.layout;
    const text = this.describe(volume);
    this.showReadoutText(text);
    const crowding = Math.min(width / text.length / 20, 1);
    const fontsize = Math.max(Math.round(webutil.getfontsize(canvas) * crowding), smallestReadout);
    context.font = `${fontsize}px Arial`;
    context.fillStyle = this.layout.isCanvasDark() ? "#dddddd" : "#222222";
    context.textAlign = "left";
    context.textBaseline = "alphabetic";
    const margin = 0.01 * canvas.width;
    const room = readoutWidth(width) - margin - 4;
    context.fillText(text, left + margin, readoutBase * height, room);
  }

  private showReadoutText(text: string): void {
    const { readout } = this;
    readout.className = "visually-hidden";
    // Each move of the mouse would interrupt what is being read.
    readout.ariaLive = "off";
    readout.ariaLabel = `Cursor ${this.getOwner()}`.trim();
    readout.textContent = text;
    if (!readout.isConnected) this.layout.append(readout);
  }

  /** Names this viewer where two share the layout. */
  private getOwner(): string {
    if (this.viewer.is_slave_viewer) return "viewer 2";
    return this.viewer.slave_viewer ? "viewer 1" : "";
  }

  private describe(volume: QivWebImage): string {
    const { viewer } = this;
    const { slicecoord } = viewer.internal;
    const { dimensions, overlay, overlayFrames } = viewer.shown;
    const masterPrefix = viewer.slave_viewer ? "V1:" : "";
    const prefix = viewer.is_slave_viewer ? "V2:" : masterPrefix;
    const image = readable(volume, dimensions[3]);
    if (!overlay) return prefix + describeCursor(image, slicecoord, null);
    const voxel = viewer.getOverlayMapping()!.voxelAt(slicecoord);
    const above = readable(overlay, overlayFrames);
    return prefix + describeCursor(image, slicecoord, above, voxel);
  }

  // Labels and frames

  private getFontSize(): number {
    const { internal, cleararea } = this.viewer;
    const scale = internal.simplemode ? 2 / 3 : cleararea[1];
    return Math.max(Math.round(webutil.getfontsize(this.layout.canvas) * scale), smallestLabel);
  }

  private nameSlices(volume: QivWebImage): SliceNames[] {
    const { slicecoord } = this.viewer.internal;
    return ([0, 1, 2] as const).map((plane) => nameSlice(volume, plane, slicecoord[plane]));
  }

  paintLabels(context: CanvasRenderingContext2D): void {
    const { viewer, layout } = this;
    const { canvas } = layout;
    const { simplemode, showdecorations } = viewer.internal;
    const { image } = viewer.shown;
    if (!image || !showdecorations) return;
    const fontsize = this.getFontSize();
    context.font = `${fontsize}px Arial`;
    context.fillStyle = simplemode ? "#884400" : "#cc6600";
    context.strokeStyle = layout.isCanvasDark() ? "#222222" : "#dddddd";
    const views = viewer.getPlacedViewports();
    views.forEach((view, index) => {
      if (isVisible(view, canvas)) this.strokeFrame(context, index === 3 ? view.old : view);
    });
    // In simple mode no read-out stands below the views.
    const lowest = simplemode ? canvas.height - 2 : undefined;
    writeLabels(context, labelSlices(views, canvas, this.nameSlices(image), fontsize, lowest));
    if (!simplemode) this.paintReadout(context, image);
  }

  /** Along the inner edge of a view: a line beyond it would belong to the colour scale's strip. */
  private strokeFrame(
    context: CanvasRenderingContext2D,
    { x0, y0, x1, y1 }: PlacedViewport["old"],
  ): void {
    const { width, height } = this.layout.canvas;
    // Between two rows of pixels a line would be blurred.
    const [left, top] = [Math.floor(x0 * width) + 0.5, Math.floor((1 - y1) * height) + 0.5];
    const [right, bottom] = [Math.floor(x1 * width) - 1.5, Math.floor((1 - y0) * height) - 1.5];
    context.strokeRect(left, top, right - left, bottom - top);
  }

  // Buttons

  /** Makes the buttons in `base` unless they exist, and gives the size of their glyphs in pixels. */
  createButtons(base: HTMLElement, fontsize: number): number {
    const { viewer } = this;
    if (viewer.internal.simplemode) return fontsize;
    this.buttons ??= new ArrowButtons(base, {
      step: (axis, by) => viewer.stepCursor(axis, by),
      playStopMovie: (play) => viewer.playStopMovie(play),
      changeRate: (by) => {
        const { data } = viewer.internal.datgui;
        data.rate = util.range((data.rate || 20) + by, 5, 50);
      },
    });
    const size = util.range(Math.round(2 * fontsize), 20, 30);
    this.buttons.setSize(size);
    return size;
  }

  hideButtons(from = 0): void {
    this.buttons?.hide(from);
  }

  /** Takes away what lies over the layout when the viewer leaves the page. */
  hide(): void {
    this.hideButtons();
    this.divider?.hide();
  }

  /** Puts the buttons beside the views that have room for them, and those for frames below. */
  placeButtons(): void {
    const { viewer, layout } = this;
    const { image } = viewer.shown;
    if (!image) return;
    const iconSize = this.createButtons(layout, this.getFontSize());
    this.hideButtons();
    if (!viewer.internal.showdecorations) return;
    const { buttons } = this;
    buttons?.nameFor(image.getOrientation().invaxis, this.getOwner());
    const views = viewer.getPlacedViewports().slice(0, 3);
    views.forEach((view, plane) => {
      if (!hasAllLabels(view, layout.canvas)) return;
      const { left, right, top } = placeArrows(view, layout.canvas, iconSize);
      const y = top + layout.getviewertop();
      buttons?.show(2 * plane, left + layout.getviewerleft(), y);
      buttons?.show(2 * plane + 1, right + layout.getviewerleft(), y);
    });
    this.placeMovieButtons(iconSize);
  }

  /** In a row above the read-out that ends before the colour scale; without room for it, nowhere. */
  private placeMovieButtons(iconSize: number): void {
    const { layout } = this;
    const { left, width, height } = this.getShare();
    if (this.viewer.shown.frames < 2 || !isStripWide(layout.canvas.width)) return;
    const button = iconSize + 6;
    const [margin, gap] = [50, 20];
    const step = Math.min((readoutWidth(width) - margin - gap - button) / 5, 40);
    if (step <= button) return;
    const readoutTop = readoutBase * height - webutil.getfontsize(layout.canvas);
    const top = Math.min(stripTop * height, readoutTop - button) + layout.getviewertop();
    for (let k = 0; k < 6; k++) {
      const x = left + margin + step * k + (k > 3 ? gap : 0);
      this.buttons?.show(firstMovieButton + k, x + layout.getviewerleft(), top);
    }
  }

  // The line between two viewers

  /** Shows it where two viewers meet, and only there. */
  placeDivider(): void {
    const { viewer, layout } = this;
    const [start, share] = viewer.cleararea;
    if (!viewer.is_slave_viewer || share <= 0.05 || share >= 0.95) {
      this.divider?.hide();
      return;
    }
    this.divider ??= createDivider(viewer);
    const left = start * layout.getviewerwidth() + layout.getviewerleft();
    this.divider.show(left, layout.getviewertop(), layout.getviewerheight());
  }

  /** Gives whether the event had to do with the line. */
  dragDivider(event: MouseEvent, mode: DragMode, listeners: DragListeners): boolean {
    return this.divider?.handle(event, mode, listeners) ?? false;
  }
}
