import { html, render } from "lit-html";
import * as webutil from "../../coreweb/qiv_webutil.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-draganddropelement": QivWebDragAndDropElement;
  }
}

/** Gets the dropped files. On the desktop each of them also has its path. */
export type DropCallback = (files: FileList, event: DragEvent) => unknown;

/** Lets the user load files by dropping them anywhere on the window. */
export class QivWebDragAndDropElement extends HTMLElement {
  private callback: DropCallback | null = null;
  private blocks = 0;
  private connection = new AbortController();

  setCallback(clb: DropCallback): void {
    this.callback = clb;
  }

  /** Refuses drops until the block is removed. Each open dialog adds a block. */
  addBlock(): void {
    this.blocks += 1;
    this.showBanner(false);
  }

  removeBlock(): void {
    this.blocks = Math.max(0, this.blocks - 1);
  }

  connectedCallback(): void {
    this.connection = new AbortController();
    const { signal } = this.connection;
    window.addEventListener("dragover", this.fileDragHover, { signal });
    window.addEventListener("dragleave", this.fileDragHover, { signal });
    window.addEventListener("drop", this.fileSelectHandler, { signal });
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  readonly fileDragHover = (event: DragEvent): void => {
    if (!this.processEvent(event)) return;
    if (event.type === "dragover") this.showBanner(true);
    // "dragleave" also comes between two parts of the page. Then `relatedTarget` is the next part.
    else if (!event.relatedTarget) this.showBanner(false);
  };

  readonly fileSelectHandler = (event: DragEvent): void => {
    if (!this.processEvent(event)) return;
    this.showBanner(false);
    const files = event.dataTransfer!.files;
    if (files.length > 0) this.callback?.(files, event);
  };

  /**
   * Returns whether the event brings files to load. Also stops the browser from opening whatever is
   * dropped, since that could replace the page. Text dropped on a field, and drops that another part of
   * the page has handled, are left alone.
   */
  processEvent(event: DragEvent): boolean {
    const hasFiles = event.dataTransfer?.types.includes("Files") ?? false;
    const field = event.target instanceof Element && event.target.closest("input, textarea");
    if (!hasFiles && (field || event.defaultPrevented)) return false;
    event.preventDefault();
    event.stopPropagation();
    return hasFiles && this.blocks === 0 && this.callback !== null;
  }

  private showBanner(shown: boolean): void {
    render(shown ? html`<div class="qivdropbanner"><h2>Drop Files to Load</h2></div>` : null, this);
  }
}

webutil.defineElement("qivweb-draganddropelement", QivWebDragAndDropElement);
