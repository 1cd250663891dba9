import * as userpreferences from "../../core/qivweb_userpreferences.js";
import type { OverlayMode } from "../../coreweb/colormappayload.js";
import {
  createCustom,
  updateModules,
  type CustomModule,
  type CustomModuleOptions,
} from "../../coreweb/qivweb_custommodule.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { BaseModule } from "../../modules/framework/basemodule.js";
import { getModule } from "../../modules/moduleindex.js";
import { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import { findPartner } from "../page/partners.js";
import type { ModuleManager } from "../viewer/pagetools.js";
import {
  imageProcessing,
  internal,
  registration,
  segmentation,
  type ModuleEntry,
} from "./modulemenus.js";
import type { ImageChangedObserver, Viewer } from "../viewer/viewer.js";
import type { SimpleAlgorithmControllerElement } from "./qivweb_simplealgorithmcontrollerelement.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { ImageChange } from "../viewer/viewerobservers.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-modulemanager": ModuleManagerElement;
  }
}

/** The indices of the menus in `ModuleMenus`. */
const places = { imageProcessing: 1, segmentation: 2, registration: 3 };

/**
 * The menus of the modules, with null for a menu that the page doesn't have. Index 0 is always
 * null.
 */
export type ModuleMenus = (HTMLElement | null)[];

/**
 * Builds the menus of the processing modules and opens their panels.
 * @attr qiv-mode "single" has no menu for registration; "paravision" has no menu for segmentation,
 * but adds its entries to the menu for image processing
 * @attr qiv-algorithmcontrollerid selector of the algorithm controller, which must come first on
 * the page
 * @attr qiv-layoutwidgetid selector of the layout that takes the panels
 */
export class ModuleManagerElement
  extends HTMLElement
  implements ModuleManager, ImageChangedObserver
{
  private mode = "normal";
  private algocontroller: SimpleAlgorithmControllerElement | null = null;
  private layoutcontroller: ViewerLayoutElement | null = null;
  private viewers: Viewer[] = [];
  private menus: ModuleMenus = [];
  private connection = new AbortController();
  /** The panels, by the texts of their menu entries; null until an entry is chosen. */
  private readonly modules = new Map<string, CustomModule | null>();

  connectedCallback(): void {
    this.mode = this.getAttribute("qiv-mode") ?? "normal";
    this.algocontroller = findPartner(this, "qiv-algorithmcontrollerid");
    this.layoutcontroller = findPartner(this, "qiv-layoutwidgetid");
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  private observeViewers(viewers: Viewer[]): void {
    this.connection.abort();
    this.connection = new AbortController();
    for (const viewer of viewers) viewer.addImageChangedObserver(this, this.connection.signal);
    this.viewers = viewers;
  }

  getAlgorithmController(): SimpleAlgorithmControllerElement | null {
    return this.algocontroller;
  }

  // Menus

  /** Adds the menus at once, and their entries after the processing library has started. */
  async initializeElements(menubar: HTMLElement, viewers: Viewer[] = []): Promise<ModuleMenus> {
    if (!this.algocontroller) throw new Error("No algorithm controller");
    this.observeViewers(viewers);

    const { mode } = this;
    const addMenu = (name: string) => webutil.createTopMenuBarMenu(name, menubar);
    const first = addMenu("Image Processing");
    const second = mode === "paravision" ? first : addMenu("Segmentation");
    this.menus = [null, first, second, mode === "single" ? null : addMenu("Registration")];

    await dovozavadi_wrapper.initialize();
    const numViewers = viewers.length;
    this.initializeElementsInternal(menubar, { numViewers, dual: numViewers > 1 });
    return this.menus;
  }

  /** Fills the menus. The processing library must have started. */
  initializeElementsInternal(_menubar: HTMLElement, options: CustomModuleOptions): void {
    if (this.mode === "paravision") {
      this.addEntries([...imageProcessing, ...segmentation], places.imageProcessing, options);
    } else {
      this.addEntries(imageProcessing, places.imageProcessing, options);
      this.addEntries(segmentation, places.segmentation, options);
    }
    if (this.mode !== "single") {
      this.attachTransformationController(places.registration);
      this.addEntries(registration, places.registration, options);
    }
    userpreferences.safeGetItem("internal").then(
      (isSet) => {
        if (isSet !== true) return;
        webutil.createMenuItem(this.menus[places.imageProcessing]!);
        this.addEntries(internal, places.imageProcessing, options);
      },
      (error) => console.log("The preferences have not loaded:", error),
    );
  }

  /**
   * Adds entries to a menu, except those that need a missing plug-in. No line follows the last one.
   */
  private addEntries(entries: ModuleEntry[], index: number, options: CustomModuleOptions): void {
    const hasPlugin = Boolean(dovozavadi_wrapper.uses_gpl());
    const offered = entries.filter(({ isPlugin }) => hasPlugin || !isPlugin);
    for (const { text, module, isEnd } of offered) {
      const separator = isEnd === true && text !== offered.at(-1)!.text;
      this.createModule(text, index, separator, getModule(module)!, options);
    }
  }

  createModule(
    name: string,
    index: number,
    separator: boolean,
    module: BaseModule,
    options: CustomModuleOptions,
  ): void {
    const menu = this.menus[index]!;
    this.modules.set(name, null);
    webutil.createMenuItem(menu, name, () =>
      this.createModuleOnDemandAndShow(name, module, options),
    );
    if (separator) webutil.createMenuItem(menu);
  }

  createModuleOnDemandAndShow(
    name: string,
    module: BaseModule,
    options: CustomModuleOptions,
  ): CustomModule {
    let panel = this.modules.get(name);
    if (!panel) {
      const { layoutcontroller, algocontroller } = this;
      panel = createCustom(layoutcontroller!, algocontroller!, module, { ...options, name });
      this.modules.set(name, panel);
    }
    panel.show();
    return panel;
  }

  attachTransformationController(index: number): void {
    const manager = this.algocontroller?.getTransformController();
    const menu = this.menus[index];
    if (!manager || !menu) return;
    webutil.createMenuItem(menu, "Transformation Manager", () => manager.show());
    webutil.createMenuItem(menu);
  }

  /** Updates the open panels, whatever has changed in the viewer. */
  handleViewerImageChanged(_viewer: Viewer, _source: ImageChange, _colortype: OverlayMode): void {
    updateModules();
  }

  // Transfers between viewers. These are given by their indices in the list. They share the images;
  // the history of the algorithm controller doesn't change.

  transferImages(from: number, to: number): void {
    const source = this.viewers[from];
    const image = source.getimage();
    if (!image) return;
    const overlay = source.getobjectmap();
    const colortype = source.getcolortype();
    this.viewers[to].setimage(image);
    if (overlay) this.viewers[to].setobjectmap(overlay, false, colortype);
  }

  transferImageToOverlay(from: number, to: number): void {
    const image = this.viewers[from].getimage();
    if (image) this.viewers[to].setobjectmap(image);
  }

  transferOverlayToImage(from: number, to: number): void {
    const overlay = this.viewers[from].getobjectmap();
    if (overlay) this.viewers[to].setimage(overlay);
  }

  /**
   * Exchanges the contents of two viewers. An empty viewer gets a copy, and the other one keeps its
   * own.
   */
  swapImages(): void {
    const [first, second] = this.viewers;
    const contents = [first, second].map((viewer) => ({
      image: viewer.getimage(),
      overlay: viewer.getobjectmap(),
      colortype: viewer.getcolortype(),
    }));
    for (const [i, viewer] of [second, first].entries()) {
      const { image, overlay, colortype } = contents[i];
      if (!image) continue;
      viewer.setimage(image);
      if (overlay) viewer.setobjectmap(overlay, false, colortype);
      else viewer.clearobjectmap();
    }
  }
}

webutil.defineElement("qivweb-modulemanager", ModuleManagerElement, [
  "qivweb-simplealgorithmcontrollerelement",
  "qivweb-viewerlayoutelement",
]);
