import type { GUI } from "lil-gui";
import { reasonText } from "../../core/reasontext.js";
import type { ColorMapControllerPayload, OverlayMode } from "../../coreweb/colormappayload.js";
import { storeImage, type ImageStorage } from "../../coreweb/stateimages.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { imageIntensityRanges } from "../../algorithms/filters/intensityrange.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels, type VoxelMapping } from "../../dataobjects/voxelmapping.js";
import type {
  ColormapControllerElement,
  ObjectmapState,
} from "../colors/qivweb_colormapcontrollerelement.js";
import type { SurfaceSize } from "../../coreweb/viewgeometry.js";
import { requirePartner } from "../page/partners.js";
import type { Painter } from "../page/sharedcanvas.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import { paintColorScale } from "./colorscaledrawing.js";
import { FrameMovie } from "./framemovie.js";
import type { ImageChangedObserver, Viewer } from "./viewer.js";
import { ViewerFields } from "./viewerfields.js";
import { warnOfGuess, warnOfPlace } from "./placewarning.js";
import { ShownFiles } from "./shownfiles.js";
import { foldComponents, ShownImages } from "./shownimages.js";
import { restoreCameras } from "./keptcameras.js";
import { gridOf, type VoxelGrid } from "../../dataobjects/voxelgrid.js";
import { showInformation } from "./viewerinformation.js";
import { ViewerLinks } from "./viewerlinks.js";
import type {
  ColormapObserver,
  CursorInMm,
  CursorPlane,
  CursorState,
  FrameChangedObserver,
  ImageChange,
  MouseObserver,
  SnapShotController,
  ViewerResizeObserver,
} from "./viewerobservers.js";
import { ViewerScenes, type SceneObject } from "./viewerscenes.js";
import {
  camerasOf,
  readViewerState,
  type RestoredState,
  type ViewerElementState,
} from "./viewerstate.js";

const noImage = "can not load objectmap if no image is in memory";

export type ViewerMode = "full" | "left" | "right";

/**
 * Shows an image, and perhaps an overlay, in several views on the canvas of a layout element. Each kind
 * of viewer decides which views it has, and what they show.
 *
 * A second viewer may share the layout. The first one, its master, then draws for both.
 * @attr qiv-layoutwidgetid selector of the layout element
 * @attr qiv-colormapeditorid selector of the colormap controller
 * @attr qiv-otherviewer selector of the master, for a second viewer
 * @attr qiv-simplemode "1" or "true" for fewer controls
 */
export abstract class BaseViewerElement extends HTMLElement implements Viewer {
  readonly shown = new ShownImages((image, overlay) => this.mapOverlay(image, overlay));
  readonly internal = new ViewerFields(this.shown);
  private readonly shownFiles = new ShownFiles();
  readonly links = new ViewerLinks<BaseViewerElement>(this);
  readonly scenes: ViewerScenes = new ViewerScenes(this);
  private readonly movie = new FrameMovie(this);
  /** Removes the listeners and observers that the element has added elsewhere. */
  private connection = new AbortController();
  /** Where this viewer's part of the layout starts and how wide it is, both from 0 to 1. */
  cleararea: [start: number, width: number] = [0, 1];
  private showsColorScale = true;
  /** The warnings about sides and places that hold for what is shown, and that the user has seen. */
  private placeWarnings: string[] = [];

  /** The opacity of a new overlay, from 0 to 1. */
  protected abstract getOverlayOpacity(): number;
  /**
   * Builds the objects that show a new image. `before` is the previous image if it had the same size
   * and orientation, so that its views can be used again.
   */
  protected abstract showImage(image: QivWebImage, before: QivWebImage | null): void;
  /** Builds the objects that show the overlay. */
  protected abstract showOverlay(mapping: VoxelMapping): void;
  /** Restores the controls from a state. `grid` is the grid to which stored voxel indices refer. */
  protected abstract restoreControls(stored: Record<string, unknown>, grid: VoxelGrid | null): void;
  /** Builds the viewer's controls. With `sameSize`, only adapts those for colours. */
  abstract createdatgui(sameSize?: boolean): void;
  abstract setframe(frame: number): void;
  abstract getframe(): number;
  /** Updates the scenes. Viewers with a cursor can also move it in this way. */
  abstract setcoordinates(): void;
  /** Called when the cursor of the other viewer in the layout has moved. */
  abstract updatemousecoordinates(
    mm: CursorInMm,
    plane: CursorPlane,
    mousestate: CursorState,
  ): void;
  /** Paints all labels and read-outs, in colours that suit the background. */
  protected abstract paintLabels(context: CanvasRenderingContext2D, size: SurfaceSize): void;

  constructor() {
    super();
    this.shown.addEventListener("change", () => {
      this.nameFiles();
      this.repaintLabels();
    });
  }

  // Connection

  /** Call it in `connectedCallback`. The layout, and the master if any, must come earlier in the page. */
  connectedCallbackBase(): void {
    const { internal, links } = this;
    const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
    internal.layoutcontroller = layout;
    internal.simplemode = ["1", "true"].includes(this.getAttribute("qiv-simplemode") ?? "");
    this.connection = new AbortController();
    const { signal } = this.connection;
    const resize = () => {
      if (!links.master) this.handleresize();
    };
    window.addEventListener("resize", resize, { signal });
    layout.addEventListener("resize", resize, { signal });
    if (this.hasAttribute("qiv-otherviewer")) {
      links.master = requirePartner<BaseViewerElement>(this, "qiv-otherviewer");
      links.master.setSlaveViewer(this);
    }
    layout.lowerCanvas.add(this.paint, signal);
    // A viewer that was moved within the page continues as before.
    this.scenes.takeInput(true);
    if (this.shown.image) this.handleresize();
  }

  disconnectedCallback(): void {
    this.connection.abort();
    this.scenes.takeInput(false);
    this.playStopMovie(false);
    this.links.master?.links.removeSlave();
    this.links.master = null;
  }

  /** The colormap controller. It is only looked up when the first image comes. */
  protected findColormapController(): ColormapControllerElement {
    this.internal.cmapcontroller ??= requirePartner(this, "qiv-colormapeditorid");
    return this.internal.cmapcontroller;
  }

  get is_slave_viewer(): boolean {
    return this.links.master !== null;
  }

  /** @public */
  get master_viewer(): BaseViewerElement | null {
    return this.links.master;
  }

  get slave_viewer(): BaseViewerElement | null {
    return this.links.slave;
  }

  // What is shown

  setName(name: string): void {
    this.internal.name = name;
  }

  getName(): string {
    return this.internal.name;
  }

  getimage(): QivWebImage | null {
    return this.shown.image;
  }

  getobjectmap(): QivWebImage | null {
    return this.shown.overlay;
  }

  getOverlayMapping(): VoxelMapping | null {
    return this.shown.getOverlayMapping();
  }

  /** Finds the voxels of an overlay that belong to those of the image. */
  protected mapOverlay(image: QivWebImage, overlay: QivWebImage): VoxelMapping {
    return mapVoxels(image, overlay);
  }

  getcolortype(): OverlayMode {
    return this.shown.overlayStyle.colormode;
  }

  getViewerCrossHairs(): readonly number[] | null {
    return null;
  }

  getColormapController(): ColormapControllerElement | null {
    return this.internal.cmapcontroller;
  }

  getLayoutController(): ViewerLayoutElement | null {
    return this.internal.layoutcontroller;
  }

  getViewerDimensions(): [width: number, height: number] {
    const layout = this.internal.layoutcontroller!;
    return [layout.getviewerwidth(), layout.getviewerheight()];
  }

  /** @public */
  getSliceMeshes(): (SceneObject | null)[] {
    return this.scenes.imageObjects;
  }

  /** @public */
  getOverlaySliceMeshes(): (SceneObject | null)[] {
    return this.scenes.overlayObjects;
  }

  /** Shows a dialog about the image and the overlay. */
  viewerInformation(): void {
    showInformation(this.getimage(), this.getobjectmap());
  }

  /**
   * Changes a list of dimensions so that components count as further frames.
   * @public
   */
  remapDimensionsTo4D(dim: number[]): void {
    foldComponents(dim);
  }

  // Image and overlay

  /** Whether an image has the size and orientation of the present one, so that the views can stay. */
  protected fitsViews(image: QivWebImage): boolean {
    return this.shown.image?.hasSameSizeAndOrientation(image) ?? false;
  }

  /** Whether the overlay would stay if `setimage` got this image. */
  protected keepsOverlay(_image: QivWebImage): boolean {
    return false;
  }

  getImagesReplacedBy(image: QivWebImage | null): (QivWebImage | null)[] {
    if (!image) return [];
    return [this.getimage(), this.keepsOverlay(image) ? null : this.getobjectmap()];
  }

  /** Shows an image. The views stay as they are if it has the size and orientation of the last one. */
  setimage(image: QivWebImage): true {
    const { shown, internal } = this;
    // These two calls can fail, so they come before anything is changed.
    internal.layoutcontroller!.getrenderer();
    imageIntensityRanges(image);
    const controller = this.findColormapController();
    const sameSize = this.fitsViews(image);
    const overlay = this.keepsOverlay(image) ? controller.getObjectmapState() : null;
    const { frames, image: before } = shown;

    this.disable_renderloop();
    this.deleteoldimage(sameSize);
    if (!overlay) this.deleteoldobjectmap();
    shown.setImage(image);
    internal.layoutcontroller!.endPrompt();
    const receive = this.updatetransferfunctions.bind(this);
    controller.setimage(image, receive, this.getOverlayOpacity());
    this.showImage(image, sameSize ? before : null);
    // If the overlay stays, it may lie elsewhere in the new image.
    this.rebuildOverlay();
    this.enable_renderloop();

    this.createdatgui(sameSize && shown.frames === frames);
    controller.restoreObjectmap(overlay);
    this.initializeMouseObservers(sameSize);
    if (sameSize) this.drawlabels();
    else this.handleresize();
    this.announce("image");
    return true;
  }

  setobjectmap(
    overlay: QivWebImage,
    plainmode: boolean | null = false,
    colormapmode: OverlayMode | "Auto" = "Auto",
  ): void {
    this.setobjectmap_internal(overlay, plainmode, colormapmode);
  }

  /** Does the work of `setobjectmap`. Returns whether the overlay could be shown. */
  setobjectmap_internal(
    overlay: QivWebImage,
    plainmode: boolean | null = false,
    colormapmode: OverlayMode | "Auto" = "Auto",
  ): boolean {
    const { shown, internal } = this;
    if (!shown.image) {
      void webutil.alertDialog(noImage);
      return false;
    }
    const { frames } = shown;
    this.disableClustering();
    shown.setOverlay(overlay);
    this.rebuildOverlay();
    if (shown.frames !== frames) this.createdatgui();
    const isPlain = plainmode ?? colormapmode === "Objectmap";
    internal.cmapcontroller!.addobjectmap(overlay, isPlain, colormapmode);
    this.drawlabels();
    this.announce("overlay");
    return true;
  }

  /** A tool that owns the overlay replaces this method by its own. */
  objectionToOverlay(_overlay: QivWebImage): string | null {
    return this.shown.image ? null : noImage;
  }

  restoreOverlay({ objectmap, plainmode, settings }: ObjectmapState): void {
    // Other viewers are only told of the final colours.
    this.links.colors.whileClosed(() => this.setobjectmap(objectmap, plainmode, settings.funcmode));
    this.internal.cmapcontroller!.copyElementState(settings);
  }

  clearobjectmap(): void {
    const { shown, internal } = this;
    if (!shown.overlay) return;
    const { frames } = shown;
    this.deleteoldobjectmap();
    internal.cmapcontroller!.removeobjectmap();
    if (shown.frames !== frames) this.createdatgui();
    this.drawlabels();
    this.updateImageChangedObservers("overlay");
    this.requestDraw();
  }

  private rebuildOverlay(): void {
    this.scenes.releaseOverlay();
    const mapping = this.getOverlayMapping();
    if (mapping) this.showOverlay(mapping);
  }

  /**
   * Tells observers of a new image or overlay. Also warns the user if headers leave sides or places in
   * doubt, but not again of what the last warning said.
   */
  private announce(change: ImageChange): void {
    const { shown, links } = this;
    const image = shown.image!;
    const other = change === "image" ? links.partner?.getimage() : null;
    const warnings = [
      warnOfPlace(image, shown.getOverlayMapping()),
      other ? warnOfGuess("The cross-hairs", mapVoxels(other, image)) : "",
    ];
    const news = warnings.filter((warning) => warning && !this.placeWarnings.includes(warning));
    this.placeWarnings = warnings;
    // If this viewer follows another one, that one has shown the warning.
    if (news.length > 0 && !links.images.isClosed) webutil.createAlert(news.join(" "), true);
    this.updateImageChangedObservers(change);
  }

  /** Removes the overlay and the objects that show it. */
  deleteoldobjectmap(): void {
    this.scenes.releaseOverlay();
    this.shown.clearOverlay();
  }

  /** Removes the objects that show the image. Views and overlay only stay with `sameSize`. */
  deleteoldimage(sameSize = false): void {
    if (!sameSize) this.deleteoldobjectmap();
    this.scenes.releaseImage(sameSize);
  }

  // Drawing

  /** The number of views that may be drawn, counted from the first one. */
  getmaxviewers(): number {
    return this.scenes.views.length;
  }

  /** Stops drawing and the movie. Call it before scenes are rebuilt. */
  disable_renderloop(): void {
    this.scenes.isEnabled = false;
    this.playStopMovie(false);
  }

  /** Allows drawing again, by `requestDraw` or `renderloop`. */
  enable_renderloop(): void {
    this.scenes.isEnabled = true;
  }

  requestDraw(): void {
    this.scenes.requestDraw();
  }

  /** Draws immediately. */
  renderloop(): 0 {
    this.scenes.draw();
    return 0;
  }

  private readonly paint: Painter = (context, size) => {
    const { shown, internal, cleararea } = this;
    if (!shown.image) return;
    this.paintLabels(context, size);
    if (!this.showsColorScale) return;
    const isDark = internal.layoutcontroller!.isCanvasDark();
    const place = { area: cleararea, ismosaic: internal.ismosaic, isDark };
    paintColorScale(context, size, shown, place);
  };

  /** Call it when a label, a read-out or the colour scale has changed. */
  protected repaintLabels(): void {
    this.internal.layoutcontroller?.lowerCanvas.requestPaint();
  }

  drawlabels(): void {
    this.repaintLabels();
  }

  /**
   * Hides the colour scale until `drawcolorscale` is called.
   * @public
   */
  clearcolorscale(): void {
    this.showsColorScale = false;
    this.repaintLabels();
  }

  drawcolorscale(): void {
    this.showsColorScale = true;
    this.repaintLabels();
  }

  resetViewers(): void {
    this.scenes.resetCameras();
  }

  /** Zooms all views. A factor below 1 magnifies. */
  zoomViewers(factor = 0.9): void {
    this.scenes.zoom(factor);
  }

  /** Fits the layout and the views to the present size of the page. */
  handleresize(): void {
    const layout = this.internal.layoutcontroller;
    if (!layout || !(layout.getviewerwidth() >= 2)) return;
    if (!this.is_slave_viewer) layout.handleresize();
    for (const view of this.scenes.views) view?.controls.handleResize();
    this.requestDraw();
  }

  handleColorModeChange(dark = true): void {
    this.internal.layoutcontroller!.setDarkMode(dark);
    this.handleresize();
  }

  setSnapShotController(controller: SnapShotController | null): void {
    this.internal.snapshotcontroller = controller;
  }

  getSnapShotController(): SnapShotController | null {
    return this.internal.snapshotcontroller;
  }

  /** Passes the next picture to `controller`. */
  savenextrender(controller: SnapShotController): true {
    const { internal } = this;
    internal.snapshotcontroller = controller;
    this.scenes.requestPicture(controller.pictureScale, (address) =>
      controller.update(address, !internal.simplemode),
    );
    return true;
  }

  /** Starts or stops the movie. Without an argument, shows its next frame. */
  playStopMovie(isPlaying?: boolean): void {
    if (isPlaying === undefined) this.movie.step();
    else if (isPlaying) this.movie.start();
    else this.movie.stop();
  }

  /** @public */
  createmoviecontrols(folder: GUI): void {
    this.movie.createControls(folder);
  }

  /** Unfolds the layout's group of tools. Call it when all tools are built. */
  finalizeTools(): HTMLElement {
    return webutil.unfoldGroup(this.internal.layoutcontroller!.getdockbar());
  }

  /** Closes the section with the viewer's controls. */
  collapseCore(): void {
    const layout = this.internal.layoutcontroller!;
    webutil.closeCollapseElement(layout.getcorecontrols(this.is_slave_viewer));
  }

  // Colours

  /** Applies colours from this viewer's colormap controller, or from that of another viewer. */
  updatetransferfunctions(payload: ColorMapControllerPayload): void {
    const { shown, scenes } = this;
    shown.setColors(payload);
    for (const object of scenes.imageObjects) {
      if (payload.image) object?.setnexttimeforce();
      object?.interpolate(payload.interpolate);
    }
    for (const object of scenes.overlayObjects) {
      if (payload.objectmap) object?.setnexttimeforce();
      object?.interpolate(payload.objinterpolate);
    }
    this.setcoordinates();
    this.updateColormapObservers(payload);
    this.drawcolorscale();
    this.requestDraw();
  }

  /** Shows clusters of all sizes again. */
  disableClustering(): void {
    this.internal.cmapcontroller?.changeSettings({ clustersize: 0 });
  }

  // Observers

  addMouseObserver(observer: MouseObserver, signal?: AbortSignal): void {
    this.links.mouse.add(observer, signal);
  }

  removeMouseObserver(observer: MouseObserver): void {
    this.links.mouse.remove(observer);
  }

  updateMouseObservers(...news: Parameters<MouseObserver["updatemousecoordinates"]>): void {
    this.links.mouse.tell((observer) => observer.updatemousecoordinates(...news));
  }

  /** Tells the mouse observers of a new image. */
  initializeMouseObservers(sameSize = false): void {
    const image = this.getimage();
    this.links.mouse.forEach((observer) =>
      observer.initialize?.(this.scenes.views, image, sameSize),
    );
  }

  addImageChangedObserver(observer: ImageChangedObserver, signal?: AbortSignal): void {
    this.links.images.add(observer, signal);
  }

  /** @public */
  removeImageChangedObserver(observer: ImageChangedObserver): void {
    this.links.images.remove(observer);
  }

  /** Shows the names of the image and the overlay above the controls. */
  private nameFiles(): void {
    const controls = this.internal.layoutcontroller!.getcorecontrols(this.is_slave_viewer);
    this.shownFiles.show(controls, this.shown.image, this.shown.overlay);
  }

  updateImageChangedObservers(mode: ImageChange = "image"): void {
    this.links.images.tell((observer) =>
      observer.handleViewerImageChanged(this, mode, this.getcolortype()),
    );
  }

  addFrameChangedObserver(observer: FrameChangedObserver, signal?: AbortSignal): void {
    this.links.frames.add(observer, signal);
  }

  /** @public */
  removeFrameChangedObserver(observer: FrameChangedObserver): void {
    this.links.frames.remove(observer);
  }

  updateFrameChangedObservers(): void {
    if (!this.getimage()) return;
    this.links.frames.tell((observer) => observer.handleFrameChanged(this.getframe()));
  }

  addColormapObserver(observer: ColormapObserver, signal?: AbortSignal): void {
    this.links.colors.add(observer, signal);
  }

  updateColormapObservers(payload: ColorMapControllerPayload): void {
    this.links.tellOfColors(payload);
  }

  addResizeObserver(observer: ViewerResizeObserver, signal?: AbortSignal): void {
    this.links.sizes.add(observer, signal);
  }

  /** @public */
  removeResizeObserver(observer: ViewerResizeObserver): void {
    this.links.sizes.remove(observer);
  }

  updateResizeObservers(): void {
    this.links.sizes.forEach((observer) => observer.handleresize(this.getViewerDimensions()));
  }

  // As an observer of other viewers

  updatecmap(
    controller: ColormapControllerElement | null,
    payload: ColorMapControllerPayload,
  ): void {
    this.links.followColors(controller, payload);
  }

  handleViewerImageChanged(viewer: Viewer, source: ImageChange, colortype: OverlayMode): void {
    this.links.followImages(viewer, source, colortype);
  }

  handleFrameChanged(frame: number): void {
    this.links.followFrame(frame);
  }

  // Two viewers in one layout

  setSlaveViewer(other: BaseViewerElement): void {
    this.links.addSlave(other);
    this.requestDraw();
  }

  /** Whether a place belongs to this viewer. `x` is in pixels from the left edge of the layout. */
  getInsideViewer(x: number): boolean {
    const [start, share] = this.cleararea;
    const width = this.internal.layoutcontroller!.getviewerwidth();
    return x >= width * start && x <= width * (start + share);
  }

  /** Gives the viewer the whole layout, or one side of it. `size` is a part of the layout's width. */
  setViewerMode(mode: ViewerMode = "full", size = 0.5): ViewerMode {
    if (mode === "left") this.cleararea = [0, size];
    else if (mode === "right") this.cleararea = [1 - size, size];
    else this.cleararea = [0, 1];
    return mode === "left" || mode === "right" ? mode : "full";
  }

  /**
   * Divides the layout between its two viewers. Call it on the second one. `left` is the part of the
   * width for the first one.
   */
  setDualViewerMode(left = 0.5): void {
    const { master } = this.links;
    if (!master) return;
    this.internal.viewerleft = left;
    if (left > 0.9) {
      this.setViewerMode("right", 0);
      master.setViewerMode("full", 1);
    } else if (left < 0.1) {
      master.setViewerMode("left", 0);
      this.setViewerMode("full", 1);
    } else {
      master.setViewerMode("left", left);
      this.setViewerMode("right", 1 - left);
    }
    master.handleresize();
  }

  // State

  /** The viewer's state. It only contains the images if `storeImages` asks for them. */
  getElementState(storeImages: ImageStorage = false): ViewerElementState {
    const { shown, scenes } = this;
    const { cmapcontroller, viewerleft, snapshotcontroller, datgui } = this.internal;
    const image = storeImages ? shown.image : null;
    const overlay = image ? shown.overlay : null;
    const state: ViewerElementState = {
      image: storeImage(image, storeImages),
      overlay: storeImage(overlay, storeImages),
      colortype: overlay ? this.getcolortype() : "",
    };
    if (cmapcontroller) state.colormap = cmapcontroller.getElementState();
    if (viewerleft !== null) state.viewerleft = viewerleft;
    if (snapshotcontroller) state.snapshotcontroller = snapshotcontroller.getElementState();
    if (scenes.views.length > 0) {
      state.subviewers = scenes.views.flatMap((view) => view?.controls.serializeCamera() ?? []);
    }
    if (shown.image) {
      state.grid = gridOf(shown.image);
      state.hasOverlay = shown.overlay !== null;
    }
    state.data = { ...datgui.data };
    return state;
  }

  /** The images that `setElementState` would remove if it got this state. */
  getImagesReplacedByState(state: object): (QivWebImage | null)[] {
    try {
      return readViewerState(state).image ? [this.getimage(), this.getobjectmap()] : [];
    } catch {
      return [];
    }
  }

  /**
   * Restores a state from `getElementState`. Returns false if there is nothing to restore, or if the
   * state's images can't be read. The viewer then stays as it was.
   */
  setElementState(state: unknown = null): boolean {
    if (typeof state !== "object" || state === null) return false;
    let stored: RestoredState;
    try {
      stored = readViewerState(state);
    } catch (error) {
      webutil.createAlert(`The saved images can't be shown again (${reasonText(error)})`, true);
      return false;
    }
    const { internal } = this;
    internal.viewerleft = stored.viewerleft ?? internal.viewerleft;
    // Other viewers are only told of the final colours of the restored images.
    this.links.colors.whileClosed(() => {
      // Otherwise an image of the same size would keep the old overlay if the state's own is refused.
      if (stored.image) this.clearobjectmap();
      if (stored.image) this.setimage(stored.image);
      if (stored.overlay) {
        this.setobjectmap(stored.overlay, false, stored.colortype);
      }
    });
    const controller = internal.cmapcontroller;
    // If the state was stored without an overlay, the present overlay keeps its own colours.
    const later = stored.hasOverlay ? null : controller?.getObjectmapState();
    controller?.copyElementState({ ...stored.colormap, ...later?.settings });
    internal.snapshotcontroller?.setElementState(stored.snapshotcontroller);
    try {
      this.restoreControls(stored.data, stored.grid);
    } catch (error) {
      console.log("---- Failed to restore the viewer's controls", error);
    }
    this.setElementStateCameras(state);
    return true;
  }

  /** Restores the cameras of a state. This must be the last step, since other changes reset them. */
  setElementStateCameras(state: unknown): void {
    this.resetViewers();
    const { image } = this.shown;
    if (!image) return;
    const { views } = this.scenes;
    restoreCameras(views, camerasOf(state), gridOf(image), this.internal.ismosaic);
  }

  /**
   * Keeps the present state for `restoreState`.
   * @public
   */
  storeState(): void {
    this.internal.saveState = this.getElementState();
  }

  /** @public */
  restoreState(): void {
    if (this.internal.saveState) this.setElementState(this.internal.saveState);
  }
}
