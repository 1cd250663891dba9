import type { GUI } from "lil-gui";
import type { ColorMapControllerPayload, OverlayMode } from "../../coreweb/colormappayload.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { holdsLabels } from "../../dataobjects/labelmap.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ClusterRecord } from "../../algorithms/filters/clusters.js";
import { imageIntensityRanges } from "../../algorithms/filters/intensityrange.js";
import { ColormapForm, type ImageLimits } from "./colormapform.js";
import {
  createColormapSettings,
  surfaceThreshold,
  takeSettings,
  type ColormapSettings,
} from "./colormapsettings.js";
import {
  chooseOverlayMode,
  createPayload,
  filterClusters,
  imageColors,
  isFunctionalMode,
  looksLikeLabels,
  overlayColors,
  usualThresholds,
  type FilteredClusters,
} from "./transferfunctions.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-colormapcontrollerelement": ColormapControllerElement;
  }
}

type Range = [low: number, high: number];

interface Overlay {
  image: QivWebImage;
  range: Range;
  /** Whether the overlay is shown as labels, with a control for the opacity only. */
  plainmode: boolean;
}

/** An overlay with its settings, kept to show it again on a new image. */
export interface ObjectmapState {
  objectmap: QivWebImage;
  plainmode: boolean;
  settings: Partial<ColormapSettings>;
}

export type PayloadReceiver = (payload: ColorMapControllerPayload) => void;

/**
 * Decides in which colours a viewer shows its image and overlay, and sends these colours to the
 * viewer. Its controls are part of the viewer's form. The element itself is invisible.
 */
export class ColormapControllerElement extends HTMLElement {
  /** The form's controls change this object directly, so it must never be replaced. */
  private readonly settings = createColormapSettings();
  /** The settings with which the overlay's colours were last computed. */
  private lastUsed: ColormapSettings = { ...this.settings };
  private image: (ImageLimits & { robust: Range }) | null = null;
  private overlay: Overlay | null = null;
  private clusters: FilteredClusters | null = null;
  private receiver: PayloadReceiver | null = null;
  private form: ColormapForm | null = null;

  /** Whether the overlay's values are shown as labels, which are never blended. */
  inObjectmapMode(): boolean {
    return this.overlay !== null && this.settings.funcmode === "Objectmap";
  }

  inFunctionalOverlayMode(): boolean {
    return isFunctionalMode(this.settings.funcmode);
  }

  /** Whether the overlay can be filtered by clusters. It must be a single volume of signed values. */
  showClusterControls(): boolean {
    if (!this.overlay || !this.inFunctionalOverlayMode()) return false;
    const [, , , frames, components] = this.overlay.image.getDimensions();
    return frames * components <= 1;
  }

  // The image

  /** Resets the settings for a new image and removes the overlay. Sends nothing to the viewer yet. */
  setimage(image: QivWebImage, update: PayloadReceiver, defaultopacity = 0.8): void {
    const { settings } = this;
    const dimensions = image.getDimensions();
    Object.assign(settings, createColormapSettings(dimensions, defaultopacity, settings));
    this.lastUsed = { ...settings };
    this.internalRemoveObjectmap();
    this.receiver = update;

    const { full, robust } = imageIntensityRanges(image);
    const span = full[1] - full[0];
    const isNarrow = robust[1] - robust[0] < 0.25 * span;
    if (isNarrow) settings.autocontrast = false;
    this.image = { range: full, robust: isNarrow ? full : robust, dimensions };
    // In an image with many intensities, the lowest one is the background.
    settings.minintensity = span > 64 ? full[0] + 1 : full[0];
    this.setAutoContrast(false);
  }

  /** Sets the upper end of the window of intensities, and with `update` also shows it in the form. */
  setAutoContrast(update = true): void {
    const { settings, image } = this;
    if (!image) return;
    settings.maxintensity = (settings.autocontrast ? image.robust : image.range)[1];
    settings.isothreshold = surfaceThreshold(settings.minintensity, settings.maxintensity);
    if (update) this.form?.showValues();
  }

  /**
   * Adds the controls to a form. With null, adapts the present controls to a new image of the same
   * size. Then sends the image's colours. Returns the folder with the image's controls.
   */
  creategui(basegui: GUI | null, volren = false): GUI {
    const { settings, image } = this;
    if (!image) throw new Error("The colormap controller has no image.");
    if (basegui) {
      this.form = new ColormapForm(basegui, settings, image, volren, {
        update: (zerocluster) => this.updateTransferFunctionsInternal(zerocluster),
        changeContrast: () => {
          this.setAutoContrast(true);
          this.updateTransferFunctionsInternal();
        },
        changeMode: () => {
          this.updateFunctionalGUI(settings.funcmode);
          this.updateTransferFunctionsInternal();
        },
      });
    } else {
      this.form?.setImageLimits(image);
    }
    if (!this.form) throw new Error("The colormap controller has no form yet.");
    this.updateTransferFunctions();
    return this.form.imageFolder;
  }

  // The overlay

  /**
   * Shows an overlay. `plainmode` shows it as labels, with a control for the opacity only. Without
   * `colormapmode` the overlay's values decide on the mode.
   */
  addobjectmap(
    objectmap: QivWebImage | null,
    plainmode = false,
    colormapmode?: OverlayMode | "Auto",
  ): void {
    this.internalAddObjectmap(objectmap, plainmode, colormapmode);
  }

  internalAddObjectmap(
    objectmap: QivWebImage | null,
    plainmode = false,
    colormapmode?: OverlayMode | "Auto",
  ): void {
    // The range is passed on, as an empty objectmap computes it again each time.
    const range = objectmap && this.form ? objectmap.getIntensityRange() : undefined;
    const type = objectmap?.getDataType();
    if (range && type && plainmode && !looksLikeLabels(type, range, 400)) {
      webutil.createAlert(
        `The loaded objectmap does not look like an objectmap type= ${type} range:${range.join(":")}.`,
        true,
      );
    }
    this.showObjectmap(objectmap, plainmode, colormapmode, range);
  }

  private showObjectmap(
    image: QivWebImage | null,
    plainmode: boolean,
    colormapmode?: string,
    range = image?.getIntensityRange(),
  ): void {
    const { settings, form } = this;
    this.internalRemoveObjectmap();
    if (!image || !range || !form) return;
    const mode = plainmode
      ? "Objectmap"
      : chooseOverlayMode(colormapmode, image.getDataType(), range, () => holdsLabels(image));
    settings.funcmode = mode;
    this.overlay = { image, range, plainmode };
    form.addOpacity();
    if (!plainmode) {
      this.createOverlayGUI(form.overlayFolder);
      if (!this.inObjectmapMode()) this.updateFunctionalSliders();
    }
    this.lastUsed.opacity = -1;
    this.updateTransferFunctions();
  }

  /** Removes the overlay. The viewer shows this only after the next update. */
  removeobjectmap(): false {
    this.internalRemoveObjectmap();
    return false;
  }

  internalRemoveObjectmap(): void {
    this.overlay = null;
    this.clusters = null;
    this.form?.removeOverlayControls();
  }

  /** The overlay with its current settings. Call it before `setimage`, which resets them. */
  getObjectmapState(): ObjectmapState | null {
    if (!this.overlay) return null;
    const { opacity, funcmode, outmode, minth, maxth, clustersize } = this.settings;
    return {
      objectmap: this.overlay.image,
      plainmode: this.overlay.plainmode,
      settings: { opacity, funcmode, outmode, minth, maxth, clustersize },
    };
  }

  /** Shows an overlay again with its earlier settings. Call it after `setimage` and `creategui`. */
  restoreObjectmap(state: ObjectmapState | null): void {
    if (!state) return;
    this.showObjectmap(state.objectmap, state.plainmode, state.settings.funcmode);
    this.copyElementState(state.settings);
  }

  createOverlayGUI(folder: GUI): void {
    this.form?.addMode(folder);
    if (!this.inObjectmapMode()) this.createFunctionalGUI(folder);
  }

  createFunctionalGUI(folder: GUI): void {
    const { settings, overlay } = this;
    if (!overlay) return;
    const hasSigns = this.inFunctionalOverlayMode();
    const hasClusters = this.showClusterControls();
    if (!hasSigns) settings.outmode = "Both";
    if (!hasClusters) settings.clustersize = 0;
    const { limits } = usualThresholds(settings.funcmode, overlay.range);
    this.form?.addFunctionalControls(folder, limits, hasSigns, hasClusters);
  }

  /** Sets the thresholds to their usual values for the current mode. */
  updateFunctionalSliders(): void {
    const { settings, overlay } = this;
    const { limits, minth, maxth } = usualThresholds(settings.funcmode, overlay?.range ?? [0, 1]);
    Object.assign(settings, { minth, maxth });
    this.form?.setThresholdLimits(limits);
  }

  /** Shows the controls for an overlay mode. */
  updateFunctionalGUI(mode: string): void {
    if (!this.form) return;
    if (mode === "Objectmap") {
      this.form.removeFunctionalControls();
      return;
    }
    this.createFunctionalGUI(this.form.overlayFolder);
    if (this.settings.funcmode !== this.lastUsed.funcmode) this.updateFunctionalSliders();
  }

  /** The clusters by which the overlay is filtered; null if it isn't filtered. */
  getClusterInfoData(): ClusterRecord | null {
    return this.clusters?.record ?? null;
  }

  // Updates

  updateClients(payload: ColorMapControllerPayload): void {
    this.receiver?.(payload);
  }

  /** Called by the form's controls. `zerocluster` shows clusters of all sizes again. */
  updateTransferFunctionsInternal(zerocluster = false): void {
    if (zerocluster) {
      this.settings.clustersize = 0;
      this.form?.showClusterSize();
    }
    this.updateTransferFunctions(false);
  }

  /** Computes the colours and sends them. Unless forced, unchanged colours of an overlay are left out. */
  updateTransferFunctions(force = false): void {
    const { settings, overlay } = this;
    const payload = createPayload(settings, this.inObjectmapMode());
    this.updateAnatomicalMappingFunction(force, payload);
    if (overlay) {
      if (settings.funcmode === "Objectmap") this.updateWhenObjectmap(force, payload);
      else this.updateWhenNotObject(force, payload);
    }
    this.updateClients(payload);
  }

  /** Adds the colours of the image to the payload, always. */
  updateAnatomicalMappingFunction(_force: boolean, payload: ColorMapControllerPayload): void {
    payload.image = imageColors(this.settings, this.overlay !== null);
  }

  /** Adds the colours of a label map to the payload. */
  updateWhenObjectmap(force: boolean, payload: ColorMapControllerPayload): void {
    const { settings, lastUsed } = this;
    this.clusters = null;
    const { opacity, funcmode } = settings;
    if (!force && opacity === lastUsed.opacity && funcmode === lastUsed.funcmode) return;
    Object.assign(lastUsed, { opacity, funcmode });
    Object.assign(payload, overlayColors(settings));
  }

  /** Adds the colours of any other overlay to the payload. */
  updateWhenNotObject(force: boolean, payload: ColorMapControllerPayload): void {
    const { settings, lastUsed, overlay } = this;
    if (!overlay) return;
    const hasClusters = this.showClusterControls();
    const numbers: ("minth" | "maxth" | "opacity" | "clustersize")[] = [
      "minth",
      "maxth",
      "opacity",
    ];
    if (hasClusters) numbers.push("clustersize");
    const change = numbers.reduce((sum, key) => sum + Math.abs(settings[key] - lastUsed[key]), 0);
    const smallest = Math.min(0.01, 0.001 * (overlay.range[1] - overlay.range[0]));
    const hasOtherMode =
      settings.funcmode !== lastUsed.funcmode || settings.outmode !== lastUsed.outmode;
    if (!force && !hasOtherMode && change <= smallest) return;

    this.clusters =
      hasClusters && settings.clustersize >= 1
        ? filterClusters(overlay.image, settings.minth, settings.clustersize, this.clusters)
        : null;
    if (this.clusters) settings.clustersize = this.clusters.size;
    this.form?.showClusterSize(this.clusters?.record.maxsize);
    // If there is no cluster at all, there is nothing to filter.
    if (this.clusters?.size === 0) this.clusters = null;
    this.lastUsed = { ...settings };
    Object.assign(payload, overlayColors(settings, this.clusters));
  }

  // State

  /** A copy of the settings. Before the first image, only those that don't depend on an image. */
  getElementState(): Partial<ColormapSettings> {
    const { interpolate, autocontrast } = this.settings;
    return this.image ? { ...this.settings } : { interpolate, autocontrast };
  }

  /**
   * Takes the settings from a record. Returns 1, or 0 if there is no record. If the overlay mode
   * changes, the thresholds get their usual values for that mode. Nothing is sent to the viewer; for
   * that, use `changeSettings`.
   */
  setElementState(state: unknown = null): 0 | 1 {
    if (typeof state !== "object" || state === null) return 0;
    const { funcmode } = this.settings;
    Object.assign(this.settings, takeSettings(this.getElementState(), state));
    if (this.settings.funcmode !== funcmode) {
      this.updateFunctionalGUI(this.settings.funcmode);
      this.updateFunctionalSliders();
    }
    this.form?.showValues();
    return 1;
  }

  /** Changes settings by `setElementState`, and sends the new colours to the viewer. */
  changeSettings(settings: Partial<ColormapSettings>): void {
    this.setElementState(settings);
    this.updateTransferFunctions(true);
  }

  /**
   * Takes over all settings of another controller, and sends the new colours to the viewer. The first
   * call of `setElementState` may reset the thresholds, the second one sets them to those of `state`.
   */
  copyElementState(state: unknown): void {
    this.setElementState(state);
    this.setElementState(state);
    // The viewer may already show the other controller's colours, so these are computed again.
    this.lastUsed.opacity = -1;
    this.form?.showClusterSize();
    this.updateTransferFunctions(true);
  }
}

webutil.defineElement("qivweb-colormapcontrollerelement", ColormapControllerElement);
