import type { SurfaceSize } from "../../coreweb/viewgeometry.js";

/** Paints everything that one part of a page shows on a canvas. Places are in pixels of the page. */
export type Painter = (context: CanvasRenderingContext2D, size: SurfaceSize) => void;

/** Makes each pixel of the canvas fill exactly one pixel of the screen. Otherwise it looks blurred. */
export function showUnstretched({ width, height, style }: HTMLCanvasElement): void {
  style.width = `${width / window.devicePixelRatio}px`;
  style.height = `${height / window.devicePixelRatio}px`;
}

function createContext(): CanvasRenderingContext2D {
  return document.createElement("canvas").getContext("2d")!;
}

/**
 * A canvas on which several parts of a page show something. No part draws or clears there by itself.
 * Each adds a function that paints everything it has to show, and asks for a new painting when that
 * has changed. So no part can erase what others show, and everything is as sharp as the screen or a
 * snapshot allows.
 */
export class SharedCanvas {
  /** For reading only. It has one pixel for each pixel of the page, on screens of any resolution. */
  readonly context = createContext();
  readonly canvas = this.context.canvas;
  /** Covers the canvas if the screen's resolution differs from that of the page. */
  private readonly screen = createContext();
  /** The painters in their order: later ones paint over earlier ones. */
  private readonly painters = new Set<Painter>();
  private isRequested = false;

  /** Adds a painter. The signal removes it again. */
  add(painter: Painter, signal?: AbortSignal): void {
    this.painters.add(painter);
    this.requestPaint();
    signal?.addEventListener("abort", () => this.remove(painter));
  }

  remove(painter: Painter): void {
    this.painters.delete(painter);
    this.requestPaint();
  }

  /** Paints everything again after the current event. Several requests lead to one painting. */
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
    // In a tiny window the canvas may have no room.
    if (canvas.width === 0 || canvas.height === 0) return;
    const isCovered = screen.canvas.parentNode !== null;
    const seen = isCovered ? screen : context;
    this.paintOn(seen, isCovered ? window.devicePixelRatio : 1);
    // Chromium keeps showing the old content of a canvas that is only cleared. This invisible pixel
    // prevents that.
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
