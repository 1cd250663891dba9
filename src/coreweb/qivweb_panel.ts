import type { Content } from "./toolkit/content.js";

/** What a panel asks of the element that lays out the page. */
export interface PanelLayout {
  /** Adds a closed section, made by `createCollapseElement`, to the dock and gives its body. */
  createDockWidget(name: Content): HTMLElement;
  /** Pixels; 0 hides the sidebar. */
  setsidebarwidth(width: number): void;
  getSidebarElements(): { header: HTMLElement; widget: HTMLElement };
}

export interface PanelOptions {
  name?: Content;
  /** Pixels, as a number or as a text such as "300px". */
  width?: number | string;
  /** Where the panel goes when it is shown. */
  mode?: "docked" | "sidebar";
  /** The user may move it between dock and sidebar. */
  dual?: boolean;
  hasfooter?: boolean;
  /** Always docked, never closed and not counted against the limit. */
  permanent?: boolean;
}

/** The frame of every tool: a section of the dock, or the sidebar's one panel. */
export class QivWebPanel {
  constructor(_layoutController: PanelLayout, _options: PanelOptions = {}) {}
  static setMaxDockedPanels(_n: number): void {
    throw new Error("not built yet");
  }
  /** Docked panels, oldest first, followed by the permanent ones. */
  static getActivePanels(): QivWebPanel[] {
    throw new Error("not built yet");
  }
  getWidget(): HTMLElement {
    throw new Error("not built yet");
  }
  getFooter(): HTMLElement {
    throw new Error("not built yet");
  }
  show(): void {
    throw new Error("not built yet");
  }
  hide(): void {
    throw new Error("not built yet");
  }
  isOpen(): boolean {
    throw new Error("not built yet");
  }
  makeActive(_flag = true): void {
    throw new Error("not built yet");
  }
  addToDock(): boolean {
    throw new Error("not built yet");
  }
  addToSidebar(): boolean {
    throw new Error("not built yet");
  }
  drawInSidebarWithWidth(_width: number): void {
    throw new Error("not built yet");
  }
  remove(): boolean {
    throw new Error("not built yet");
  }
}
