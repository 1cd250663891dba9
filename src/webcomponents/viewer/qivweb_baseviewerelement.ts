import { reasonText } from "../../core/reasontext.js";
import type { GUI } from "lil-gui";
import { html } from "lit-html";
import type { Vec3 } from "../../core/types.js";
import type { ColorMapControllerPayload } from "../../coreweb/colormappayload.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { clearColorScale, drawColorScale } from "./colorscaledrawing.js";
import { DrawnViewerElement } from "./drawnviewerelement.js";
import type { ColormapControllerElement } from "../colors/qivweb_colormapcontrollerelement.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { Viewer } from "./viewer.js";
import type { SceneObject } from "./viewerfields.js";
import {
  camerasOf,
  readViewerState,
  type RestoredState,
  type ViewerElementState,
} from "./viewerstate.js";

/** Frames a second. */
const usualRate = 20;

export type ViewerMode = "full" | "left" | "right";

/**
 * Shows one image and at most one overlay in a number of views, which share the canvas of a layout
 * element.
 *
 * A second viewer may share the layout. The first one, its master, then draws for both.
 * @attr qiv-layoutwidgetid selector of the layout element
 * @attr qiv-colormapeditorid selector of the colormap controller
 * @attr qiv-otherviewer selector of the master, for a second viewer
 * @attr qiv-simplemode "1" or "true" for fewer controls
 */
export abstract class BaseViewerElement extends DrawnViewerElement implements Viewer {
  /** Where this viewer's part of the layout starts and how wide it is, both from 0 to 1. */
  cleararea: [start: number, width: number] = [0, 1];
  private movietimer: ReturnType<typeof setTimeout> | undefined;

  setName(name: string): void {
    this.internal.name = name;
  }

  getName(): string {
    return this.internal.name;
  }

  /** The cursor as voxel indices and frame, in viewers that have one. */
  getViewerCrossHairs(): number[] | null {
    return null;
  }

  getLayoutController(): ViewerLayoutElement | null {
    return this.internal.layoutcontroller;
  }

  getSliceMeshes(): (SceneObject | null)[] | null {
    return this.internal.slices;
  }

  getOverlaySliceMeshes(): (SceneObject | null)[] | null {
    return this.internal.overlayslices;
  }

  /** Shows clusters of any size. */
  disableClustering(): void {
    const controller = this.internal.cmapcontroller;
    if (!controller) return;
    controller.setElementState({ ...controller.getElementState(), clustersize: 0 });
    controller.updateTransferFunctions(true);
  }

  /** Counts components as further frames, in the list itself. */
  remapDimensionsTo4D(dim: number[]): void {
    if (dim[4] > 1) dim.splice(3, 2, dim[3] * dim[4], 1);
  }

  // What the kinds of viewers do alike with images

  /** Voxels along x, y and z, and frames with the components among them. */
  protected foldeddimensions(image: QivWebImage): number[] {
    const dimensions = image.getDimensions();
    this.remapDimensionsTo4D(dimensions);
    return dimensions;
  }

  protected findcolormapcontroller(): ColormapControllerElement {
    const selector = this.getAttribute("qiv-colormapeditorid")!;
    this.internal.cmapcontroller ??= document.querySelector<ColormapControllerElement>(selector);
    return this.internal.cmapcontroller!;
  }

  /** Why an overlay can't be shown, unless it can. */
  protected objectiontoobjectmap(overlay: QivWebImage): string | null {
    const { volume } = this.internal;
    if (!volume) return "can not load objectmap if no image is in memory";
    const names = [overlay, volume].map((image) => image.getOrientationName());
    if (names[0] === names[1]) return null;
    return (
      `Loaded objectmap from has a different orientation (${names.join(" vs ")})` +
      " than currently loaded image"
    );
  }

  /** Takes an overlay, whose centre lies on that of the image. */
  protected keepobjectmap(overlay: QivWebImage): void {
    const { internal } = this;
    const { imagedim, imagespa } = internal;
    const dimensions = this.foldeddimensions(overlay);
    const spacing = overlay.getSpacing().slice(0, 3) as Vec3;
    internal.objectmap = overlay;
    internal.objectmapspa = spacing;
    internal.objectmapnumframes = dimensions[3];
    internal.objectmapshift = spacing.map(
      (size, axis) => 0.5 * (dimensions[axis] * size - imagedim[axis] * imagespa[axis]),
    ) as Vec3;
  }

  // Connection

  /** To be called when the element is connected; the layout and a master stand before it. */
  connectedCallbackBase(): void {
    const { internal } = this;
    // An element that is moved within the page knows its partners.
    if (internal.layoutcontroller) return;
    const find = (attribute: string) => {
      const selector = this.getAttribute(attribute);
      return selector ? document.querySelector<HTMLElement>(selector) : null;
    };
    internal.layoutcontroller = find("qiv-layoutwidgetid") as ViewerLayoutElement | null;
    internal.simplemode = ["1", "true"].includes(this.getAttribute("qiv-simplemode") ?? "");
    const resize = () => {
      if (!this.is_slave_viewer) this.handleresize();
    };
    window.addEventListener("resize", resize);
    internal.layoutcontroller?.addEventListener("resize", resize);

    const master = find("qiv-otherviewer") as BaseViewerElement | null;
    if (!master) return;
    this.is_slave_viewer = true;
    this.master_viewer = master;
    master.setSlaveViewer(this);
  }

  /** Shows the layout's group of tools, once they are built. */
  finalizeTools(): HTMLElement {
    return webutil.unfoldGroup(this.internal.layoutcontroller!.getdockbar());
  }

  /** Closes the section with the viewer's controls. */
  collapseCore(): void {
    const layout = this.internal.layoutcontroller!;
    webutil.closeCollapseElement(layout.getcorecontrols(this.is_slave_viewer));
  }

  // Colours

  /** Takes colours from the colormap controller, or from another viewer's. */
  updatetransferfunctions(payload: ColorMapControllerPayload): void {
    const { internal } = this;
    internal.colormapControllerPayload = payload;
    if (payload.image) internal.imagetransferfunction = payload.image;
    for (const slice of internal.slices ?? []) {
      if (payload.image) slice?.setnexttimeforce();
      slice?.interpolate(payload.interpolate);
    }
    if (internal.overlayslices?.[0]) {
      if (payload.objectmap) {
        internal.objectmaptransferfunction = payload.objectmap;
        internal.objectmaptransferinfo = payload.functionalparams!;
      }
      for (const slice of internal.overlayslices) {
        if (payload.objectmap) slice?.setnexttimeforce();
        slice?.interpolate(payload.objinterpolate);
      }
    }
    this.setcoordinates();
    this.updateColormapObservers(payload);
    this.drawcolorscale();
    this.requestDraw();
  }

  clearcolorscale(): void {
    clearColorScale(this);
  }

  /** Shows what the colours of a functional overlay mean. */
  drawcolorscale(): void {
    drawColorScale(this);
  }

  // Two viewers in one layout

  setSlaveViewer(other: BaseViewerElement): void {
    this.slave_viewer = other;
    this.addMouseObserver(other);
    this.addResizeObserver(other);
    other.addMouseObserver(this);
    this.requestDraw();
  }

  /** Whether a place of the layout, in pixels from its left, belongs to this viewer. */
  getInsideViewer(x: number): boolean {
    const [start, share] = this.cleararea;
    const width = this.internal.layoutcontroller!.getviewerwidth();
    return x >= width * start && x <= width * (start + share);
  }

  /** Gives the viewer the whole layout, or the part `size` of it at one side. */
  setViewerMode(mode: ViewerMode = "full", size = 0.5): ViewerMode {
    if (mode === "left") this.cleararea = [0, size];
    else if (mode === "right") this.cleararea = [1 - size, size];
    else this.cleararea = [0, 1];
    return mode === "left" || mode === "right" ? mode : "full";
  }

  /** On the second viewer of a layout: divides it, with the part `left` for the first. */
  setDualViewerMode(left = 0.5): void {
    const master = this.master_viewer;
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

  // The movie

  /** Starts or stops the movie; without an argument shows its next frame. */
  playStopMovie(val?: boolean): void {
    const { datgui, play_movie_controller } = this.internal;
    if (val === undefined) play_movie_controller?.updateDisplay();
    else datgui.data.playing = val;
    clearTimeout(this.movietimer);
    if (!datgui.data.playing) return;
    const delay = 1000 / (datgui.data.rate || usualRate);
    this.setframe(this.getframe() + 1);
    this.movietimer = setTimeout(() => this.playStopMovie(), delay);
  }

  createmoviecontrols(folder: GUI): void {
    const { internal } = this;
    const data = Object.assign(internal.datgui.data, { rate: usualRate, playing: false });
    folder.add(data, "rate", 1, 40).name("Frames/s");
    internal.play_movie_controller = folder
      .add(data, "playing")
      .name("Play Movie")
      .onChange((isplaying: boolean) => this.playStopMovie(isplaying));
  }

  /** Shows a dialog about the image and the overlay. */
  viewerInformation(): void {
    const { volume, objectmap } = this.internal;
    const describe = (image: QivWebImage | null, name: string) =>
      image
        ? webutil.markup(image.getDetailedDescription(name))
        : html`No ${name.toLowerCase()} loaded`;
    const look =
      "padding: 5px; max-height: 60vh; overflow-y: auto; color: #fefefe; background: #000000";
    webutil.showDialog({
      title: "Viewer Information",
      message: html`<div .style=${look}>
        ${describe(volume, "Image")}<br /><br />${describe(objectmap, "Overlay")}
      </div>`,
      buttons: [],
    });
  }

  // State

  /** What the viewer shows; images only when asked for. */
  getElementState(storeImages = false): ViewerElementState {
    const { internal } = this;
    const { cmapcontroller, viewerleft, snapshotcontroller, subviewers } = internal;
    const volume = storeImages ? internal.volume : null;
    const objectmap = volume ? internal.objectmap : null;
    const state: ViewerElementState = {
      image: volume?.serializeToJSON() ?? "",
      overlay: objectmap?.serializeToJSON() ?? "",
      colortype: objectmap ? this.getcolortype() : "",
    };
    if (cmapcontroller) state.colormap = cmapcontroller.getElementState();
    if (viewerleft) state.viewerleft = viewerleft;
    if (snapshotcontroller) state.snapshotcontroller = snapshotcontroller.getElementState();
    if (subviewers?.length) {
      state.subviewers = subviewers.flatMap((view) => view?.controls.serializeCamera() ?? []);
    }
    return state;
  }

  /**
   * Restores what `getElementState` gave. False says that there was nothing to restore, or that its
   * images can't be read: the viewer is then as it was.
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
    // Other viewers only hear of the colours in which the restored images show in the end.
    internal.ignorecolormapobservers = true;
    try {
      // An image of the same size would keep an overlay that the state doesn't have.
      if (stored.image && !stored.overlay) this.clearobjectmap();
      if (stored.image) this.setimage(stored.image);
      if (stored.overlay) {
        this.setobjectmap(stored.overlay, stored.colortype === "Objectmap", stored.colortype);
      }
      this.restoreview(stored.data);
    } finally {
      internal.ignorecolormapobservers = false;
    }
    internal.cmapcontroller?.copyElementState(stored.colormap);
    internal.cmapcontroller?.updateTransferFunctions(true);
    internal.snapshotcontroller?.setElementState(stored.snapshotcontroller);
    return true;
  }

  /**
   * Called while a state is restored, between the images and their colours: a change of view that
   * resets colours belongs here.
   */
  protected restoreview(_data: Record<string, unknown>): void {}

  /** Restores the cameras of a state; the last step, since other changes reset them. */
  setElementStateCameras(state: unknown): void {
    this.resetViewers();
    camerasOf(state).forEach((camera, i) => {
      this.internal.subviewers?.[i]?.controls.parseCamera(camera);
    });
  }

  /** Keeps the present state until `restoreState`. */
  storeState(): void {
    this.internal.saveState = this.getElementState();
  }

  restoreState(): void {
    if (this.internal.saveState) this.setElementState(this.internal.saveState);
  }
}
