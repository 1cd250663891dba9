import type { WebGLRenderer } from "three";
import type { PanelLayout } from "../coreweb/qivweb_panel.js";
import * as webutil from "../coreweb/qivweb_webutil.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-viewerlayoutelement": ViewerLayoutElement;
  }
}

/**
 * Divides a page into a viewer area, a dock and a sidebar, and owns what viewers draw with. The
 * attributes are read once, when the element is connected.
 */
export class ViewerLayoutElement extends HTMLElement implements PanelLayout {
  /** Shared by all viewers of this layout, transparent where nothing is drawn. */
  get renderer(): WebGLRenderer {
    throw new Error("not built yet");
  }
  /** Below what the renderer draws: labels, read-outs and colour scales. */
  readonly canvas = document.createElement("canvas");
  readonly context = this.canvas.getContext("2d")!;
  /** Between `canvas` and what the renderer draws; those who use it take their own context. */
  readonly overlaycanvas = document.createElement("canvas");
  /** That of `canvas`: colour scales stand beside the labels. */
  readonly overlaycontext = this.context;

  getrenderer(): WebGLRenderer {
    return this.renderer;
  }

  getcanvas(): HTMLCanvasElement {
    return this.canvas;
  }

  getoverlaycanvas(): HTMLCanvasElement {
    return this.overlaycanvas;
  }

  /** Where a viewer puts its controls; `second` asks for those of the second viewer of a pair. */
  getcorecontrols(_second = false): HTMLElement {
    throw new Error("not built yet");
  }

  /** The group of docked tools. */
  getdockbar(): HTMLElement {
    throw new Error("not built yet");
  }

  getsidebar(): HTMLElement {
    throw new Error("not built yet");
  }

  getSidebarElements(): { header: HTMLElement; widget: HTMLElement } {
    throw new Error("not built yet");
  }

  createDockWidget(_name: webutil.Content, _open = false): HTMLElement {
    throw new Error("not built yet");
  }

  /** Pixels; less than 10 hides the sidebar. */
  setsidebarwidth(_width: number): void {
    throw new Error("not built yet");
  }

  getsidebarwidth(): number {
    throw new Error("not built yet");
  }

  /** The viewer area of the last layout pass, in pixels. */
  getviewerwidth(): number {
    throw new Error("not built yet");
  }

  getviewerheight(): number {
    throw new Error("not built yet");
  }

  getviewertop(): number {
    throw new Error("not built yet");
  }

  getviewerleft(): number {
    throw new Error("not built yet");
  }

  /** Lays the page out again, which clears the canvases. */
  handleresize(): void {
    throw new Error("not built yet");
  }

  setDarkMode(_dark: boolean): void {
    throw new Error("not built yet");
  }

  isCanvasDark(): boolean {
    throw new Error("not built yet");
  }

  /** Whether the page asked for volume rendering and can have it. */
  usesWEBGL2(): boolean {
    throw new Error("not built yet");
  }

  /** What the layout may fill, in pixels. */
  getInnerWidth(): number {
    throw new Error("not built yet");
  }

  getInnerHeight(): number {
    throw new Error("not built yet");
  }

  /** A length of the element's computed style in pixels, or its parent's when it is "auto". */
  getCSSLength(_property = "width"): number {
    throw new Error("not built yet");
  }
}

webutil.defineElement("qivweb-viewerlayoutelement", ViewerLayoutElement);
