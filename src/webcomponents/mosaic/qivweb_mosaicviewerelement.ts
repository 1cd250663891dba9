import * as util from "../../core/qiv_util.js";
import type { Plane } from "../../core/types.js";
import type { OverlayMode } from "../../coreweb/colormappayload.js";
import {
  create2dslice,
  createOverlaySlice,
  type Qiv2DImageSlice,
  type Qiv_SubViewer,
} from "../../coreweb/qiv_3dorthogonalslice.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { Qiv_Viewport, SurfaceSize } from "../../coreweb/viewgeometry.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { buildMosaicControls, connectControls, showMosaicControls } from "./mosaiccontrols.js";
import { MosaicFields, type MosaicControls } from "./mosaicfields.js";
import {
  hasLabels,
  labelGrid,
  labelHalf,
  labelView,
  limitGrid,
  limitSlices,
  viewportInGrid,
  widthOfView,
} from "./mosaiclayout.js";
import { carrySlices, gridOf, type VoxelGrid } from "../../dataobjects/voxelgrid.js";
import { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";
import { writeLabels, type ViewLabel } from "../viewer/viewlabel.js";
import type { ViewerScenes } from "../viewer/viewerscenes.js";
import { anatomy, nameSlice, smallestLabel, type SliceNames } from "../viewer/anatomy.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-mosaicviewer": MosaicViewerElement;
  }
}

/** Shows an image as a grid of parallel slices, with the overlay on each of them. */
export class MosaicViewerElement extends BaseViewerElement {
  override readonly internal = new MosaicFields(this.shown);
  declare readonly scenes: ViewerScenes<Qiv2DImageSlice>;

  constructor() {
    super();
    this.internal.datgui.data = connectControls(this);
  }

  connectedCallback(): void {
    this.connectedCallbackBase();
  }

  // Views

  /** The slice that belongs to a view. The image may have fewer slices. */
  computeslice(view = 0): number {
    const { plane, firstslice, increment } = this.internal;
    return this.shown.dimensions[plane] < 1 ? 0 : firstslice + increment * view;
  }

  /** The place of a view's slice, in millimetres along the plane's axis. */
  getmmsl(view: number): number {
    return this.computeslice(view) * this.shown.spacing[this.internal.plane];
  }

  computeviewport(view: number): Qiv_Viewport {
    const { numrows, numcols, layoutcontroller } = this.internal;
    const grid = { rows: numrows, columns: numcols };
    return viewportInGrid(view, grid, layoutcontroller!.canvas, this.cleararea);
  }

  override getmaxviewers(): number {
    return this.internal.numrows * this.internal.numcols;
  }

  createsliceview(slice: Qiv2DImageSlice, view: number): Qiv_SubViewer {
    const size = slice.getimagesize();
    const plane = slice.getplane();
    return this.scenes.createView(slice, {
      plane,
      width: widthOfView(size, plane),
      // The cameras stand outside the image, at a distance of its longest side.
      far: 2.5 * Math.max(...size),
      viewport: this.computeviewport(view),
      rotateSpeed: 10,
      zoomSpeed: 1,
    });
  }

  /** Creates the views of the grid, and the slices in them, as far as they don't exist yet. */
  ensureviewersexist(hasOverlay: boolean): void {
    const { internal, scenes, shown } = this;
    const { image, payload } = shown;
    if (!image || !payload) return;
    const mapping = hasOverlay ? this.getOverlayMapping() : null;
    for (let view = 0; view < this.getmaxviewers(); view++) {
      if (!scenes.imageObjects[view]) {
        const slice = create2dslice(image, internal.plane, 1, false);
        slice.interpolate(payload.interpolate);
        scenes.imageObjects[view] = slice;
        const kept = scenes.views[view];
        if (kept) slice.addtoscene(kept.scene);
        else scenes.views[view] = this.createsliceview(slice, view);
      }
      if (!mapping || scenes.overlayObjects[view]) continue;
      const overlay = createOverlaySlice(mapping, internal.plane);
      overlay.interpolate(payload.objinterpolate);
      overlay.addtoscene(scenes.views[view]!.scene);
      scenes.overlayObjects[view] = overlay;
    }
  }

  /** Shows the present slices and frame. */
  updatescene(): void {
    const { internal, scenes, shown } = this;
    if (!shown.payload) return;
    this.ensureviewersexist(true);
    const { frame, showdecorations } = internal;
    const imageFrame = util.range(frame, 0, shown.dimensions[3] - 1);
    const overlayFrame = util.range(frame, 0, shown.overlayFrames - 1);
    for (let view = 0; view < this.getmaxviewers(); view++) {
      const slice = scenes.imageObjects[view]!;
      slice.setsliceno(this.computeslice(view), imageFrame, shown.imageColors);
      slice.showdecorations(showdecorations);
      const place = this.getmmsl(view);
      scenes.overlayObjects[view]?.setsliceinmm(slice, place, overlayFrame, shown.overlayColors);
    }
    this.drawlabels();
    this.requestDraw();
    if (frame === internal.toldFrame) return;
    internal.toldFrame = frame;
    this.updateFrameChangedObservers();
  }

  override setcoordinates(): void {
    this.updatescene();
  }

  /** Does nothing, as a mosaic has no cursor. */
  override updatemousecoordinates(): void {}

  override handleresize(): void {
    super.handleresize();
    this.placeViews();
    this.updatescene();
    this.updateResizeObservers();
  }

  private placeViews(): void {
    this.scenes.views.forEach((view, i) => {
      if (view) view.controls.normViewport = this.computeviewport(i);
    });
  }

  /** Sets the size of the grid, from 1 × 1 to 8 × 8, and resets the views. */
  updateviewports(rows: number, columns: number): void {
    const { internal } = this;
    if (!this.shown.image) return;
    const grid = limitGrid(rows, columns);
    internal.numrows = grid.rows;
    internal.numcols = grid.columns;
    showMosaicControls(this);
    this.placeViews();
    this.resetViewers();
    this.updatescene();
  }

  /** Sets the first slice, the step from view to view (−20 to 20, never 0) and the frame. */
  setslices(first: number, increment: number, frame: number): void {
    const { internal } = this;
    const { plane } = internal;
    const slices = limitSlices(first, increment, this.shown.dimensions[plane]);
    internal.firstslice = slices.first;
    internal.increment = slices.increment;
    internal.frame = Math.floor(frame || 0);
    showMosaicControls(this);
    this.updatescene();
  }

  /** Shows a frame. The first one follows the last one. */
  override setframe(frame: number): void {
    const { firstslice, increment } = this.internal;
    const last = this.shown.frames - 1;
    const next = frame < 0 ? last : frame;
    const wanted = next > last ? 0 : Math.floor(next);
    if (this.shown.image && wanted !== this.internal.frame)
      this.setslices(firstslice, increment, wanted);
  }

  override getframe(): number {
    return this.internal.frame;
  }

  /** Paints the names of the views, and the letters for their sides. */
  protected override paintLabels(context: CanvasRenderingContext2D, size: SurfaceSize): void {
    const { layoutcontroller, showdecorations } = this.internal;
    const { image } = this.shown;
    if (!image || !showdecorations) return;
    const color = layoutcontroller!.isCanvasDark() ? "#dd7700" : "#884400";
    const background = layoutcontroller!.getBackground();
    const usualFont = webutil.getfontsize(size);
    const write = (labels: readonly ViewLabel[], fontsize: number) =>
      writeLabels(context, labels, { fontsize, color, background });

    const views = Array.from({ length: this.getmaxviewers() }, (_, i) => this.computeviewport(i));
    const [first, last] = [views[0], views.at(-1)!];
    const areNamed = hasLabels(first, size);
    views.forEach((viewport, view) => {
      const names = this.nameView(view, image);
      if (!names) return;
      if (areNamed) {
        const { labels, fontsize } = labelView(
          viewport,
          size,
          names.title,
          names.letters,
          usualFont,
        );
        write(labels, fontsize);
      } else {
        write([labelHalf(viewport, size, names.half)], smallestLabel);
      }
    });
    if (areNamed) return;
    const grid = { x0: first.x0, y0: first.y0, x1: last.x1, y1: last.y1 };
    const fontsize = Math.max(usualFont, smallestLabel);
    const { letters } = nameSlice(image, this.internal.plane, 0);
    write(labelGrid(grid, size, letters, fontsize), fontsize);
  }

  /** The labels of a view; null if the image doesn't have its slice. */
  private nameView(view: number, image: QivWebImage): (SliceNames & { title: string }) | null {
    const { plane, frame } = this.internal;
    const { dimensions, frames } = this.shown;
    const slice = this.computeslice(view);
    if (slice < 0 || slice >= dimensions[plane]) return null;
    const names = nameSlice(image, plane, slice);
    const half = names.half && ` (${names.half})`;
    const frameName = frames > 1 ? ` (fr=${Math.min(frame, frames - 1)})` : "";
    return { ...names, title: `${names.name}=${slice}${half}${frameName}` };
  }

  // Image and overlay

  deleteoldobjectmap_artifacts(): void {
    this.scenes.releaseOverlay();
  }

  /** @public */
  deleteoldimage_artifacts(): void {
    this.deleteoldimage(false);
  }

  protected override getOverlayOpacity(): number {
    return 1;
  }

  /**
   * Only chooses the slices. Their views are built as soon as the colours come. If the previous image
   * had the same size, the slices stay at their place in the head.
   */
  protected override showImage(image: QivWebImage, before: QivWebImage | null): void {
    const { internal } = this;
    if (before) {
      const { firstslice: first, increment, plane } = internal;
      const slices = carrySlices({ first, increment }, plane, gridOf(before), gridOf(image));
      internal.firstslice = slices.first;
      return;
    }
    const depth = this.shown.dimensions[2];
    internal.displaymodes = image.getOrientation().invaxis.map((axis) => anatomy[axis].name);
    internal.plane = 2;
    internal.firstslice = Math.min(Math.round(depth / 2), depth - 1);
    internal.increment = 1;
    internal.frame = 0;
  }

  /** Does nothing yet: the overlay's slices are built as soon as its colours come. */
  protected override showOverlay(): void {}

  /** Shows another plane. With `force`, builds the views again even if the plane is the same. */
  setimageplane(plane: Plane = this.internal.plane, force = false): void {
    const { internal, scenes } = this;
    if (!this.shown.image || (plane === internal.plane && !force)) return;
    scenes.releaseOverlay();
    scenes.releaseImage(false);
    internal.plane = plane;
    this.updatescene();
    showMosaicControls(this);
  }

  /**
   * Builds the overlay's slices again, perhaps in other colours.
   * @public
   */
  setobjectmapplane(
    plane: Plane = this.internal.plane,
    force = false,
    plainmode = false,
    colormapmode: OverlayMode | "Auto" = "Auto",
  ): void {
    const { internal } = this;
    if (plane === internal.plane && !force) return;
    this.deleteoldobjectmap_artifacts();
    internal.cmapcontroller!.addobjectmap(this.shown.overlay, plainmode, colormapmode);
  }

  // Controls and state

  override createdatgui(): void {
    buildMosaicControls(this);
  }

  protected override restoreControls(
    record: Record<string, unknown>,
    grid: VoxelGrid | null,
  ): void {
    const { internal } = this;
    const { image } = this.shown;
    if (!image) return;
    const stored = { ...(internal.datgui.data as MosaicControls), ...record };
    const numberOf = (value: unknown) => parseInt(String(value), 10);
    const plane = internal.displaymodes.indexOf(stored.displaymode);
    if (plane >= 0) this.setimageplane(plane as Plane);
    internal.showdecorations = Boolean(stored.decorations);
    this.updateviewports(numberOf(stored.numrows), numberOf(stored.numcols));
    const kept = { first: numberOf(stored.first), increment: numberOf(stored.increment) };
    const { first, increment } = grid
      ? carrySlices(kept, internal.plane, grid, gridOf(image))
      : kept;
    this.setslices(first, increment, numberOf(stored.tcoord));
  }
}

webutil.defineElement("qivweb-mosaicviewer", MosaicViewerElement, ["qivweb-viewerlayoutelement"]);
