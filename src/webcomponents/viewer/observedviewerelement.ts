import type { ColorMapControllerPayload, OverlayMode } from "../../coreweb/colormappayload.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { BaseViewerElement } from "./qivweb_baseviewerelement.js";
import type { ColormapControllerElement } from "../colors/qivweb_colormapcontrollerelement.js";
import { createViewerFields, type ViewerFields } from "./viewerfields.js";
import type { Viewer } from "./viewer.js";
import type {
  ColormapObserver,
  CursorInMm,
  CursorPlane,
  CursorState,
  FrameChangedObserver,
  ImageChange,
  ImageChangedObserver,
  MouseObserver,
  ViewerResizeObserver,
} from "./viewerobservers.js";

type Guard =
  | "ignorecolormapobservers"
  | "ignoreimageobservers"
  | "ignoreframeobservers"
  | "ignoremouseobservers";

function removeFirst<Entry>(list: Entry[], entry: Entry): void {
  const place = list.indexOf(entry);
  if (place >= 0) list.splice(place, 1);
}

/**
 * Tells others what changes in a viewer, and follows other viewers in turn. Two viewers may observe
 * each other: whoever tells of a change takes none of that kind meanwhile, and so no echo.
 */
export abstract class ObservedViewerElement extends HTMLElement {
  readonly internal: ViewerFields = createViewerFields();

  abstract setimage(image: QivWebImage): unknown;
  /** `plainmode` shows an image of labels; a missing `colortype` is chosen from the values. */
  abstract setobjectmap(
    image: QivWebImage,
    plainmode?: boolean | null,
    colortype?: OverlayMode | "Auto",
  ): unknown;
  abstract clearobjectmap(): void;
  abstract setframe(frame: number): void;
  abstract getframe(): number;
  /** Shows the scenes anew; the kinds of viewers with a cursor also take a place for it. */
  abstract setcoordinates(): void;
  abstract updatemousecoordinates(
    mm: CursorInMm,
    plane: CursorPlane,
    mousestate: CursorState,
  ): void;
  abstract updatetransferfunctions(payload: ColorMapControllerPayload): void;

  getimage(): QivWebImage | null {
    return this.internal.volume;
  }

  getobjectmap(): QivWebImage | null {
    return this.internal.objectmap;
  }

  /** How the overlay is coloured. */
  getcolortype(): OverlayMode {
    return this.internal.objectmaptransferinfo.colormode;
  }

  getColormapController(): ColormapControllerElement | null {
    return this.internal.cmapcontroller;
  }

  /** The layout's whole viewer area in pixels. */
  getViewerDimensions(): [width: number, height: number] {
    const layout = this.internal.layoutcontroller!;
    return [layout.getviewerwidth(), layout.getviewerheight()];
  }

  /** Makes a change while the guard is up, which stands afterwards as it stood before. */
  protected withGuard(guard: Guard, change: () => void): void {
    const before = this.internal[guard];
    this.internal[guard] = true;
    try {
      change();
    } finally {
      this.internal[guard] = before;
    }
  }

  addColormapObserver(observer: ColormapObserver): void {
    this.internal.colormapobservers.push(observer);
  }

  removeColormapObserver(observer: ColormapObserver): void {
    removeFirst(this.internal.colormapobservers, observer);
  }

  updateColormapObservers(payload: ColorMapControllerPayload): void {
    const { internal } = this;
    if (internal.ignorecolormapobservers) return;
    internal.ignorecolormapobservers = true;
    try {
      for (const observer of internal.colormapobservers) {
        observer.updatecmap(internal.cmapcontroller, payload);
      }
    } finally {
      // The observers' own controllers may answer until the present event is dealt with. A timer
      // would be late: while people drag a slider, its events come before any timer.
      queueMicrotask(() => (internal.ignorecolormapobservers = false));
    }
  }

  addMouseObserver(observer: MouseObserver): void {
    this.internal.mouseobservers.push(observer);
  }

  removeMouseObserver(observer: MouseObserver): void {
    removeFirst(this.internal.mouseobservers, observer);
  }

  updateMouseObservers(mm: CursorInMm, plane: CursorPlane, mousestate: CursorState): void {
    this.withGuard("ignoremouseobservers", () => {
      for (const observer of this.internal.mouseobservers) {
        observer.updatemousecoordinates(mm, plane, mousestate);
      }
    });
  }

  /** Tells the mouse observers of a new image. */
  initializeMouseObservers(samesize = false): void {
    const { mouseobservers, subviewers, volume } = this.internal;
    for (const observer of mouseobservers) observer.initialize?.(subviewers, volume, samesize);
  }

  addResizeObserver(observer: ViewerResizeObserver): void {
    this.internal.resizeobservers.push(observer);
  }

  removeResizeObserver(observer: ViewerResizeObserver): void {
    removeFirst(this.internal.resizeobservers, observer);
  }

  updateResizeObservers(): void {
    for (const observer of this.internal.resizeobservers) {
      observer.handleresize(this.getViewerDimensions());
    }
  }

  addImageChangedObserver(observer: ImageChangedObserver): void {
    this.internal.imagechangedobservers.push(observer);
  }

  removeImageChangedObserver(observer: ImageChangedObserver): void {
    removeFirst(this.internal.imagechangedobservers, observer);
  }

  updateImageChangedObservers(this: BaseViewerElement, mode: ImageChange = "image"): void {
    this.withGuard("ignoreimageobservers", () => {
      for (const observer of this.internal.imagechangedobservers) {
        observer.handleViewerImageChanged(this, mode, this.getcolortype());
      }
    });
  }

  addFrameChangedObserver(observer: FrameChangedObserver): void {
    this.internal.framechangedobservers.push(observer);
  }

  removeFrameChangedObserver(observer: FrameChangedObserver): void {
    removeFirst(this.internal.framechangedobservers, observer);
  }

  updateFrameChangedObservers(): void {
    if (!this.internal.volume) return;
    this.withGuard("ignoreframeobservers", () => {
      for (const observer of this.internal.framechangedobservers) {
        observer.handleFrameChanged(this.getframe());
      }
    });
  }

  // As an observer of another viewer

  /** Takes over the other viewer's colours, on the panel as well. */
  updatecmap(
    controller: ColormapControllerElement | null,
    payload: ColorMapControllerPayload,
  ): void {
    const { ignorecolormapobservers, ignoreimageobservers, cmapcontroller, volume } = this.internal;
    if (ignorecolormapobservers || ignoreimageobservers || !cmapcontroller || !volume) return;
    if (controller) cmapcontroller.copyElementState(controller.getElementState());
    this.updatetransferfunctions(payload);
  }

  handleViewerImageChanged(viewer: Viewer, source: ImageChange, colortype: OverlayMode): void {
    if (this.internal.ignoreimageobservers) return;
    // The colours that come with the image are the other viewer's to tell of.
    this.withGuard("ignorecolormapobservers", () => this.takeImages(viewer, source, colortype));
  }

  private takeImages(viewer: Viewer, source: ImageChange, colortype: OverlayMode): void {
    this.withGuard("ignoreimageobservers", () => {
      const image = viewer.getimage();
      const overlay = viewer.getobjectmap();
      if (source === "image" && image) this.setimage(image);
      if (!overlay) this.clearobjectmap();
      else if (source === "overlay") this.setobjectmap(overlay, false, colortype);
      else this.copyobjectmap(viewer, overlay);
      this.handleFrameChanged(viewer.getframe());
    });
  }

  /** Shows an overlay in the way in which the other viewer, which kept it, shows it. */
  private copyobjectmap(viewer: Viewer, overlay: QivWebImage): void {
    const { cmapcontroller } = this.internal;
    if (this.internal.objectmap !== overlay) {
      this.setobjectmap(overlay, false, viewer.getcolortype());
    }
    cmapcontroller?.copyElementState(viewer.getColormapController()?.getElementState());
    cmapcontroller?.updateTransferFunctions(true);
  }

  handleFrameChanged(frame: number): void {
    const { ignoreframeobservers, volume, maxnumframes } = this.internal;
    if (ignoreframeobservers || !volume) return;
    // What the other viewer shows beyond our frames is the last one, not the first one again.
    this.setframe(Math.min(frame, maxnumframes - 1));
  }
}
