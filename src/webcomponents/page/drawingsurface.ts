import { html } from "lit-html";
import type { WebGLRenderer } from "three";
import { WEBGL } from "../../coreweb/qiv_3dvolrenutils.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { createRenderer } from "../../coreweb/scenerenderer.js";
import type { SurfaceSize } from "../../coreweb/viewgeometry.js";
import { SharedCanvas, showUnstretched, type Painter } from "./sharedcanvas.js";

const noWebglText = html`Your browser does not support WEBGL (even v1).<br />
  We can not proceeed.<br />
  Try using a modern web browser.`;

/** The drawing area that the viewers of a layout share: a renderer, and two canvases above it. */
export class DrawingSurface {
  /** Shows labels, read-outs, colour scales, and diagrams that take the place of a view. */
  readonly lower = new SharedCanvas();
  /** Shows marks that change more often than the diagrams on the lower canvas. */
  readonly upper = new SharedCanvas();
  /** The canvases lie above the renderer, so that no slice covers the labels. */
  readonly elements = {
    renderer: webutil.creatediv({ classname: "qivlayoutpart qivlayoutrenderer" }),
    canvases: webutil.creatediv({ classname: "qivlayoutpart qivlayoutcanvases" }),
  };
  private webglrenderer: WebGLRenderer | null = null;
  private prompt = "";
  private isInUse = false;
  /** The background colour, such as "#000000". */
  background = "#000000";
  private isAlwaysBright = false;

  constructor() {
    const { lower, upper } = this;
    this.elements.canvases.append(lower.canvas, upper.canvas);
    lower.canvas.role = "img";
    lower.canvas.ariaLabel = "Labels and colour scale";
    upper.canvas.ariaHidden = "true";
  }

  /** Creates the renderer. If the browser has no WebGL 2, tells the user and returns false. */
  start(onReset: () => void): boolean {
    if (!WEBGL.isWebGL2Available()) {
      webutil.createAlert(noWebglText, true);
      return false;
    }
    this.webglrenderer = createRenderer();
    const { domElement } = this.webglrenderer;
    this.elements.renderer.append(domElement);
    domElement.role = "img";
    domElement.ariaLabel = "Slices and 3D views";
    // The graphics processor forgets everything when it is reset.
    domElement.addEventListener("webglcontextrestored", onReset);
    return true;
  }

  get renderer(): WebGLRenderer {
    if (!this.webglrenderer) throw new Error("This browser can't show images.");
    return this.webglrenderer;
  }

  setSize(size: SurfaceSize): void {
    this.fitRenderer(size);
    this.lower.setSize(size);
    this.upper.setSize(size);
  }

  /** Sets the renderer's size, with the full resolution of the screen. */
  private fitRenderer({ width, height }: SurfaceSize): void {
    if (!this.webglrenderer) return;
    this.webglrenderer.setPixelRatio(window.devicePixelRatio);
    this.webglrenderer.setSize(width, height, false);
    showUnstretched(this.webglrenderer.domElement);
  }

  /**
   * Returns what `draw` draws, as the data address of a PNG file. The picture is `scale` times as large
   * as the viewer area, or as large as the browser can draw. It is the same on all screens.
   */
  takePicture(draw: () => void, scale: number): string {
    const { renderer } = this;
    const ratio = renderer.getPixelRatio();
    try {
      renderer.setPixelRatio(scale);
      const { drawingBufferWidth, drawingBufferHeight, canvas } = renderer.getContext();
      const part = Math.min(drawingBufferWidth / canvas.width, drawingBufferHeight / canvas.height);
      if (part < 1) renderer.setPixelRatio(scale * part);
      draw();
      return renderer.domElement.toDataURL();
    } finally {
      renderer.setPixelRatio(ratio);
    }
  }

  /** Adds both canvases to a picture that is `scale` times as large as the viewer area. */
  addCanvases(picture: CanvasRenderingContext2D, scale: number): void {
    this.lower.addTo(picture, scale);
    this.upper.addTo(picture, scale);
  }

  /**
   * Shows a text on how to begin. Does nothing if there is an image already, which can happen before
   * the page has loaded.
   */
  showPrompt(text: string): void {
    if (this.isInUse) return;
    this.prompt = text;
    this.lower.add(this.paintPrompt);
  }

  endPrompt(): void {
    this.isInUse = true;
    this.lower.remove(this.paintPrompt);
  }

  private readonly paintPrompt: Painter = (context, { width, height }) => {
    const write = (line: string, x: number, y: number) => context.fillText(line, x, y, width - x);
    context.font = "20px Arial";
    if (this.prompt.length >= 5) {
      context.fillStyle = "#888888";
      write(this.prompt, width / 2, height / 2);
      return;
    }
    context.fillStyle = this.isDark() ? "#dd7700" : "#884400";
    write("Load (or Drag) an Image (.nii.gz or .nii)", 20, 100);
    write(" or an application viewer file (.qivwebstate)", 20, 140);
    write("and it will appear here!", 30, 180);
  };

  // The background

  keepBright(): void {
    this.isAlwaysBright = true;
  }

  setDarkMode(dark: boolean): void {
    const bright = this.isAlwaysBright ? "#ffffff" : "#dbdbe0";
    this.background = dark && !this.isAlwaysBright ? "#000000" : bright;
    this.elements.renderer.style.backgroundColor = this.background;
  }

  isDark(): boolean {
    return this.background === "#000000";
  }

  /** Runs `draw` with a black or white background, as needed for a snapshot. */
  withBackground<Result>(dark: boolean, draw: () => Result): Result {
    const { background } = this;
    this.background = dark ? "#000000" : "#ffffff";
    try {
      return draw();
    } finally {
      this.background = background;
    }
  }
}
