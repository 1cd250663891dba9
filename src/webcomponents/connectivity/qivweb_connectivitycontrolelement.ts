import type { FileHandle } from "../../core/qiv_genericio.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { CursorViewer } from "../viewer/viewer.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import { requirePartner } from "../page/partners.js";
import { ConnectivityControl, type ConnectivityState } from "./connectivitycontrol.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-connectivitycontrolelement": ConnectivityControlElement;
  }
}

/**
 * Puts the connectivity control into the dock, and passes it the commands of the page's menus.
 * @attr qiv-viewerid selector of the orthogonal viewer in whose views it draws
 * @attr qiv-layoutwidgetid selector of the layout of the viewer and the dock
 */
export class ConnectivityControlElement extends HTMLElement {
  private control!: ConnectivityControl;
  private connection = new AbortController();

  connectedCallback(): void {
    if (!this.control) {
      const viewer = requirePartner<CursorViewer>(this, "qiv-viewerid");
      const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
      const panel = new QivWebPanel(layout, { name: "Connectivity Control", permanent: true });
      panel.show();
      this.control = new ConnectivityControl(panel.getWidget(), viewer, layout);
    }
    this.connection = new AbortController();
    this.control.connect(this.connection.signal);
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  loadparcellationfile(file: FileHandle): Promise<void> {
    return this.control.loadparcellationfile(file);
  }

  loadmatrix(index: number, file: FileHandle): Promise<void> {
    return this.control.loadmatrix(index, file);
  }

  loadsamplematrices(files: readonly FileHandle[]): Promise<void> {
    return this.control.loadsamplematrices(files);
  }

  clearmatrices(): void {
    this.control.clearmatrices();
  }

  getWork(): { filename: string } {
    return this.control.work;
  }

  getWorkReplacedBy(state: object): { filename: string }[] {
    return this.control.getWorkReplacedBy(state);
  }

  undo(): void {
    this.control.undo();
  }

  redo(): void {
    this.control.redo();
  }

  info(): void {
    this.control.info();
  }

  resetdefault(): void {
    this.control.resetdefault();
  }

  viewInteresting(): void {
    this.control.viewInteresting();
  }

  showmatrices(): void {
    this.control.showmatrices();
  }

  importparcellationtext(file: FileHandle): Promise<void> {
    return this.control.importparcellationtext(file);
  }

  importparcellation(image: QivWebImage, description?: string): Promise<void> {
    return this.control.importparcellation(image, description);
  }

  /** @public */
  about(): void {
    this.control.about();
  }

  setElementState(state?: unknown): void {
    this.control.setElementState(state);
  }

  getElementState(): ConnectivityState {
    return this.control.getElementState();
  }

  disableMouseUpdates(): void {
    this.control.disableMouseUpdates();
  }

  /** Settles when the 3D view is complete. Checks that compare pictures wait for this. */
  whenComplete(): Promise<void> {
    return this.control.surfacesLoaded;
  }
}

webutil.defineElement("qivweb-connectivitycontrolelement", ConnectivityControlElement, [
  "qivweb-viewerlayoutelement",
  "qivweb-orthogonalviewer",
  // Its panel must be docked before this one, since the last one is open at the start.
  "qivweb-snapshotelement",
]);
