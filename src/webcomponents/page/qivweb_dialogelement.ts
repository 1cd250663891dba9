import * as webutil from "../../coreweb/qiv_webutil.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-dialogelement": QivWebDialogElement;
  }
}

/** Place and size of a dialog, in pixels of the window. */
interface Dimensions {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Pixels that stay free between a dragged dialog and the edges of the window. */
const margins = { side: 2, top: 45, bottom: 90 };

/** Controls that callers may put into the header or footer. Pressing one doesn't start a drag. */
const controls = "a, button, input, label, select, textarea";

const dragEvents = [
  ["pointerdown", 0],
  ["pointermove", 1],
  ["pointerup", 2],
  ["pointercancel", 2],
  ["pointerleave", 2],
] as const;

/** Height of a dialog's header and footer together, in pixels. */
const frameHeight = 130;

/** Keeps a value between two limits. If the window is too small for both, the lower one counts. */
const within = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high));

/**
 * A dialog that floats over the page, which stays usable. `create` builds the dialog and `show` shows
 * it. The element itself only controls the dialog and needn't be added to the page.
 */
export class QivWebDialogElement extends HTMLElement {
  private dialog: HTMLElement | null = null;
  private widget: HTMLElement | null = null;
  private footer: HTMLElement | null = null;
  private header: HTMLElement | null = null;
  private closecallback: (() => unknown) | null = null;
  private visible = false;
  private dimensions: Dimensions = { left: 10, top: 10, width: 100, height: 100 };
  /** Pixels from the pointer to the dialog's top left corner during a drag; null otherwise. */
  private grip: { x: number; y: number } | null = null;
  private drag = new AbortController();

  isVisible(): boolean {
    return this.visible;
  }

  /** The element for the caller's content. */
  getWidget(): HTMLElement | null {
    return this.widget;
  }

  /** The element for the caller's buttons. */
  getFooter(): HTMLElement | null {
    return this.footer;
  }

  getHeader(): HTMLElement | null {
    return this.header;
  }

  getContent(): HTMLElement | null {
    return this.dialog?.querySelector<HTMLElement>(".modal-content") ?? null;
  }

  /**
   * The element around the widget, which scrolls if the content is too long.
   * @public
   */
  getWidgetBase(): HTMLElement | null {
    return this.widget?.parentElement ?? null;
  }

  /**
   * The place and size that `create` gave the dialog. Dragging doesn't change them.
   * @public
   */
  getdimensions(): Dimensions {
    return this.dimensions;
  }

  /**
   * Sets what the close buttons do. With null they hide the dialog.
   * @public
   */
  setCloseCallback(fn: (() => unknown) | null): void {
    this.closecallback = fn;
  }

  /** Removes the close button in the footer. The cross in the header stays. */
  removeCloseButton(): void {
    this.dialog?.querySelector(".modal-footer > button")?.remove();
  }

  /**
   * Builds the dialog, hidden at first. Place and size are in pixels. If `h` is negative, the dialog
   * grows with its content, up to that height.
   */
  create(
    name: string,
    w = 400,
    h = 400,
    x = 100,
    y = 100,
    zindex = 5000,
    motion = true,
    closecallback: (() => unknown) | null = null,
  ): void {
    const width = Math.round(w) || 400;
    const height = Math.abs(Math.round(h)) || 400;
    this.dimensions = { left: Math.max(40, x), top: Math.max(100, y), width, height };
    this.closecallback = closecallback;

    const id = webutil.createWithTemplate(webutil.getTemplates().qivdialog, document.body);
    const dialog = document.querySelector<HTMLElement>(`#${id} > .qivdialog`)!;
    const part = (selector: string) => dialog.querySelector<HTMLElement>(selector)!;
    this.dialog = dialog;
    this.header = part(".modal-header");
    part(".modal-title").textContent = name;
    const body = part(".modal-body");
    const footer = part(".modal-footer");
    this.widget = webutil.creatediv({ parent: body });
    this.footer = webutil.creatediv({ parent: footer, classname: "qivdialogbuttons" });
    this.header.classList.add("qivwebpanel");
    for (const element of [this.header, this.footer, this.widget, dialog]) {
      webutil.disableDrag(element, true);
    }

    Object.assign(dialog.style, { zIndex: String(zindex), width: `${width}px` });
    if (h < 0) {
      Object.assign(body.style, { maxHeight: `${height}px`, overflowY: "auto" });
    } else {
      dialog.style.height = `${height}px`;
      body.style.height = `${height - frameHeight}px`;
    }

    for (const button of dialog.querySelectorAll("button")) {
      button.addEventListener("click", (event) => {
        event.preventDefault();
        if (this.closecallback) this.closecallback();
        else this.hide();
      });
    }
    if (motion) this.bindMouseEvents();
  }

  /** Shows the dialog in its original place, moved sideways if the window is too narrow. */
  show(): void {
    if (!this.dialog) return;
    const { left, top, width } = this.dimensions;
    const room = window.innerWidth - width - margins.side;
    this.dialog.style.left = `${within(left, margins.side, room)}px`;
    this.dialog.style.top = `${top}px`;
    this.dialog.style.visibility = "visible";
    if (!this.visible) this.dropElement()?.addBlock();
    this.visible = true;
  }

  hide(): void {
    if (!this.dialog) return;
    this.dialog.style.visibility = "hidden";
    if (this.visible) this.dropElement()?.removeBlock();
    this.visible = false;
  }

  /** Hides the dialog and removes the listeners for dragging. */
  cleanup(): void {
    this.unbindMouseEvents();
    this.hide();
  }

  /**
   * The element that opens files dropped on the page. An open dialog blocks it, as a file dropped on the
   * dialog isn't meant for the page.
   */
  private dropElement() {
    return document.querySelector("qivweb-draganddropelement");
  }

  /** The header and the footer, by which users drag the dialog. */
  private getHandles(): HTMLElement[] {
    return [...(this.dialog?.querySelectorAll<HTMLElement>(".modal-header, .modal-footer") ?? [])];
  }

  unbindMouseEvents(): void {
    this.drag.abort();
    this.endDrag();
    for (const handle of this.getHandles()) handle.classList.remove("qivdraghandle");
  }

  bindMouseEvents(): void {
    this.unbindMouseEvents();
    this.drag = new AbortController();
    const { signal } = this.drag;
    for (const handle of this.getHandles()) {
      handle.classList.add("qivdraghandle");
      for (const [type, state] of dragEvents) {
        handle.addEventListener(type, (event) => this.mouseCallback(state, event), { signal });
      }
    }
  }

  /** One step of a drag: 0 when the pointer is pressed on a handle, 1 when it moves, 2 at the end. */
  mouseCallback(state: 0 | 1 | 2, event: PointerEvent): void {
    if (state === 0) this.startDrag(event);
    else if (state === 1) this.moveDrag(event);
    else this.endDrag();
  }

  private startDrag(event: PointerEvent): void {
    if (event.button !== 0 || (event.target as Element).closest(controls)) return;
    const { left, top } = this.dialog!.getBoundingClientRect();
    this.grip = { x: left - event.clientX, y: top - event.clientY };
    // Otherwise the drag would end when a fast pointer leaves the handle.
    (event.currentTarget as Element).setPointerCapture(event.pointerId);
    this.header!.classList.add("qivwebactive");
  }

  private moveDrag(event: PointerEvent): void {
    if (!this.grip) return;
    const now = this.dialog!.getBoundingClientRect();
    const wanted = { left: event.clientX + this.grip.x, top: event.clientY + this.grip.y };
    const left = within(wanted.left, margins.side, window.innerWidth - now.width - margins.side);
    const top = within(wanted.top, margins.top, window.innerHeight - now.height - margins.bottom);
    this.dialog!.style.left = `${left}px`;
    this.dialog!.style.top = `${top}px`;
    // At the edge of the window the dialog can't follow the pointer, so the drag ends.
    const next = this.dialog!.getBoundingClientRect();
    const stuck = next.left === now.left && next.top === now.top;
    if (stuck && (left !== wanted.left || top !== wanted.top)) this.endDrag();
  }

  private endDrag(): void {
    this.grip = null;
    this.header?.classList.remove("qivwebactive");
  }
}

webutil.defineElement("qivweb-dialogelement", QivWebDialogElement, ["qivweb-draganddropelement"]);
