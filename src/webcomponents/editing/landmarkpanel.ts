/*
 * Builds the controls with which a user edits sets of landmarks, and hands the user's choices to
 * the callbacks in `LandmarkActions`. The form controls write straight into a shared
 * `LandmarkSettings` object, so a callback without arguments finds the new value there. Nothing
 * flows back by itself: after changing settings or points, the owner has to call `showValues`,
 * `showPoints`, `showEditing` or `showPick`. The panel stores no landmarks, and knows the points
 * in its list only by their index. Size, color and custom display sit in a separate dialog that a
 * button opens.
 */
import type { GUI } from "lil-gui";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";

/**
 * With `as const` the texts stay literal types, so `ShownSets` follows this list without repeating
 * it.
 */
export const shownSets = ["Current", "All", "None", "Custom"] as const;
export type ShownSets = (typeof shownSets)[number];

/** The values that the controls edit. Application states store all of them. */
export interface LandmarkSettings {
  /** Which sets are on show. */
  showmode: ShownSets;
  /**
   * The choices for `showmode`, read once when the form is built.
   */
  allshowmodes: string[];
  /** Whether the current set is shown in the mode "Custom". */
  customshow: boolean;
  /** Whether the mouse adds and moves points. */
  enabled: boolean;
  size: number;
  currentname: string;
  /**
   * The names of the sets, in the order of their indices. The callback of the list holds on to
   * this very array, so another array put here later would go unnoticed there.
   */
  allnames: string[];
  description: string;
  currentpoint: number;
  color: string;
  dummy: boolean;
  fixeddescription?: string;
}

/**
 * What the panel asks of its owner. lil-gui stores a new value in the settings before it calls
 * back, so `changeShowMode`, `changeCustomShow`, `changeSize` and `updatecolors` need no
 * arguments.
 */
export interface LandmarkActions {
  setcurrentset(index: number): void;
  changeShowMode(): void;
  /** Lets the mouse edit points, or not. Gives false if the mouse can't edit now. */
  enablemouse(doenable: boolean): boolean;
  /** Called when the user chooses a point, with its index in the list. */
  choosePoint(index: number): void;
  togglePick(): void;
  undolast(): void;
  redolast(): void;
  deletecurrentlandmark(): void;
  renamecurrentlandmark(): void;
  clearallpoints(): void;
  loadlandmarks(file: FileHandle): void;
  savelandmarks(file?: FileHandle): void;
  getInitialSaveFilename(): string;
  changeCustomShow(): void;
  changeSize(): void;
  updatecolors(): void;
}

/**
 * Shared by loading and saving, so that both dialogs offer the same kinds of files.
 */
const landmarkFiles = {
  filters: [{ name: "Landmark Files", extensions: ["ljson", "land"] }],
  suffix: ".ljson,.land",
};

/** The controls of the landmark editor. */
export class LandmarkPanel {
  private readonly forms: GUI[];
  private readonly heading: HTMLElement;
  private readonly points: HTMLSelectElement;
  private readonly pickButton: HTMLButtonElement;
  private readonly properties = webutil.createmodal("Landmark Set Properties", "modal-sm");

  /**
   * The calls that set the first display come after the heading, the list and the pick button
   * exist, because they change those elements.
   */
  constructor(
    parent: HTMLElement,
    private readonly settings: LandmarkSettings,
    private readonly actions: LandmarkActions,
  ) {
    this.forms = [this.createSetForm(parent), this.createPropertiesForm(this.properties.body)];
    this.heading = webutil.createlabel({ name: "Current Landmark Options", parent });
    const row = document.createElement("label");
    row.className = "qivpointchoice";
    this.points = webutil.createselect({
      values: [],
      tooltip: "Select the current point.",
      // The values of the options are indices written as text, which `showPoints` sets. The
      // placeholder "None" stands for -1.
      callback: () => actions.choosePoint(Number(this.points.value)),
    });
    row.append("Landmark: ", this.points);
    parent.append(row);
    this.pickButton = this.createButtons(parent);
    this.showEditing(false);
    this.showPick(false);
    // The list must not be empty, or its tooltip would become its name.
    this.showPoints([], -1);
    webutil.tooltip(parent);
  }

  private createForm(parent: HTMLElement): GUI {
    const form = webutil.createForm(webutil.creatediv({ parent }));
    webutil.removedatclose(form);
    return form;
  }

  private createSetForm(parent: HTMLElement): GUI {
    const { settings, actions } = this;
    const form = this.createForm(parent);
    const { allnames, allshowmodes } = settings;
    // The control gives the name, but the action wants the index. If two sets had the same name,
    // `indexOf` would find the first one for both.
    form
      .add(settings, "currentname", allnames)
      .name("CurrentSet")
      .onChange((name: string) => actions.setcurrentset(allnames.indexOf(name)));
    form
      .add(settings, "showmode", allshowmodes)
      .name("Sets to Display")
      .onChange(() => actions.changeShowMode());
    const mouse = form.add(settings, "enabled").name("Enable Mouse");
    // By now `settings.enabled` already has the new value. If the action refuses, `updateDisplay`
    // only redraws the box from the settings, so it falls back just when the action has reset
    // `settings.enabled`. Redrawing doesn't call this function again.
    mouse.onChange((doenable: boolean) => {
      if (actions.enablemouse(doenable) !== doenable) mouse.updateDisplay();
    });
    const help =
      "Clicking in the viewer will either add a new landmark or move the current one (in pick mode)";
    webutil.addtooltip(mouse.domElement, { tooltip: help });
    return form;
  }

  private createPropertiesForm(parent: HTMLElement): GUI {
    const { settings, actions } = this;
    const form = this.createForm(parent);
    form
      .add(settings, "customshow")
      .name("Show in Custom Mode")
      .onChange(() => actions.changeCustomShow());
    form
      .add(settings, "size", 0.5, 4, 0.5)
      .name("Size")
      .onChange(() => actions.changeSize());
    form
      .addColor(settings, "color")
      .name("Landmark Color")
      .onChange(() => actions.updatecolors());
    return form;
  }

  /** Adds all buttons, and gives the one that picks the current point. */
  private createButtons(parent: HTMLElement): HTMLButtonElement {
    const { actions } = this;
    // Three rows of buttons. The first argument of `add` is the index of the row.
    const bars = [0, 1, 2].map(() =>
      webutil.creatediv({ parent, classname: "qivlandmarkbuttons" }),
    );
    const add = (
      bar: number,
      name: string,
      tooltip: string,
      callback: () => unknown,
      type = "default",
    ) => webutil.createbutton({ name, type, tooltip, parent: bars[bar], callback });
    const pick = add(
      0,
      "Pick",
      "Click this to pick the current landmark so that you can reposition it.",
      () => actions.togglePick(),
    );
    add(0, "Undo", "Click this to undo the last edit operation.", () => actions.undolast());
    add(0, "Redo", "Click this to redo the last edit operation.", () => actions.redolast());
    add(1, "Delete", "Click this to delete the current landmark", () =>
      actions.deletecurrentlandmark(),
    );
    add(1, "Rename", "Click this to rename the current landmark", () =>
      actions.renamecurrentlandmark(),
    );
    add(
      1,
      "Delete All",
      "Click this to delete all landmarks in this set",
      () => actions.clearallpoints(),
      "danger",
    );
    add(
      2,
      "Display Properties",
      "Click this to set advanced display properties for this set (color,size)",
      () => this.properties.show(),
    );
    // The action runs only with a file that the dialog hands over, not on the click itself.
    add(2, "Load", "Click this to load points from either a .land or a .ljson file", () =>
      webfileutil.askForFile(
        { ...landmarkFiles, title: "Select file to load current landmark set from" },
        (file) => actions.loadlandmarks(file),
      ),
    );
    add(2, "Save", "Click this to save points to a .ljson or .land file", () =>
      webfileutil.askWhereToSave(
        {
          ...landmarkFiles,
          title: "Select file to save current landmark set to",
          // Asked for after the click and not when the button is made, so the name can suit the
          // set that is current then.
          initialCallback: () => actions.getInitialSaveFilename(),
        },
        (file) => actions.savelandmarks(file),
      ),
    );
    return pick;
  }

  /** Updates the controls to the present settings. */
  showValues(): void {
    // Redrawing a control doesn't trigger its `onChange`, so no action runs and the owner may call
    // this from within an action.
    for (const form of this.forms) {
      for (const control of form.controllers) control.updateDisplay();
    }
  }

  /** Lists the points of the current set; an index that isn't among them selects none. */
  showPoints(names: readonly string[], current: number): void {
    // The number shown counts from 1 and the value from 0: a first point "Nose" is listed as
    // "Nose.1" with the value "0". Points with equal names can thus be told apart.
    const options = names.map((name, i) => new Option(`${name}.${i + 1}`, String(i)));
    this.points.replaceChildren(...(options.length > 0 ? options : [new Option("None", "-1")]));
    this.selectPoint(current);
  }

  /**
   * Leaves the choice as it is if the index is out of range, as -1 is. Setting `selectedIndex`
   * from code fires no change event, so `choosePoint` isn't called and the owner can't end up in a
   * loop.
   */
  selectPoint(index: number): void {
    if (index >= 0 && index < this.points.length) this.points.selectedIndex = index;
  }

  /**
   * Colours the heading as a sign that clicks edit points: "danger" while they do, "success"
   * otherwise. The assignment replaces all classes of the heading, so a class added elsewhere
   * would be lost.
   */
  showEditing(isEnabled: boolean): void {
    this.heading.className = `badge qivlabel-${isEnabled ? "danger" : "success"}`;
  }

  /**
   * Shows whether a point is picked, without picking or releasing it. The two toggles are
   * opposites, so the button has exactly one of both colours.
   */
  showPick(isPicked: boolean): void {
    this.pickButton.textContent = isPicked ? "Release" : "Pick";
    this.pickButton.classList.toggle("btn-info", isPicked);
    this.pickButton.classList.toggle("btn-danger", !isPicked);
  }
}
