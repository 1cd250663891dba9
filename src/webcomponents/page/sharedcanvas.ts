import type { SurfaceSize } from "../../coreweb/viewgeometry.js";

/** Paints all that one part of a page shows on a canvas. Places are in pixels of the page. */
export type Painter = (context: CanvasRenderingContext2D, size: SurfaceSize) => void;

/**
 * A canvas on which several parts of a page show something. None of them draws or clears there by
 * itself: each adds a function that paints all it has to show, and asks for a new painting when that has
 * changed. So nobody can wipe out what others show.
 */
export class SharedCanvas {
  readonly canvas = document.createElement("canvas");
  readonly context = this.canvas.getContext("2d")!;
  /** Later ones paint above. */
  private readonly painters = new Set<Painter>();
  private isRequested = false;

  add(painter: Painter): void {
    this.painters.add(painter);
    this.requestPaint();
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
      this.paint(this.context);
    });
  }

  setSize({ width, height }: SurfaceSize): void {
    Object.assign(this.canvas, { width, height });
    this.requestPaint();
  }

  /** What the canvas shows, painted anew: painters may take other colours for a picture. */
  takePicture(): HTMLCanvasElement {
    const { width, height } = this.canvas;
    const picture = Object.assign(document.createElement("canvas"), { width, height });
    this.paint(picture.getContext("2d")!);
    return picture;
  }

  private paint(context: CanvasRenderingContext2D): void {
    const { width, height } = this.canvas;
    context.clearRect(0, 0, width, height);
    for (const paint of this.painters) {
      context.save();
      paint(context, { width, height });
      context.restore();
    }
  }
}
