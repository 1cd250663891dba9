import * as util from "../../core/qiv_util.js";
import type { Plane, Vec3 } from "../../core/types.js";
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
import * as imagesmoothreslice from "../../algorithms/qiv_imagesmoothreslice.js";
import { buildMosaicControls } from "./mosaiccontrols.js";
import { createMosaicFields } from "./mosaicfields.js";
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
import { BaseViewerElement, needsImageText } from "../viewer/qivweb_baseviewerelement.js";
import { writeLabels } from "../viewer/viewlabel.js";
import type { ViewerScenes } from "../viewer/viewerscenes.js";
import type { ViewerElementState } from "../viewer/viewerstate.js";
import { anatomy, nameSlice, smallestLabel } from "../viewer/anatomy.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-mosaicviewer": MosaicViewerElement;
  }
}

/** Shows one plane of an image as a grid of slices, with an overlay upon each. */
export class MosaicViewerElement extends BaseViewerElement {
  override readonly internal = createMosaicFields();
  declare readonly scenes: ViewerScenes<Qiv2DImageSlice>;

  connectedCallback(): void {
    this.connectedCallbackBase();
  }

  // Views

  /** The slice number of a view; the image may not have it. */
  computeslice(view = 0): number {
    const { imagedim, plane, firstslice, increment } = this.internal;
    return imagedim[plane] < 1 ? 0 : firstslice + increment * view;
  }

  /** The place of a view's slice, in millimetres along the plane's axis. */
  getmmsl(view: number): number {
    const { imagespa, plane } = this.internal;
    return this.computeslice(view) * imagespa[plane];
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
    return this.scenes.createView(slice, {
      plane: slice.getplane(),
      width: this.internal.s_width,
      far: this.internal.s_depth,
      viewport: this.computeviewport(view),
      rotateSpeed: 10,
      zoomSpeed: 1,
    });
  }

  /** Makes the views of the grid that don't exist yet. */
  ensureviewersexist(hasoverlay: boolean): void {
    const { internal, scenes } = this;
    const { volume, plane } = internal;
    if (!volume) return;
    const mapping = hasoverlay ? this.getOverlayMapping() : null;
    const { interpolate, objinterpolate } = internal.colormapControllerPayload!;
    for (let view = 0; view < this.getmaxviewers(); view++) {
      const slice = (scenes.imageObjects[view] ??= create2dslice(volume, plane, 1, false));
      slice.interpolate(interpolate);
      const { scene } = (scenes.views[view] ??= this.createsliceview(slice, view));
      if (!mapping || scenes.overlayObjects[view]) continue;
      const overlay = createOverlaySlice(mapping, plane);
      overlay.interpolate(objinterpolate);
      overlay.addtoscene(scene);
      scenes.overlayObjects[view] = overlay;
    }
    if (internal.lastzoom === null) return;
    this.zoomViewers(internal.lastzoom);
    internal.lastzoom = null;
  }

  /** Shows the present slices and frame. */
  updatescene(): void {
    const { internal, scenes } = this;
    if (!internal.volume) return;
    this.ensureviewersexist(true);
    const { frame, imagedim, showdecorations } = internal;
    const imageFrame = util.range(frame, 0, imagedim[3] - 1);
    const overlayFrame = util.range(frame, 0, internal.objectmapnumframes - 1);
    for (let view = 0; view < this.getmaxviewers(); view++) {
      const slice = scenes.imageObjects[view]!;
      slice.setsliceno(this.computeslice(view), imageFrame, internal.imagetransferfunction);
      slice.showdecorations(showdecorations);
      const mapper = internal.objectmaptransferfunction;
      scenes.overlayObjects[view]?.setsliceinmm(slice, this.getmmsl(view), overlayFrame, mapper);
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

  /** A mosaic has no cursor. */
  override updatemousecoordinates(): void {}

  override handleresize(): void {
    super.handleresize();
    const { numrows, numcols } = this.internal;
    this.updateviewports(numrows, numcols);
    this.updateResizeObservers();
  }

  /** Sets the size of the grid, from 1 × 1 to 8 × 8, and resets the views. */
  updateviewports(rows: number, columns: number): void {
    const { internal } = this;
    if (!internal.volume) return;
    const grid = limitGrid(rows, columns);
    internal.numrows = internal.datgui.data.numrows = grid.rows;
    internal.numcols = internal.datgui.data.numcols = grid.columns;
    this.scenes.views.forEach((view, i) => {
      if (!view) return;
      view.controls.normViewport = this.computeviewport(i);
      view.controls.reset();
    });
    this.updatescene();
  }

  /** Sets the first slice, the step from view to view (−20 to 20, never 0) and the frame. */
  setslices(first: number, increment: number, frame: number): void {
    const { internal } = this;
    const { imagedim, plane, datgui } = internal;
    const slices = limitSlices(first, increment, imagedim[plane]);
    internal.firstslice = datgui.data.first = slices.first;
    internal.increment = datgui.data.increment = slices.increment;
    internal.frame = datgui.data.tcoord = Math.floor(frame || 0);
    this.showControls();
    this.updatescene();
  }

  /** Goes round at both ends. */
  override setframe(frame: number): void {
    const { firstslice, increment, maxnumframes, volume } = this.internal;
    const last = maxnumframes - 1;
    const next = frame < 0 ? last : frame;
    const wanted = next > last ? 0 : Math.floor(next);
    if (volume && wanted !== this.internal.frame) this.setslices(firstslice, increment, wanted);
  }

  override getframe(): number {
    return this.internal.frame;
  }

  /** Names the views and what lies at their sides. */
  protected override paintLabels(context: CanvasRenderingContext2D, size: SurfaceSize): void {
    const { volume, layoutcontroller, showdecorations } = this.internal;
    if (!volume || !showdecorations) return;
    context.fillStyle = layoutcontroller!.isCanvasDark() ? "#dd7700" : "#884400";
    for (let view = 0; view < this.getmaxviewers(); view++) {
      this.labelView(view, volume, context, size);
    }
    if (!hasLabels(this.computeviewport(0), size)) this.labelGrid(volume, context, size);
  }

  private labelGrid(
    volume: QivWebImage,
    context: CanvasRenderingContext2D,
    size: SurfaceSize,
  ): void {
    const first = this.computeviewport(0);
    const last = this.computeviewport(this.getmaxviewers() - 1);
    const grid = { x0: first.x0, y0: first.y0, x1: last.x1, y1: last.y1 };
    const { letters } = nameSlice(volume, this.internal.plane, 0);
    const fontsize = Math.max(webutil.getfontsize(size), smallestLabel);
    context.font = `${fontsize}px Arial`;
    writeLabels(context, labelGrid(grid, size, letters, fontsize));
  }

  private labelView(
    view: number,
    volume: QivWebImage,
    context: CanvasRenderingContext2D,
    size: SurfaceSize,
  ): void {
    const { plane, imagedim, frame, maxnumframes, objectmap } = this.internal;
    const slice = this.computeslice(view);
    if (slice < 0 || slice >= imagedim[plane]) return;
    const { name, letters, half } = nameSlice(volume, plane, slice);
    const viewport = this.computeviewport(view);
    if (!hasLabels(viewport, size)) {
      context.font = `${smallestLabel}px Arial`;
      return writeLabels(context, [labelHalf(viewport, size, half)]);
    }
    // The frames of an overlay that was cleared can still be chosen, but show nothing of their own.
    const frames = objectmap ? maxnumframes : imagedim[3];
    const frameName = frames > 1 ? ` (fr=${Math.min(frame, frames - 1)})` : "";
    const title = `${name}=${slice}${half && ` (${half})`}${frameName}`;
    const usualFont = webutil.getfontsize(size);
    const { labels, fontsize } = labelView(viewport, size, title, letters, usualFont);
    context.font = `${fontsize}px Arial`;
    writeLabels(context, labels);
  }

  // Image and overlay

  deleteoldobjectmap_artifacts(): void {
    const { objectmap } = this.internal;
    this.deleteoldobjectmap();
    this.internal.objectmap = objectmap;
  }

  deleteoldimage_artifacts(): void {
    this.deleteoldimage(false);
  }

  /** Shows an image. One of the same size leaves plane, slices and zoom; the overlay always goes. */
  override setimage(image: QivWebImage): void {
    const { internal } = this;
    this.disable_renderloop();
    const samesize = internal.volume?.hasSameSizeAndOrientation(image) ?? false;
    if (samesize) internal.lastzoom = this.scenes.views[0]?.controls.getZoomFactor() ?? null;
    this.deleteoldimage_artifacts();
    internal.volume = image;
    if (!samesize) {
      internal.imagedim = this.foldedDimensions(image);
      internal.imagespa = image.getSpacing().slice(0, 3) as Vec3;
      const [, , depth, frames] = internal.imagedim;
      internal.plane = 2;
      internal.firstslice = Math.min(Math.round(depth / 2), depth - 1);
      internal.increment = 1;
      internal.frame = 0;
      internal.maxnumframes = frames;
    }
    const [low, high] = imagesmoothreslice.imageIntensityRanges(image).full;
    internal.imagetransferfunction = util.mapstepcolormapfactory(low, high, 255);
    this.setimageplane(internal.plane, true);
    if (!samesize) this.handleresize();
    this.warnOfPlace();
    this.updateImageChangedObservers("image");
  }

  /** Shows another plane; `force` builds the views anew even for the same one. */
  setimageplane(plane: Plane = this.internal.plane, force = false): void {
    const { internal } = this;
    const { volume } = internal;
    if (!volume || (plane === internal.plane && !force)) return;
    // Other viewers only hear of the colours in which the new views show in the end.
    this.links.colors.whileClosed(() => this.buildViews(volume, plane));
    this.updateColormapObservers(internal.colormapControllerPayload!);
  }

  /** Starts over for an image and a plane, with the overlay that there is. */
  private buildViews(volume: QivWebImage, plane: Plane): void {
    const { internal } = this;
    const { objectmap } = internal;
    this.deleteoldimage_artifacts();
    const receive = this.updatetransferfunctions.bind(this);
    this.findColormapController().setimage(volume, receive, 1);

    const imagesize = volume.getImageSize();
    internal.plane = plane;
    internal.s_width = widthOfView(imagesize, plane);
    // The cameras stand one length of the image outside it.
    internal.s_depth = 2.5 * Math.max(...imagesize);
    this.scenes.imageObjects = [];
    this.scenes.views = [];
    internal.displaymodes = volume.getOrientation().invaxis.map((axis) => anatomy[axis].name);
    this.enable_renderloop();
    this.createdatgui();
    if (!objectmap) return;
    internal.objectmap = objectmap;
    this.setobjectmapplane(plane, true);
  }

  /** `plainmode` shows an image of labels, and null goes by the colour mode. */
  override setobjectmap(
    overlay: QivWebImage,
    plainmode: boolean | null = false,
    colormapmode: OverlayMode | "Auto" = "Auto",
  ): void {
    const { internal } = this;
    if (!internal.volume) {
      webutil.createAlert(needsImageText, true);
      return;
    }
    this.disableClustering();
    this.keepObjectmap(overlay);
    internal.maxnumframes = Math.max(internal.imagedim[3], internal.objectmapnumframes);
    this.setobjectmapplane(
      internal.plane,
      true,
      plainmode ?? colormapmode === "Objectmap",
      colormapmode,
    );
    this.warnOfPlace();
    this.updateImageChangedObservers("overlay");
  }

  /** Builds what shows the overlay anew. */
  setobjectmapplane(
    plane: Plane = this.internal.plane,
    force = false,
    plainmode = false,
    colormapmode: OverlayMode | "Auto" = "Auto",
  ): void {
    const { internal } = this;
    if (plane === internal.plane && !force) return;
    this.deleteoldobjectmap_artifacts();
    this.ensureviewersexist(true);
    internal.cmapcontroller!.addobjectmap(internal.objectmap, plainmode, colormapmode);
    this.updatescene();
  }

  override clearobjectmap(): void {
    const { internal } = this;
    if (!internal.objectmap) return;
    this.deleteoldobjectmap();
    internal.cmapcontroller!.removeobjectmap();
    internal.objectmaptransferinfo = { isfunctional: false, colormode: "Objectmap" };
    this.nameFiles();
    this.drawlabels();
    this.requestDraw();
  }

  // Controls and state

  createdatgui(): void {
    const { internal } = this;
    const { firstslice, increment, frame, numrows, numcols, showdecorations } = internal;
    Object.assign(internal.datgui.data, {
      first: firstslice,
      increment,
      tcoord: frame,
      numrows,
      numcols,
      decorations: showdecorations,
    });
    buildMosaicControls(this);
  }

  private showControls(): void {
    for (const control of this.internal.corefolder?.controllers ?? []) control.updateDisplay();
  }

  override getElementState(storeImages = false): ViewerElementState {
    const state = super.getElementState(storeImages);
    return { ...state, data: { ...this.internal.datgui.data } };
  }

  /** Another plane resets the colours, and so it comes before them. */
  protected override restoreView({ displaymode }: Record<string, unknown>): void {
    const plane = this.internal.displaymodes.findIndex((name) => name === displaymode);
    if (plane >= 0) this.setimageplane(plane as Plane);
  }

  override setElementState(state: unknown = null): boolean {
    if (!super.setElementState(state)) return false;
    const { internal } = this;
    if (internal.volume) {
      const { data } = internal.datgui;
      const stored = { ...data, ...(state as ViewerElementState).data };
      const numberOf = (value: unknown) => parseInt(String(value), 10);
      internal.showdecorations = data.decorations = Boolean(stored.decorations);
      this.updateviewports(numberOf(stored.numrows), numberOf(stored.numcols));
      const { first, increment, tcoord } = stored;
      this.setslices(numberOf(first), numberOf(increment), numberOf(tcoord));
    }
    this.setElementStateCameras(state);
    return true;
  }
}

webutil.defineElement("qivweb-mosaicviewer", MosaicViewerElement, ["qivweb-viewerlayoutelement"]);
