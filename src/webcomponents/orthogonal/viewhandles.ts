import * as util from "../../core/qiv_util.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { DragListeners, DragMode, DraggableLine } from "../page/draggableline.js";
import { isStripWide, readoutBase, readoutWidth, stripTop } from "../viewer/bottomstrip.js";
import { ArrowButtons, firstMovieButton } from "./arrowbuttons.js";
import type { OrthogonalViewer } from "./orthogonalviewer.js";
import { createDivider } from "./viewdivider.js";
import { hasAllLabels, placeArrows } from "./viewlabels.js";
import { labelFont } from "./viewtexts.js";

/**
 * The controls that lie over an orthogonal viewer: buttons that step through slices and frames, and the
 * line between two viewers.
 */
export class ViewHandles {
  private buttons: ArrowButtons | null = null;
  private divider: DraggableLine | null = null;

  constructor(private readonly viewer: OrthogonalViewer) {}

  private get layout() {
    return this.viewer.internal.layoutcontroller!;
  }

  // Buttons

  /** Creates the buttons in `base` if there are none yet. Returns the size of their icons in pixels. */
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

  /** Hides the buttons and the line. Call it when the viewer leaves the page. */
  hide(): void {
    this.hideButtons();
    this.divider?.hide();
  }

  /** Places the buttons for slices beside each view with enough room, and those for frames below. */
  placeButtons(): void {
    const { viewer, layout } = this;
    const { image } = viewer.shown;
    if (!image) return;
    const iconSize = this.createButtons(layout, labelFont(viewer, layout.canvas));
    this.hideButtons();
    if (!viewer.internal.showdecorations) return;
    const { buttons } = this;
    buttons?.nameFor(image.getOrientation().invaxis, viewer.links.nameInLayout);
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

  /**
   * Places the buttons for frames in a row above the read-out. They stay hidden if the row would reach
   * the colour scale.
   */
  private placeMovieButtons(iconSize: number): void {
    const { layout, viewer } = this;
    const { width, height } = layout.canvas;
    if (viewer.shown.frames < 2 || !isStripWide(width)) return;
    const [start, share] = viewer.cleararea;
    const button = iconSize + 6;
    const [margin, gap] = [50, 20];
    const step = Math.min((readoutWidth(share * width) - margin - gap - button) / 5, 40);
    if (step <= button) return;
    const readoutTop = readoutBase * height - webutil.getfontsize(layout.canvas);
    const top = Math.min(stripTop * height, readoutTop - button) + layout.getviewertop();
    for (let k = 0; k < 6; k++) {
      const x = start * width + margin + step * k + (k > 3 ? gap : 0);
      this.buttons?.show(firstMovieButton + k, x + layout.getviewerleft(), top);
    }
  }

  // The line between two viewers

  /** Shows the line if two viewers stand side by side, and hides it otherwise. */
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

  /** Handles one step of a drag. Returns false if the event doesn't concern the line. */
  dragDivider(event: MouseEvent, mode: DragMode, listeners: DragListeners): boolean {
    return this.divider?.handle(event, mode, listeners) ?? false;
  }
}
