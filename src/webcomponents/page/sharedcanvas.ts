import type { SurfaceSize } from "../../coreweb/viewgeometry.js";

/** Paints all that one part of a page shows on a canvas. Places are in pixels of the page. */
export type Painter = (context: CanvasRenderingContext2D, size: SurfaceSize) => void;

/** Has each pixel of the canvas fill one of the screen: stretched by a part of one, it would be blurred. */
export function showUnstretched({ width, height, style }: HTMLCanvasElement): void {
  style.width = `${width / window.devicePixelRatio}px`;
  style.height = `${height / window.devicePixelRatio}px`;
}

function createContext(): CanvasRenderingContext2D {
  return document.createElement("canvas").getContext("2d")!;
}

/**
 * A canvas on which several parts of a page show something. None of them draws or clears there by
 * itself: each adds a function that paints all it has to show, and asks for a new painting when that has
 * changed. So nobody can wipe out what others show, and all is as fine as the screen or a picture asks.
 */
export class SharedCanvas {
  /** For reading only. Its pixels are those of the page, whatever the screen has. */
  readonly context = createContext();
  readonly canvas = this.context.canvas;
  /** Covers the canvas where the screen's pixels aren't those of the page. */
  private readonly screen = createContext();
  /** Later ones paint above. */
  private readonly painters = new Set<Painter>();
  private isRequested = false;

  /** Until the signal ends it. */
  add(painter: Painter, signal?: AbortSignal): void {
    this.painters.add(painter);
    this.requestPaint();
    signal?.addEventListener("abort", () => this.remove(painter));
  }

  remove(painter: Painter): void {
    this.painters.delete(painter);
    this.requestPaint();
  }

  /** Has everything painted anew when the present event is dealt with, once for all that changed. */
  requestPaint(): void {
    if (this.isRequested) return;
    this.isRequested = true;
    queueMicrotask(() => {
      this.isRequested = false;
      this.paint();
    });
  }

  setSize({ width, height }: SurfaceSize): void {
    const { canvas, screen } = this;
    const { devicePixelRatio } = window;
    Object.assign(canvas, { width, height });
    canvas.style.opacity = devicePixelRatio === 1 ? "" : "0";
    if (devicePixelRatio === 1) {
      screen.canvas.remove();
    } else {
      screen.canvas.width = Math.floor(width * devicePixelRatio);
      screen.canvas.height = Math.floor(height * devicePixelRatio);
      showUnstretched(screen.canvas);
      canvas.after(screen.canvas);
    }
    this.requestPaint();
  }

  private paint(): void {
    const { canvas, context, screen } = this;
    // In a tiny window there is no room for it.
    if (canvas.width === 0 || canvas.height === 0) return;
    const isCovered = screen.canvas.parentNode !== null;
    const seen = isCovered ? screen : context;
    this.paintOn(seen, isCovered ? window.devicePixelRatio : 1);
    // Chromium goes on showing what stood on a canvas that is only cleared. Nobody sees this pixel.
    seen.fillStyle = "rgb(0 0 0 / 0.4%)";
    seen.fillRect(0, 0, 1, 1);
    if (!isCovered) return;
    context.clearRect(0, 0, canvas.width, canvas.height);
    context.drawImage(screen.canvas, 0, 0, canvas.width, canvas.height);
  }

  private paintOn(context: CanvasRenderingContext2D, scale: number): void {
    const { width, height } = this.canvas;
    context.setTransform(scale, 0, 0, scale, 0, 0);
    context.clearRect(0, 0, width, height);
    for (const paint of this.painters) {
      context.save();
      paint(context, { width, height });
      context.restore();
    }
  }

  /** Adds what the canvas shows to a picture of the viewer area that is `scale` times as large. */
  addTo(picture: CanvasRenderingContext2D, scale: number): void {
    if (this.painters.size === 0) return;
    const layer = createContext();
    const { width, height } = picture.canvas;
    Object.assign(layer.canvas, { width, height });
    this.paintOn(layer, scale);
    picture.drawImage(layer.canvas, 0, 0);
  }
}
