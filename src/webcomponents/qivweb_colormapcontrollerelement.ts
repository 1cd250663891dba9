import type { GUI } from "lil-gui";
import type { ColorMapControllerPayload, OverlayMode } from "../coreweb/colormappayload.js";
import * as webutil from "../coreweb/qivweb_webutil.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { ClusterRecord } from "../legacy/qiv_imagealgorithms.js";
import type { ColormapSettings } from "./colormapsettings.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-colormapcontrollerelement": ColormapControllerElement;
  }
}

/** An overlay and how it is shown, for showing it again after a new image. */
export interface ObjectmapState {
  objectmap: QivWebImage;
  plainmode: boolean;
  settings: Partial<ColormapSettings>;
}

export type PayloadReceiver = (payload: ColorMapControllerPayload) => void;

/**
 * Decides in which colours a viewer shows its image and overlay, and sends them to it. Its controls
 * stand in the viewer's form; the element itself shows nothing.
 */
export class ColormapControllerElement extends HTMLElement {
  /** Starts over for a new image, without an overlay; sends nothing. */
  setimage(_image: QivWebImage, _update: PayloadReceiver, _defaultopacity = 0.8): void {
    throw new Error("not built yet");
  }

  /**
   * Builds the controls in a form, or without one adapts them to a new image of the same size. Then
   * sends the image's colours, and gives the folder with the image's controls.
   */
  creategui(_basegui: GUI | null, _volren = false): GUI {
    throw new Error("not built yet");
  }

  /** `plainmode` shows an image of labels; without a mode name it is chosen from the values. */
  addobjectmap(
    _objectmap: QivWebImage | null,
    _plainmode = false,
    _colormapmode?: OverlayMode | "Auto",
  ): void {
    throw new Error("not built yet");
  }

  removeobjectmap(): false {
    throw new Error("not built yet");
  }

  /** The overlay with its present settings; ask for it before `setimage`, which forgets them. */
  getobjectmapstate(): ObjectmapState | null {
    throw new Error("not built yet");
  }

  /** After `setimage` and `creategui`: shows the overlay again as it was shown before. */
  restoreobjectmap(_state: ObjectmapState | null): void {
    throw new Error("not built yet");
  }

  /** Computes the colours and sends them; what didn't change is left out unless forced. */
  updateTransferFunctions(_force = false): void {
    throw new Error("not built yet");
  }

  /** A copy of the settings. */
  getElementState(): Partial<ColormapSettings> {
    throw new Error("not built yet");
  }

  /**
   * Takes the settings that a record holds and gives 1, or 0 without a record. Another overlay mode
   * brings its usual thresholds. Sends nothing: `updateTransferFunctions(true)` does.
   */
  setElementState(_state: unknown = null): 0 | 1 {
    throw new Error("not built yet");
  }

  /** As `setElementState`, but keeps the record's thresholds whatever the mode was before. */
  copyElementState(_state: unknown): void {
    throw new Error("not built yet");
  }

  /** The clusters by which the overlay is filtered, or null when it isn't. */
  getClusterInfoData(): ClusterRecord | null {
    throw new Error("not built yet");
  }
}

webutil.defineElement("qivweb-colormapcontrollerelement", ColormapControllerElement);
