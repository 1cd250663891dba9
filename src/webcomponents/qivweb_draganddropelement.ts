import * as webutil from "../coreweb/qivweb_webutil.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-draganddropelement": QivWebDragAndDropElement;
  }
}

export type DropCallback = (files: FileList, event: DragEvent) => unknown;

/** Lets the user load files by dropping them anywhere on the window. */
export class QivWebDragAndDropElement extends HTMLElement {
  setCallback(_clb: DropCallback): void {
    throw new Error("not built yet");
  }
  /** Refuses drops until the block is removed; each dialog on show holds one. */
  addBlock(): void {
    throw new Error("not built yet");
  }
  removeBlock(): void {
    throw new Error("not built yet");
  }
}

webutil.defineElement("qivweb-draganddropelement", QivWebDragAndDropElement);
