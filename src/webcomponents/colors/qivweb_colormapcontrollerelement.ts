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
  /** Shown as labels, with no control but the opacity. */
  plainmode: boolean;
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
  /** The form's controls work on this very record. */
  private readonly settings = createColormapSettings();
  /** Those with which the overlay's colours were computed last. */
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

  /** Clusters are those of a single volume of signed values. */
  showClusterControls(): boolean {
    if (!this.overlay || !this.inFunctionalOverlayMode()) return false;
    const [, , , frames, components] = this.overlay.image.getDimensions();
    return frames * components <= 1;
  }

  // The image

  /** Starts over for a new image, without an overlay; sends nothing. */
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
    // Where there are many levels, the lowest is the background's.
    settings.minintensity = span > 64 ? full[0] + 1 : full[0];
    this.setAutoContrast(false);
  }

  /** Ends the window of intensities where the setting says; with `update` the form shows it. */
  setAutoContrast(update = true): void {
    const { settings, image } = this;
    if (!image) return;
    settings.maxintensity = (settings.autocontrast ? image.robust : image.range)[1];
    settings.isothreshold = surfaceThreshold(settings.minintensity, settings.maxintensity);
    if (update) this.form?.showValues();
  }

  /**
   * Builds the controls in a form, or without one adapts them to a new image of the same size. Then
   * sends the image's colours, and gives the folder with the image's controls.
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

  /** `plainmode` shows an image of labels; without a mode name it is chosen from the values. */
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
    // An empty objectmap is read anew whenever somebody asks for its range.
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

  /** Sends nothing; the next update shows the image without its overlay. */
  removeobjectmap(): false {
    this.internalRemoveObjectmap();
    return false;
  }

  internalRemoveObjectmap(): void {
    this.overlay = null;
    this.clusters = null;
    this.form?.removeOverlayControls();
  }

  /** The overlay with its present settings; ask for it before `setimage`, which forgets them. */
  getObjectmapState(): ObjectmapState | null {
    if (!this.overlay) return null;
    const { opacity, funcmode, outmode, minth, maxth, clustersize } = this.settings;
    return {
      objectmap: this.overlay.image,
      plainmode: this.overlay.plainmode,
      settings: { opacity, funcmode, outmode, minth, maxth, clustersize },
    };
  }

  /** After `setimage` and `creategui`: shows the overlay again as it was shown before. */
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

  /** Gives the thresholds the values that are usual in the present mode. */
  updateFunctionalSliders(): void {
    const { settings, overlay } = this;
    const { limits, minth, maxth } = usualThresholds(settings.funcmode, overlay?.range ?? [0, 1]);
    Object.assign(settings, { minth, maxth });
    this.form?.setThresholdLimits(limits);
  }

  /** Shows the controls that belong to an overlay mode. */
  updateFunctionalGUI(mode: string): void {
    if (!this.form) return;
    if (mode === "Objectmap") {
      this.form.removeFunctionalControls();
      return;
    }
    this.createFunctionalGUI(this.form.overlayFolder);
    if (this.settings.funcmode !== this.lastUsed.funcmode) this.updateFunctionalSliders();
  }

  /** The clusters by which the overlay is filtered, or null when it isn't. */
  getClusterInfoData(): ClusterRecord | null {
    return this.clusters?.record ?? null;
  }

  // Updates

  updateClients(payload: ColorMapControllerPayload): void {
    this.receiver?.(payload);
  }

  /** What the form's controls call. */
  updateTransferFunctionsInternal(zerocluster = false): void {
    if (zerocluster) {
      this.settings.clustersize = 0;
      this.form?.showClusterSize();
    }
    this.updateTransferFunctions(false);
  }

  /** Computes the colours and sends them; what didn't change is left out unless forced. */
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

  /** Adds the colours of the image to the payload, forced or not. */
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
    // Without any cluster there is nothing to leave out.
    if (this.clusters?.size === 0) this.clusters = null;
    this.lastUsed = { ...settings };
    Object.assign(payload, overlayColors(settings, this.clusters));
  }

  // State

  /** A copy of the settings; before the first image, of those that outlast images. */
  getElementState(): Partial<ColormapSettings> {
    const { interpolate, autocontrast } = this.settings;
    return this.image ? { ...this.settings } : { interpolate, autocontrast };
  }

  /**
   * Takes the settings that a record holds and gives 1, or 0 without a record. Another overlay mode
   * brings its usual thresholds. Sends nothing: `changeSettings` does.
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

  /** Takes settings as `setElementState`, and shows them. */
  changeSettings(settings: Partial<ColormapSettings>): void {
    this.setElementState(settings);
    this.updateTransferFunctions(true);
  }

  /**
   * Takes over all that another controller holds, with the record's thresholds whatever the mode was
   * before, and shows it.
   */
  copyElementState(state: unknown): void {
    this.setElementState(state);
    this.setElementState(state);
    // Its colours may be on screen by now, and so ours are computed anew.
    this.lastUsed.opacity = -1;
    this.form?.showClusterSize();
    this.updateTransferFunctions(true);
  }
}

webutil.defineElement("qivweb-colormapcontrollerelement", ColormapControllerElement);
