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

/** Observers of one kind of change, told in the order in which they were added. */
export class ObserverList<Observer> {
  private readonly observers: Observer[] = [];
  /**
   * The viewer takes no change of this kind from others. Two viewers may observe each other: whoever
   * tells of a change takes none meanwhile, and so no echo.
   */
  isClosed = false;

  get isEmpty(): boolean {
    return this.observers.length === 0;
  }

  /** Until the signal ends it. */
  add(observer: Observer, signal?: AbortSignal): void {
    this.observers.push(observer);
    signal?.addEventListener("abort", () => this.remove(observer));
  }

  remove(observer: Observer): void {
    const place = this.observers.indexOf(observer);
    if (place >= 0) this.observers.splice(place, 1);
  }

  /** An observer may remove itself meanwhile. */
  forEach(tell: (observer: Observer) => void): void {
    [...this.observers].forEach(tell);
  }

  tell(tell: (observer: Observer) => void): void {
    this.whileClosed(() => this.forEach(tell));
  }

  /** Afterwards the list is closed or open as it was before. */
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

/** What a viewer needs in order to be linked to others. */
interface LinkedViewer extends Viewer, MouseObserver, ViewerResizeObserver {
  readonly shown: ShownImages;
  updatetransferfunctions(payload: ColorMapControllerPayload): void;
  removeMouseObserver(observer: MouseObserver): void;
}

/** Tells others what changes in a viewer, and lets the viewer follow other viewers in turn. */
export class ViewerLinks<Linked extends LinkedViewer> {
  readonly mouse = new ObserverList<MouseObserver>();
  readonly images = new ObserverList<ImageChangedObserver>();
  readonly frames = new ObserverList<FrameChangedObserver>();
  readonly colors = new ObserverList<ColormapObserver>();
  readonly sizes = new ObserverList<ViewerResizeObserver>();

  /** Of two viewers in one layout the first, its master, draws for both. */
  master: Linked | null = null;
  slave: Linked | null = null;

  constructor(private readonly viewer: Linked) {}

  get partner(): Linked | null {
    return this.master ?? this.slave;
  }

  /** "viewer 1" or "viewer 2" where two share the layout, else nothing. */
  get nameInLayout(): string {
    if (this.master) return "viewer 2";
    return this.slave ? "viewer 1" : "";
  }

  /** Shares the layout with a second viewer, whose cursor goes with this one's. */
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
      // The observers' own controllers may answer until the present event is dealt with. A timer
      // would be late: while people drag a slider, its events come before any timer.
      queueMicrotask(() => (colors.isClosed = false));
    }
  }

  /** Takes over another viewer's colours, on the panel as well. */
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

  /** Shows what another viewer shows now. */
  followImages(other: Viewer, source: ImageChange, colortype: OverlayMode): void {
    const { images, colors } = this;
    if (images.isClosed) return;
    // The colours that come with the image are the other viewer's to tell of.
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

  /** Shows an overlay in the way in which the other viewer, which kept it, shows it. */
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
    // What the other viewer shows beyond our frames is the last one, not the first one again.
    viewer.setframe(Math.min(frame, viewer.shown.frames - 1));
  }
}
