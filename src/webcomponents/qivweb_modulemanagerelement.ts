import type { OverlayMode } from "../coreweb/colormappayload.js";
import * as webutil from "../coreweb/qivweb_webutil.js";
import type { ModuleManager } from "./applicationpartners.js";
import type { BaseViewerElement } from "./qivweb_baseviewerelement.js";
import type { SimpleAlgorithmControllerElement } from "./qivweb_simplealgorithmcontrollerelement.js";
import type { ImageChange, ImageChangedObserver } from "./viewerobservers.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-modulemanager": ModuleManagerElement;
  }
}

/** The menus by their places, 1 to 3: Image Processing, Segmentation and Registration. */
export type ModuleMenus = (HTMLElement | null)[];

/**
 * Builds the menus of the processing modules and opens their panels.
 * @attr qiv-mode "single" has no menu for registration, "paravision" none for segmentation
 * @attr qiv-algorithmcontrollerid selector of the algorithm controller, which stands before
 * @attr qiv-layoutwidgetid selector of the layout that takes the panels
 */
export class ModuleManagerElement
  extends HTMLElement
  implements ModuleManager, ImageChangedObserver
{
  /** Adds the menus at once, and their entries when the processing library has started. */
  async initializeElements(
    menubar: HTMLElement,
    viewers: BaseViewerElement[] = [],
  ): Promise<ModuleMenus> {
    throw new Error(`not built yet ${menubar.id} ${viewers.length}`);
  }

  getAlgorithmController(): SimpleAlgorithmControllerElement | null {
    throw new Error("not built yet");
  }

  handleViewerImageChanged(
    _viewer: BaseViewerElement,
    _source: ImageChange,
    _colortype: OverlayMode,
  ): void {}

  transferImages(_from: number, _to: number): void {}

  transferImageToOverlay(_from: number, _to: number): void {}

  transferOverlayToImage(_from: number, _to: number): void {}

  swapImages(): void {}
}

webutil.defineElement("qivweb-modulemanager", ModuleManagerElement);
