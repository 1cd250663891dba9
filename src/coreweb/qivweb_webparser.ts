/** Turns the description of a module into the form of its panel. */
import { NumberController, type Controller, type GUI } from "lil-gui";
import type {
  InputItem,
  ModuleDescription,
  ParameterValues,
} from "../modules/framework/basemodule.js";
import * as util from "../core/qiv_util.js";
import { emptyRecord } from "../modules/framework/records.js";
import { initialValue, sliderRange, type FormParameter } from "./formparameters.js";
import * as webutil from "./qiv_webutil.js";

export type FormDescription = Pick<ModuleDescription, "buttonName" | "inputs" | "outputs"> & {
  params: FormParameter[];
};

export type Controllers = Record<string, Controller>;

/** All that belongs to a form. Its controls write the user's choices into the records at once. */
export interface GeneratedContent {
  mainGUI: GUI;
  /**
   * The user's choices of inputs, under the keys of `getControllerKey`. Modules with parameters
   * also have `autoupdate`.
   */
  inputVars: Record<string, unknown>;
  inputControllers: Controllers;
  inputFolder: GUI | null;
  outputVars: Record<string, unknown>;
  outputFolder: GUI | null;
  /** The values of the parameters, for the module itself. */
  guiVars: ParameterValues;
  controllers: Controllers;
  /** Both are missing for a module without parameters. */
  paramGUI?: GUI;
  advancedGUI?: GUI;
  runbutton: HTMLButtonElement;
  undobutton: HTMLButtonElement;
  /** The list of the menu "More". It is null for modules without parameters. */
  dropmenu: HTMLElement | null;
}

/** The key under which the choice of an input or output is kept. `type` is "viewer" or "source". */
export function getControllerKey(name: string, type: string): string {
  return `${name}_${type}`;
}

// Inputs and outputs

const offered = <Item extends InputItem>(items: Item[]) =>
  items.filter(({ guiviewer }) => guiviewer !== undefined);

/** Lets the user choose a viewer, where there are two, and its image or its overlay. */
function addViewerChoice(
  folder: GUI,
  { varname, name, guiviewer, guiviewertype }: InputItem,
  kind: "Input" | "Output",
  numViewers: number,
  values: Record<string, unknown>,
): Controllers {
  const controllers = emptyRecord<Controller>();
  const add = (key: string, label: string, choices: string[], initial: string) => {
    values[key] = initial;
    controllers[key] = folder.add(values, key, choices).name(label);
  };
  const isDual = numViewers > 1;
  if (isDual) {
    const key = getControllerKey(varname, "viewer");
    add(key, `${kind} Viewer`, ["viewer1", "viewer2"], guiviewer || "viewer1");
  }
  const key = getControllerKey(varname, "source");
  const label = isDual ? `${kind} Element` : name;
  add(key, label, ["image", "overlay"], guiviewertype || "image");
  return controllers;
}

function createInputsGUI(
  form: GUI,
  description: FormDescription,
  numViewers: number,
): Pick<GeneratedContent, "inputVars" | "inputControllers" | "inputFolder"> {
  const inputVars = emptyRecord<unknown>();
  const inputControllers = emptyRecord<Controller>();
  const items = offered(description.inputs);
  if (items.length === 0) return { inputVars, inputControllers, inputFolder: null };

  const isDual = numViewers > 1;
  const isAlone = items.length === 1;
  const inputFolder = form.addFolder(isAlone && isDual ? items[0].name : "Inputs");
  if (isAlone) inputFolder.close();
  for (const item of items) {
    const { type, varname, name, guiviewer } = item;
    if (type === "image") {
      const folder = isDual && !isAlone ? inputFolder.addFolder(name) : inputFolder;
      const choices = addViewerChoice(folder, item, "Input", numViewers, inputVars);
      Object.assign(inputControllers, choices);
    } else if (type === "transformation" || type === "transform") {
      inputVars[varname] = guiviewer || "identity";
      const choice = inputFolder.add(inputVars, varname, ["identity", "current"]);
      inputControllers[varname] = choice.name(name);
    }
  }
  return { inputVars, inputControllers, inputFolder };
}

function createOutputsGUI(
  form: GUI,
  description: FormDescription,
  numViewers: number,
): Pick<GeneratedContent, "outputVars" | "outputFolder"> {
  const outputVars = emptyRecord<unknown>();
  const items = offered(description.outputs);
  if (items.length === 0) return { outputVars, outputFolder: null };

  const isDual = numViewers > 1;
  const common = items.length > 1 || !isDual ? form.addFolder("Outputs").close() : null;
  const folders = items.map((item) => {
    const folder = isDual ? (common ?? form).addFolder(item.name).close() : common!;
    addViewerChoice(folder, item, "Output", numViewers, outputVars);
    return folder;
  });
  return { outputVars, outputFolder: common ?? folders[0] };
}

// Parameters

const folderKinds = ["tab", "folder"];

/** The types of values for which lil-gui has controls. */
const valueKinds = ["number", "boolean", "string"];

function initializeDefaultParams(params: FormParameter[]): ParameterValues {
  const guiVars = emptyRecord<unknown>();
  for (const item of params) {
    if (item.varname) guiVars[item.varname] = initialValue(item);
    else {
      console.log("cannot parse item without specified varname -- have you named each component?");
    }
  }
  return guiVars;
}

/**
 * Makes a slider count its steps from 0. lil-gui counts them from the lower end, so that a slider
 * from 0.66 with steps of 0.1 would never reach 1.
 */
function countStepsFromZero(control: NumberController): void {
  control._snap = (value: number) =>
    Number((Math.round(value / control._step) * control._step).toPrecision(15));
}

/**
 * Keeps a typed value as it is, even between two steps. Steps are for the mouse and the arrow keys.
 */
function keepTypedValues(
  control: NumberController,
  { type, lowval, highval }: FormParameter,
): void {
  control.$input.addEventListener("input", () => {
    const typed = Number.parseFloat(control.$input.value);
    if (Number.isNaN(typed)) return;
    const value = type === "float" ? typed : Math.round(typed);
    control.setValue(util.range(value, lowval ?? control._min, highval ?? control._max));
  });
}

function addControl(folder: GUI, item: FormParameter, guiVars: ParameterValues): Controller {
  const { varname = "", gui, fields } = item;
  if (gui === "dropdown" && fields) return folder.add(guiVars, varname, fields);
  if (gui !== "slider") return folder.add(guiVars, varname);
  const { min, max, step } = sliderRange(item);
  const isFixed = min !== undefined && min === max;
  const control = folder.add(guiVars, varname, min, max, step).disable(isFixed);
  if (control instanceof NumberController && step) {
    countStepsFromZero(control);
    keepTypedValues(control, item);
  }
  return control;
}

/** Adds a parameter to the form. Gives its control, or null if it holds no value, as folders do. */
function parseParam(folder: GUI, item: FormParameter, guiVars: ParameterValues): Controller | null {
  const { varname = "", name, description = "", gui = "" } = item;
  // The tooltip stands beside the dock, where it covers none of the other controls.
  const tooltip = { tooltip: description, position: "left" } as const;
  if (folderKinds.includes(gui)) {
    webutil.addtooltip(folder.addFolder(name).$title, tooltip);
    return null;
  }
  if (!valueKinds.includes(typeof guiVars[varname])) return null;
  const control = addControl(folder, item, guiVars).name(name);
  webutil.addtooltip(control.$name, tooltip);
  return control;
}

function createParametersGUIInternal(
  paramGUI: GUI,
  advancedGUI: GUI,
  params: FormParameter[],
  guiVars: ParameterValues,
): Controllers {
  const controllers = emptyRecord<Controller>();
  params.sort((a, b) => a.priority - b.priority);
  for (const item of params) {
    const folder = item.advanced === false ? paramGUI : advancedGUI;
    const control = parseParam(folder, item, guiVars);
    if (control) controllers[item.varname!] = control;
  }
  for (const { domElement } of [paramGUI, advancedGUI]) webutil.tooltip(domElement);
  return controllers;
}

function createParametersGUI(
  form: GUI,
  params: FormParameter[],
): Pick<GeneratedContent, "guiVars" | "controllers" | "paramGUI" | "advancedGUI"> {
  if (params.length === 0) return { guiVars: emptyRecord(), controllers: emptyRecord() };
  const paramGUI = form.addFolder("Parameters");
  const advancedGUI = form.addFolder("Advanced").close();
  const guiVars = initializeDefaultParams(params);
  const controllers = createParametersGUIInternal(paramGUI, advancedGUI, params, guiVars);
  return { guiVars, controllers, paramGUI, advancedGUI };
}

// The whole form

/** Builds the form into `frame` and its buttons, which do nothing yet, into `buttonFrame`. */
export function parseDescriptionAndCreateGUI(
  frame: HTMLElement,
  buttonFrame: HTMLElement,
  description: FormDescription,
  numViewers: number,
): GeneratedContent {
  const mainGUI = webutil.createForm();
  webutil.removeallchildren(frame);
  const inputs = createInputsGUI(mainGUI, description, numViewers);
  const outputs = createOutputsGUI(mainGUI, description, numViewers);
  const parameters = createParametersGUI(mainGUI, description.params);
  const hasParameters = description.params.length > 0;
  if (hasParameters) inputs.inputVars.autoupdate = true;
  else {
    inputs.inputFolder?.open();
    outputs.outputFolder?.open();
  }
  webutil.removedatclose(mainGUI);
  frame.append(mainGUI.domElement);

  const button = (name: string, type: webutil.WidgetStyle, tooltip: string) =>
    webutil.createbutton({ name, type, tooltip, parent: buttonFrame });
  const runbutton = button(description.buttonName ?? "Run", "success", "Execute the algorithm");
  const undobutton = button("Undo", "warning", "Undo last operation");
  const dropmenu = hasParameters ? webutil.createDropdownMenu("More", buttonFrame) : null;
  webutil.tooltip(buttonFrame);
  return { mainGUI, ...inputs, ...outputs, ...parameters, runbutton, undobutton, dropmenu };
}

/** Rebuilds the controls of the parameters, with new ranges but the same values. */
export function recreateParameterGUI(
  content: GeneratedContent,
  description: FormDescription,
): GeneratedContent {
  const { paramGUI, advancedGUI, guiVars } = content;
  if (!paramGUI || !advancedGUI) return content;
  for (const folder of [paramGUI, advancedGUI]) {
    for (const child of [...folder.children]) {
      // This also removes the tooltips, one of which may be open.
      webutil.removeallchildren(child.domElement);
      child.destroy();
    }
  }
  const { params } = description;
  content.controllers = createParametersGUIInternal(paramGUI, advancedGUI, params, guiVars);
  return content;
}
