/*
 * Builds the controls of the paint tool and lets them write into the same settings object that the
 * brush reads. Painting on or off, undo and redo go to the owner through `PaintActions` instead.
 * The two threshold sliders depend on the image, so they don't exist until `showimage` is called,
 * which replaces them for each new image.
 */
import type { Controller, GUI, NumberController } from "lil-gui";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { LabelButtons } from "./labelbuttons.js";
import type { Brush } from "./objectmappainter.js";

export interface PaintSettings extends Brush {
  /** Whether the mouse paints. */
  enabled: boolean;
}

export interface PaintActions {
  /**
   * The box "Enable" only reports the click and doesn't write `settings.enabled`. Since
   * `showimage` reads that value, it's up to the owner to keep it current.
   */
  enableEdit(doenable: boolean): void;
  undooperation(): void;
  redooperation(): void;
}

/**
 * The controls of the paint tool. They change the settings of the brush itself, which follows at
 * once.
 */
export class PaintPanel {
  readonly labelButtons: LabelButtons;
  private readonly form: GUI;
  /**
   * Empty until the first image is shown.
   */
  private thresholdControls: Controller[] = [];

  constructor(
    parent: HTMLElement,
    private readonly settings: PaintSettings,
    private readonly actions: PaintActions,
  ) {
    this.createCheckboxes(parent);
    const formParent = webutil.creatediv({ parent });
    const gui = webutil.createForm(formParent);
    webutil.removedatclose(gui);
    this.form = gui.addFolder("Brush Parameters");
    // Even sizes reach as far as the next odd one: both 2 and 3 reach one voxel to each side.
    this.form.add(settings, "brushsize", 1, 25, 1).name("Brush Size");
    // Making the buttons selects none of them, so `currentvalue` keeps its value for now.
    this.labelButtons = new LabelButtons(parent, (label) => (settings.currentvalue = label));
    this.createHistoryButtons(parent);
    webutil.tooltip(parent);
  }

  private createCheckboxes(parent: HTMLElement): void {
    const { settings, actions } = this;
    const rows = [0, 1].map(() => webutil.creatediv({ parent, classname: "qivpaintchoices" }));
    // Adds a checkbox that starts with the value of its setting. Unless a callback is given, it
    // writes that setting itself.
    const add = (
      row: number,
      name: string,
      key: "enabled" | "overwrite" | "threed" | "threshold" | "connect",
      tooltip: string,
      callback: (checked: boolean) => void = (checked) => (settings[key] = checked),
    ) => {
      const options = { name, tooltip, checked: settings[key], parent: rows[row], callback };
      return webutil.createcheckbox(options);
    };
    const enable = (checked: boolean) => actions.enableEdit(checked);
    add(0, "Enable", "enabled", "Paint with the mouse in the slices", enable);
    add(0, "Overwrite", "overwrite", "Paint over voxels that have another label");
    add(0, "3D Brush", "threed", "Paint a cube, not only in the slice under the mouse");
    // Sets both settings and both boxes together, so that "Connect" is never on without
    // "Threshold"; the painter heeds `connect` only with `threshold`. Ticking "Connect" ticks
    // both, and clearing "Threshold" clears both. Clearing "Connect" leaves "Threshold" as it was.
    // The boxes are declared further down, which works because this runs only on a click.
    const tie = (threshold: boolean, connect: boolean) => {
      Object.assign(settings, { threshold, connect });
      thresholdBox.checked = threshold;
      connectBox.checked = connect;
    };
    const thresholdBox = add(
      1,
      "Threshold",
      "threshold",
      "Paint only where the image lies between the two thresholds",
      (checked) => tie(checked, checked && settings.connect),
    );
    const connectBox = add(
      1,
      "Connect",
      "connect",
      "Paint only voxels between the thresholds that are connected to the one under the mouse",
      (checked) => tie(checked || settings.threshold, checked),
    );
  }

  private createHistoryButtons(parent: HTMLElement): void {
    const { actions } = this;
    const bar = webutil.createbuttonbar({ parent });
    webutil.createbutton({
      name: "Undo",
      type: "default",
      tooltip: "Click this to undo the last edit operation.",
      parent: bar,
      callback: () => actions.undooperation(),
    });
    webutil.createbutton({
      name: "Redo",
      type: "default",
      tooltip: "Click this to redo the last edit operation.",
      parent: bar,
      callback: () => actions.redooperation(),
    });
  }

  /**
   * Resets the controls for a new image: the thresholds to its whole range of intensities, and the
   * label to 1.
   */
  showimage(image: QivWebImage): void {
    const { settings, form } = this;
    const [low, high] = image.getIntensityRange();
    // Comes before the sliders are made, so that they start at the ends of the new range.
    Object.assign(settings, { minth: low, maxth: high });
    // The old sliders have the range of the previous image. Without this they would stay in the
    // folder beside the new ones.
    for (const control of this.thresholdControls) control.destroy();
    const isInteger = !["float", "double"].includes(image.getDataType());
    const add = (key: "minth" | "maxth", name: string) => {
      // Integer images get steps of 1. For "float" and "double" no step is given, and the limits
      // are set separately.
      const control = form.add(settings, key, low, high, isInteger ? 1 : undefined).name(name);
      if (!isInteger) webutil.setLimits(control as NumberController, [low, high]);
      return control;
    };
    this.thresholdControls = [add("minth", "Min Threshold"), add("maxth", "Max Threshold")];
    // Calls back with label 1 only if painting is enabled. Otherwise no button is selected, and
    // `currentvalue` stays as it is.
    this.labelButtons.reset(settings.enabled);
  }
}
