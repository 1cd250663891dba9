import type { ColorMapControllerPayload, OverlayMode } from "../../coreweb/colormappayload.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ColormapControllerElement } from "../colors/qivweb_colormapcontrollerelement.js";
import type { ShownImages } from "./shownimages.js";
import type { ImageChangedObserver, Viewer } from "./viewer.js";
import type {
  ColormapObserver,
  FrameChangedObserver,
  ImageChange,
  MouseObserver,
  ViewerResizeObserver,
} from "./viewerobservers.js";

/** The observers of one kind of change. They are told in the order in which they were added. */
export class ObserverList<Observer> {
  private readonly observers: Observer[] = [];
  /**
   * While this is true, the viewer ignores changes of this kind in other viewers. Two viewers may
   * observe each other. The one that tells of a change ignores the other one's echo in this way.
   */
  isClosed = false;

  get isEmpty(): boolean {
    return this.observers.length === 0;
  }

  /** Adds an observer. The signal removes it again. */
  add(observer: Observer, signal?: AbortSignal): void {
    this.observers.push(observer);
    signal?.addEventListener("abort", () => this.remove(observer));
  }

  remove(observer: Observer): void {
    const place = this.observers.indexOf(observer);
    if (place >= 0) this.observers.splice(place, 1);
  }

  /** Calls a function for each observer. An observer may remove itself meanwhile. */
  forEach(tell: (observer: Observer) => void): void {
    [...this.observers].forEach(tell);
  }

  /** Tells all observers of a change, and ignores their changes meanwhile. */
  tell(tell: (observer: Observer) => void): void {
    this.whileClosed(() => this.forEach(tell));
  }

  /** Makes a change with the list closed. Afterwards the list is closed or open as before. */
  whileClosed<Result>(change: () => Result): Result {
    const before = this.isClosed;
    this.isClosed = true;
    try {
      return change();
    } finally {
      this.isClosed = before;
    }
  }
}

/** The members that a viewer needs to be linked to others. */
interface LinkedViewer extends Viewer, MouseObserver, ViewerResizeObserver {
  readonly shown: ShownImages;
  updatetransferfunctions(payload: ColorMapControllerPayload): void;
  removeMouseObserver(observer: MouseObserver): void;
}

/** Tells observers what changes in a viewer, and lets the viewer follow other viewers. */
export class ViewerLinks<Linked extends LinkedViewer> {
  readonly mouse = new ObserverList<MouseObserver>();
  readonly images = new ObserverList<ImageChangedObserver>();
  readonly frames = new ObserverList<FrameChangedObserver>();
  readonly colors = new ObserverList<ColormapObserver>();
  readonly sizes = new ObserverList<ViewerResizeObserver>();

  /** The first viewer in the layout, which draws for both; null if this one is the first. */
  master: Linked | null = null;
  /** The second viewer in the layout; null if this one is the second, or the only one. */
  slave: Linked | null = null;

  constructor(private readonly viewer: Linked) {}

  get partner(): Linked | null {
    return this.master ?? this.slave;
  }

  /** "viewer 1" or "viewer 2" if two viewers share the layout; otherwise empty. */
  get nameInLayout(): string {
    if (this.master) return "viewer 2";
    return this.slave ? "viewer 1" : "";
  }

  /** Shares the layout with a second viewer. Their cursors follow each other. */
  addSlave(slave: Linked): void {
    this.slave = slave;
    this.mouse.add(slave);
    this.sizes.add(slave);
    slave.addMouseObserver(this.viewer);
  }

  removeSlave(): void {
    const { slave, viewer } = this;
    if (!slave) return;
    this.mouse.remove(slave);
    this.sizes.remove(slave);
    slave.removeMouseObserver(viewer);
    this.slave = null;
  }

  tellOfColors(payload: ColorMapControllerPayload): void {
    const { colors, viewer } = this;
    if (colors.isClosed) return;
    colors.isClosed = true;
    try {
      colors.forEach((observer) => observer.updatecmap(viewer.getColormapController(), payload));
    } finally {
      // The observers' controllers may answer until the end of the current event, so the list stays
      // closed until then. A timer would be too late: while the user drags a slider, its events come
      // before any timer.
      queueMicrotask(() => (colors.isClosed = false));
    }
  }

  /** Takes over the colours of another viewer, also in this viewer's controls. */
  followColors(
    controller: ColormapControllerElement | null,
    payload: ColorMapControllerPayload,
  ): void {
    const { colors, images, viewer } = this;
    const own = viewer.getColormapController();
    if (colors.isClosed || images.isClosed || !own || !viewer.getimage()) return;
    if (controller) own.copyElementState(controller.getElementState());
    viewer.updatetransferfunctions(payload);
  }

  /** Shows the same image and overlay as another viewer, after it has changed one of them. */
  followImages(other: Viewer, source: ImageChange, colortype: OverlayMode): void {
    const { images, colors } = this;
    if (images.isClosed) return;
    // The other viewer itself tells everybody of the new colours, so this one doesn't.
    colors.whileClosed(() =>
      images.whileClosed(() => {
        this.takeImages(other, source, colortype);
        this.followFrame(other.getframe());
      }),
    );
  }

  private takeImages(other: Viewer, source: ImageChange, colortype: OverlayMode): void {
    const { viewer } = this;
    const image = other.getimage();
    const overlay = other.getobjectmap();
    if (source === "image" && image) viewer.setimage(image);
    if (!overlay) viewer.clearobjectmap();
    else if (source === "overlay") viewer.setobjectmap(overlay, false, colortype);
    else this.copyOverlay(other, overlay);
  }

  /** Shows the overlay that the other viewer kept for its new image, with the same settings. */
  private copyOverlay(other: Viewer, overlay: QivWebImage): void {
    const { viewer } = this;
    if (viewer.getobjectmap() !== overlay) {
      viewer.setobjectmap(overlay, false, other.getcolortype());
    }
    const settings = other.getColormapController()?.getElementState();
    viewer.getColormapController()?.copyElementState(settings);
  }

  followFrame(frame: number): void {
    const { frames, viewer } = this;
    if (frames.isClosed || !viewer.getimage()) return;
    // If the other viewer has more frames than this one, the last frame stays. `setframe` would go
    // round and show the first ones again.
    viewer.setframe(Math.min(frame, viewer.shown.frames - 1));
  }
}
