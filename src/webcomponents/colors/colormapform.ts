import type { Controller, GUI, NumberController } from "lil-gui";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { overlayModes } from "../../coreweb/colormappayload.js";
import { signChoices, type ColormapSettings } from "./colormapsettings.js";

type Range = [low: number, high: number];

/** The functions of the controller that the form calls. */
export interface ColormapActions {
  /** Called when a setting has changed. `zerocluster` shows clusters of all sizes again. */
  update(zerocluster?: boolean): void;
  changeContrast(): void;
  changeMode(): void;
}

/** The image's intensities and dimensions, which limit the sliders. */
export interface ImageLimits {
  range: Range;
  dimensions: readonly number[];
}

/** The largest cluster size that users can choose before the clusters are known. */
const clusterLimit = 2000;

const cropAxes = ["i", "j", "k"] as const;

/** The controls of a colormap controller, in folders of its viewer's form. */
export class ColormapForm {
  readonly imageFolder: GUI;
  readonly overlayFolder: GUI;
  private readonly volumeFolder: GUI | null;
  /** The sliders whose limits are the image's intensities. */
  private readonly windowControls: NumberController[];
  private readonly cropControls: NumberController[];
  private functionalControls: Controller[] = [];
  private thresholdControls: NumberController[] = [];
  private clusterControl: NumberController | null = null;

  constructor(
    gui: GUI,
    private readonly settings: ColormapSettings,
    limits: ImageLimits,
    volren: boolean,
    private readonly actions: ColormapActions,
  ) {
    const folder = gui.addFolder("Image Color Mapping").close();
    this.imageFolder = folder;
    this.windowControls = [
      this.addSlider(folder, "minintensity", "Min Int", limits.range),
      this.addSlider(folder, "maxintensity", "Max Int", limits.range),
    ];
    folder
      .add(settings, "interpolate")
      .name("Interpolate")
      .onChange(() => actions.update());
    folder
      .add(settings, "autocontrast")
      .name("Auto-Contrast")
      .onChange(() => actions.changeContrast());

    this.volumeFolder = volren ? gui.addFolder("Volume Rendering").close() : null;
    this.cropControls = this.volumeFolder ? this.addVolumeControls(this.volumeFolder, limits) : [];
    this.overlayFolder = gui.addFolder("Overlay Color Mapping").close();
  }

  private addNumber(
    folder: GUI,
    key: keyof ColormapSettings,
    label: string,
    limits: Range,
    step?: number,
  ): NumberController {
    const control = folder.add(this.settings, key, ...limits, step) as NumberController;
    control.name(label);
    return control;
  }

  /** Adds a slider. With `zerocluster`, changing it shows clusters of all sizes again. */
  private addSlider(
    folder: GUI,
    key: keyof ColormapSettings,
    label: string,
    limits: Range,
    zerocluster = false,
  ): NumberController {
    const control = this.addNumber(folder, key, label, limits);
    control.onChange(() => this.actions.update(zerocluster));
    webutil.setLimits(control, limits);
    return control;
  }

  private addVolumeControls(folder: GUI, { range, dimensions }: ImageLimits): NumberController[] {
    const { settings } = this;
    const update = () => this.actions.update();
    folder.add(settings, "mip").name("MIP").onChange(update);
    this.windowControls.push(this.addSlider(folder, "isothreshold", "Vol Min", range));
    folder.add(settings, "volquality", 1, 3, 1).name("Quality").onChange(update);
    return cropAxes.flatMap((axis, i) =>
      (["min", "max"] as const).map((end) => {
        const label = `${end === "min" ? "Min" : "Max"}-${axis.toUpperCase()}`;
        const limits: Range = [0, dimensions[i] - 1];
        const control = this.addNumber(folder, `volcrop${axis}${end}`, label, limits, 1);
        control.onChange(update);
        return control;
      }),
    );
  }

  /** Adapts the sliders to another image. */
  setImageLimits({ range, dimensions }: ImageLimits): void {
    for (const control of this.windowControls) webutil.setLimits(control, range);
    this.cropControls.forEach((control, i) => control.max(dimensions[Math.floor(i / 2)] - 1));
    this.showValues();
  }

  showValues(): void {
    const folders = [this.imageFolder, this.volumeFolder, this.overlayFolder];
    for (const folder of folders) {
      for (const control of folder?.controllers ?? []) control.updateDisplay();
    }
  }

  // The overlay

  addOpacity(): void {
    const control = this.overlayFolder.add(this.settings, "opacity", 0, 1, 0.05);
    control.name("Opacity").onChange(() => this.actions.update());
  }

  addMode(folder: GUI): void {
    const control = folder.add(this.settings, "funcmode", [...overlayModes]);
    control.name("Overlay Type:").onChange(() => this.actions.changeMode());
  }

  /**
   * Replaces the controls of the previous overlay mode by thresholds and, where they make sense, the
   * choices of signs and of cluster sizes.
   */
  addFunctionalControls(folder: GUI, limits: Range, hasSigns: boolean, hasClusters: boolean): void {
    this.removeFunctionalControls();
    const { settings, actions } = this;
    if (hasSigns) {
      const signs = folder.add(settings, "outmode", [...signChoices]).name("Overlay Show:");
      this.functionalControls.push(signs.onChange(() => actions.update(true)));
    }
    this.thresholdControls = [
      this.addSlider(folder, "minth", "Min Overlay", limits, true),
      this.addSlider(folder, "maxth", "Max Overlay", limits),
    ];
    this.functionalControls.push(...this.thresholdControls);
    if (hasClusters) {
      const limits: Range = [0, clusterLimit];
      const control = this.addNumber(folder, "clustersize", "Cluster Size", limits, 1);
      control.onFinishChange(() => actions.update());
      this.clusterControl = control;
      this.functionalControls.push(control);
    }
  }

  removeFunctionalControls(): void {
    for (const control of this.functionalControls) control.destroy();
    this.functionalControls = [];
    this.thresholdControls = [];
    this.clusterControl = null;
  }

  removeOverlayControls(): void {
    this.removeFunctionalControls();
    for (const control of [...this.overlayFolder.controllers]) control.destroy();
  }

  setThresholdLimits(limits: Range): void {
    for (const control of this.thresholdControls) webutil.setLimits(control, limits);
    this.clusterControl?.updateDisplay();
  }

  /** Updates the cluster size. `largest` is the size of the largest cluster, if it is known. */
  showClusterSize(largest = clusterLimit): void {
    this.clusterControl?.max(largest).updateDisplay();
  }
}
