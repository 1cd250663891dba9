import * as webutil from "../coreweb/qivweb_webutil.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-dialogelement": QivWebDialogElement;
  }
}

/**
 * A dialog that floats over the page and leaves it usable. The element only controls it and needs
 * no place in the page: `create` builds the dialog, hidden, and `show` shows it.
 */
export class QivWebDialogElement extends HTMLElement {
  isVisible(): boolean {
    throw new Error("not built yet");
  }
  getWidget(): HTMLElement {
    throw new Error("not built yet");
  }
  getHeader(): HTMLElement {
    throw new Error("not built yet");
  }
  getFooter(): HTMLElement {
    throw new Error("not built yet");
  }
  getContent(): HTMLElement {
    throw new Error("not built yet");
  }
  getWidgetBase(): HTMLElement {
    throw new Error("not built yet");
  }
  setCloseCallback(_fn: (() => unknown) | null): void {
    throw new Error("not built yet");
  }
  removeCloseButton(): void {
    throw new Error("not built yet");
  }
  show(): void {
    throw new Error("not built yet");
  }
  hide(): void {
    throw new Error("not built yet");
  }
  cleanup(): void {
    throw new Error("not built yet");
  }
  getdimensions(): { left: number; top: number; width: number; height: number } {
    throw new Error("not built yet");
  }
  /** Pixels; a negative height makes a dialog that grows with its content up to that height. */
  create(
    _name: string,
    _w = 400,
    _h = 400,
    _x = 100,
    _y = 100,
    _zindex = 5000,
    _motion = true,
    _closecallback: (() => unknown) | null = null,
  ): void {
    throw new Error("not built yet");
  }
}

webutil.defineElement("qivweb-dialogelement", QivWebDialogElement);
