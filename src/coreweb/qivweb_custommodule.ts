/** The panels in which people run processing modules. */
import { html } from "lit-html";
import { findIntensityRanges } from "../algorithms/filters/intensityrange.js";
import { reasonText } from "../core/reasontext.js";
import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { QivWebTextObject } from "../dataobjects/qivweb_textobject.js";
import { mapVoxels } from "../dataobjects/voxelmapping.js";
import type {
  BaseModule,
  ModuleDescription,
  NamedObjects,
  ParameterControllers,
  ParameterValues,
} from "../modules/framework/basemodule.js";
import type { ProgressListener } from "../modules/background/webworkermoduleutil.js";
import { emptyRecord, UnfinishedRun } from "../modules/framework/records.js";
import type { AlgorithmController, Glance, UpdateOptions } from "./algorithmcontroller.js";
import { convertValue } from "./formparameters.js";
import * as webfileutil from "./qiv_webfileutil.js";
import { QivWebPanel, type PanelLayout } from "./qivweb_panel.js";
import * as webparser from "./qivweb_webparser.js";
import * as webutil from "./qiv_webutil.js";
import { offerResult } from "./resultoffer.js";
import { showReport } from "./reportdialog.js";
import { finishBeforeLeaving, markAsContinued, revisionOf, type Revision } from "./unsavedwork.js";
import "./modulepanel.css";

export interface CustomModuleOptions {
  /** The number of viewers on the page. With 0, the form offers no choice of inputs and outputs. */
  numViewers?: number;
  /**
   * The panel's title. Of several panels with the same title, `updateModules` only updates the
   * newest.
   */
  name?: string;
  /** Whether the user can move the panel between dock and sidebar. */
  dual?: boolean;
}

/** Milliseconds in which the page draws the progress alert before a module starts. */
const startDelay = 100;

const parameterFiles = {
  filters: [{ name: "Parameter Files", extensions: ["param"] }],
  suffix: "param",
};

const panels = new Map<string, CustomModule>();

/**
 * The panel of a processing module, with its form. It exists as long as the page, even when it
 * isn't shown.
 */
export class CustomModule {
  readonly name: string;
  readonly panel: QivWebPanel;
  private readonly numViewers: number;
  private readonly basewidget: HTMLElement;
  private readonly footer: HTMLElement;
  private readonly threadmanager = document.querySelector("qivweb-webworkercontroller");
  /** The form. It is built when the panel is first shown. */
  private generatedContent: webparser.GeneratedContent | null = null;
  /** Whether the next run must take new inputs instead of those of the last run. */
  private dirtyInputs = true;
  /** What each viewer showed at the start of the run. */
  private before: Record<string, Glance> = {};
  /** The first input of the run, as it was at the start. */
  private source: { work: QivWebDataObject; revision: Revision } | null = null;

  constructor(
    layout: PanelLayout,
    private readonly algocontroller: AlgorithmController,
    readonly module: BaseModule,
    options: CustomModuleOptions = {},
  ) {
    const { dialogname, name } = this.getDescription();
    this.name = options.name || dialogname || name;
    this.numViewers = options.numViewers ?? 1;
    const { dual = false } = options;
    const onOpen = () => this.updateModuleGUIFromInputObjects();
    this.panel = new QivWebPanel(layout, { name: this.name, width: 250, dual, onOpen });
    const parent = this.panel.getWidget();
    this.basewidget = webutil.creatediv({ parent });
    this.footer = webutil.creatediv({ parent, classname: "qivmodulebuttons" });
    panels.set(this.name, this);
  }

  /** @public */
  getPanel(): QivWebPanel {
    return this.panel;
  }

  getDescription(): ModuleDescription {
    return this.module.getDescription();
  }

  /** The values of the parameters themselves, not a copy; null before the first show. */
  getVars(): ParameterValues | null {
    return this.generatedContent?.guiVars ?? null;
  }

  private get inputVars(): Record<string, unknown> {
    return this.generatedContent?.inputVars ?? emptyRecord();
  }

  private get controllers(): ParameterControllers {
    return this.generatedContent?.controllers ?? emptyRecord();
  }

  /**
   * Whether each run takes new inputs. Modules without parameters don't offer this choice, and
   * always do.
   */
  private get autoupdate(): boolean {
    return this.inputVars.autoupdate !== false;
  }

  show(): void {
    this.dirtyInputs = true;
    this.createOrUpdateGUI();
    this.panel.show();
  }

  // What the form's choices mean

  getViewerFromName(values: Record<string, unknown>, varname: string): "viewer1" | "viewer2" {
    const choice = values[webparser.getControllerKey(varname, "viewer")];
    return String(choice).includes("2") ? "viewer2" : "viewer1";
  }

  getTypeFromName(values: Record<string, unknown>, varname: string): "image" | "overlay" {
    const choice = values[webparser.getControllerKey(varname, "source")];
    return choice === "overlay" ? "overlay" : "image";
  }

  /**
   * The images and transformations that the form chooses. Without `forceupdate`, images that the
   * module still holds are used again.
   */
  getCurrentInputObjects(forceupdate = true): NamedObjects {
    const { inputVars, module, algocontroller } = this;
    const inputs: NamedObjects = emptyRecord();
    for (const { varname, type } of this.getDescription().inputs) {
      if (type === "image") {
        const held = forceupdate ? null : module.inputs[varname];
        const viewer = this.getViewerFromName(inputVars, varname);
        const shown = algocontroller.getImage(viewer, this.getTypeFromName(inputVars, varname));
        // A viewer may hold an image without voxels.
        const hasvoxels = (shown?.getImageData()?.length ?? 0) > 2;
        if (held) inputs[varname] = held;
        else if (hasvoxels) inputs[varname] = shown;
      } else if (type === "transformation" || type === "transform") {
        inputs[varname] = algocontroller.getTransform(inputVars[varname] as string | undefined);
      }
    }
    return inputs;
  }

  // The form

  /** Builds the form when there is none yet, and adapts it to what the viewers show. */
  createOrUpdateGUI(): void {
    this.generatedContent ??= this.createGUI();
    this.updateModuleGUIFromInputObjects();
  }

  private createGUI(): webparser.GeneratedContent {
    const content = webparser.parseDescriptionAndCreateGUI(
      this.basewidget,
      this.footer,
      this.getDescription(),
      this.numViewers,
    );
    const { inputFolder, outputFolder, inputControllers, runbutton, undobutton, dropmenu } =
      content;
    if (this.numViewers < 1) {
      inputFolder?.destroy();
      outputFolder?.destroy();
    } else {
      for (const control of Object.values(inputControllers))
        control.onChange(() => this.updateModuleGUIFromInputObjects());
    }
    runbutton.addEventListener("click", () => this.run());
    undobutton.addEventListener("click", () => this.handleUndo());
    if (dropmenu) this.fillMenu(dropmenu);
    return content;
  }

  private fillMenu(menu: HTMLElement): void {
    webutil.createDropdownItem(menu, "Reset Parameters", () => this.resetParameters());
    webutil.createDropdownItem(menu, "Load Parameters", () =>
      webfileutil.askForFile({ ...parameterFiles, title: "Load Parameters" }, (file) =>
        this.loadParameters(file),
      ),
    );
    webutil.createDropdownItem(menu, "Save Parameters", () =>
      webfileutil.askWhereToSave(
        {
          ...parameterFiles,
          title: "Save Parameters",
          initialCallback: () => this.getInitialFilename(),
        },
        (file) => this.saveParameters(file),
      ),
    );
    webutil.createDropdownItem(menu, "Redo", () => this.handleRedo());
  }

  /** Lets the module adapt its ranges, defaults and seeds to the inputs of the next run. */
  updateModuleGUIFromInputObjects(): void {
    const content = this.generatedContent;
    if (!content) return;
    const { module, controllers } = this;
    const inputs = this.getCurrentInputObjects();
    const description = module.updateOnChangedInput(inputs, content.guiVars, controllers);
    if (module.recreateGUI) {
      webparser.recreateParameterGUI(content, description);
      module.recreateGUI = false;
    }
    this.followCrossHairs();
  }

  /** Tells the module where the cross-hairs are, in voxels of its input, if it wants to know. */
  private followCrossHairs(): void {
    if (!this.module.mouseobserver) return;
    const [{ varname }] = this.getDescription().inputs;
    const viewer = this.getViewerFromName(this.inputVars, varname);
    const voxel = this.algocontroller.getViewerCrossHairs(viewer);
    const image = this.algocontroller.getImage(viewer, "image");
    const input = this.getCurrentInputObjects()[varname];
    if (voxel && image && input instanceof QivWebImage) {
      const mapping = mapVoxels(image, input);
      this.updateCrossHairs(mapping.voxelAt(voxel) ?? mapping.map(voxel).map(Math.round));
    } else {
      this.updateCrossHairs(voxel);
    }
  }

  /** Tells the module where the cross-hairs are, in voxel indices. */
  updateCrossHairs(coords: ArrayLike<number> | null): void {
    this.module.setViewerCoordinates(this.controllers, this.getVars(), coords);
  }

  // Parameters

  private setParameters(values: Record<string, unknown>): void {
    const guiVars = this.getVars();
    if (!guiVars) return;
    for (const { varname } of this.getDescription().params) {
      if (values[varname] === undefined) continue;
      guiVars[varname] = values[varname];
      this.controllers[varname]?.updateDisplay();
    }
  }

  resetParameters(): void {
    const { params } = this.getDescription();
    this.setParameters(Object.fromEntries(params.map((item) => [item.varname, item.default])));
    // Null makes the module forget a place that was typed, so that it follows the cross-hairs
    // again.
    this.updateCrossHairs(null);
    this.followCrossHairs();
  }

  /** The name that is proposed for a file of parameters. It contains today's date. */
  getInitialFilename(): string {
    const today = new Date();
    const date = [today.getFullYear(), today.getMonth() + 1, today.getDate()];
    const digits = date.map((part) => String(part).padStart(2, "0"));
    return `${this.module.name}_${digits.join("_")}.param`;
  }

  async saveParameters(file?: FileHandle | object): Promise<void> {
    const target = genericio.getFixedSaveFileName(file, this.getInitialFilename());
    try {
      await this.module.saveParameters(target, this.getVars() ?? {});
    } catch (error) {
      webutil.createAlert(`Failed to save parameters (${reasonText(error)})`, true);
    }
  }

  async loadParameters(file: FileHandle): Promise<void> {
    const name = genericio.getFixedLoadFileName(file);
    try {
      const stored = await this.module.loadParameters(file);
      const { params } = this.getDescription();
      const given = params.filter(({ varname }) => (stored[varname] ?? null) !== null);
      const values = Object.fromEntries(
        given.map((item) => [item.varname, convertValue(item, stored[item.varname])]),
      );
      this.setParameters(values);
      const unsuitable = given.filter(({ varname }) => values[varname] === undefined);
      if (unsuitable.length > 0) {
        const names = unsuitable.map((item) => item.name).join(", ");
        webutil.createAlert(
          `Parameters without a valid value in ${name} stay as they were: ${names}.`,
          true,
        );
      }
    } catch (error) {
      webutil.createAlert(`Failed to load parameters from ${name} (${reasonText(error)})`, true);
      return;
    }
    this.updateModuleGUIFromInputObjects();
  }

  // Runs

  handleUndo(): void {
    this.algocontroller.undoImage();
  }

  handleRedo(): void {
    this.algocontroller.undoImage(false);
  }

  private setBusy(isBusy: boolean): void {
    const { runbutton, undobutton } = this.generatedContent!;
    for (const button of [runbutton, undobutton]) webutil.enablebutton(button, !isBusy);
    this.panel.makeActive(isBusy);
  }

  private async run(): Promise<void> {
    this.setBusy(true);
    const progress = document.createElement("span");
    const text = html`Invoking Module ${this.module.name} ${progress}`;
    const endWork = webutil.announceWork(text);
    try {
      await new Promise((resolve) => setTimeout(resolve, startDelay));
      const showProgress = (fraction: number) => {
        progress.textContent = `${Math.round(100 * fraction)} %`;
      };
      this.followCrossHairs();
      await finishBeforeLeaving(() => this.executeModuleInWorker(showProgress));
    } catch (error) {
      console.log(error);
      if (error instanceof UnfinishedRun) this.handOn(error.outputs);
      void webutil.alertDialog(reasonText(error));
    } finally {
      this.setBusy(false);
      endWork();
    }
  }

  private takeInputs(): NamedObjects {
    const inputs = this.getCurrentInputObjects(this.dirtyInputs || this.autoupdate);
    this.dirtyInputs = false;
    for (const name of ["viewer1", "viewer2"]) this.before[name] = this.algocontroller.lookAt(name);
    const work = inputs[this.getDescription().inputs[0].varname];
    this.source = work ? { work, revision: revisionOf(work) } : null;
    return inputs;
  }

  /** Runs the module on the page, which stands still meanwhile. */
  async executeModule(): Promise<void> {
    const { module } = this;
    const parameters = this.getVars() ?? {};
    // Outputs of an earlier run that failed must not count as results of this one.
    module.cleanupMemory(false);
    await module.execute(this.takeInputs(), parameters).catch((reason: unknown) => {
      throw new UnfinishedRun(reason, module.getOutputObjects());
    });
    this.moduleDone(parameters, module.getOutputObjects());
  }

  /** Runs the module in the background, if the page has workers and the module needs no page. */
  async executeModuleInWorker(onProgress: ProgressListener | null = null): Promise<void> {
    const { module, threadmanager } = this;
    if (!module.useworker || !threadmanager) return this.executeModule();
    console.log("wwww Running in Web Worker Module");
    // A copy, since the user can change the form while the job is prepared.
    const parameters = { ...this.getVars() };
    const inputs = this.takeInputs();
    const outputs = await threadmanager.executeModule(module.name, inputs, parameters, onProgress);
    for (const output of Object.values(outputs))
      if (output instanceof QivWebImage) await findIntensityRanges(output);
    this.moduleDone(parameters, outputs);
  }

  moduleDone(_inputParams: ParameterValues, outputs: NamedObjects): void {
    webutil.createAlert(`Module ${this.getDescription().name} done`);
    this.handOn(outputs);
  }

  /**
   * Passes the outputs of a run on: images to the viewers, transformations to their manager, texts
   * to the user.
   */
  private handOn(outputs: NamedObjects): void {
    const { name, outputs: items } = this.getDescription();
    const inputinfo = { description: `Generated by ${name}, on ${webutil.createTimestamp()}` };
    const { outputVars = {} } = this.generatedContent ?? {};
    const sendings: (() => unknown)[] = [];
    let report: QivWebTextObject | null = null;
    for (const { varname, guiviewer, colortype, caution } of items) {
      const output = outputs[varname];
      if (!output) continue;
      const savename = output.getFilename();
      if (output instanceof QivWebImage && guiviewer !== undefined) {
        const viewername = this.getViewerFromName(outputVars, varname);
        const options: UpdateOptions = {
          viewername,
          viewersource: this.getTypeFromName(outputVars, varname),
          colortype: (colortype ?? "Auto") as UpdateOptions["colortype"],
          savename,
          saveinput: false,
          inputinfo,
        };
        const { source } = this;
        // Nothing of the input is kept in an empty result, such as that of smoothing a thin line.
        const isBlank = output.getIntensityRange().every((value) => value === 0);
        if (source && !isBlank) markAsContinued(source.work, source.revision, output);
        const send = () => {
          const isShown = this.sendOutput(output, options);
          if (caution && options.viewersource === "overlay")
            void webutil.alertDialog(
              `${caution} The result is the overlay, ${savename}: save that one to pass it on.`,
            );
          return isShown;
        };
        const before = this.before[viewername];
        const objection = this.algocontroller.objectionTo(output, options, before);
        sendings.push(objection ? () => offerResult(output, objection, send) : send);
      } else if (output.getObjectType() === "transform") {
        void this.sendOutput(output, { savename, saveinput: true, inputinfo });
      } else if (output instanceof QivWebTextObject) {
        report ??= output;
      }
    }
    // All are sent at once, so that a question about one doesn't keep back the next.
    for (const send of sendings) void send();
    if (report) this.showText(report, `Module ${name} done.`);
    this.module.cleanupMemory(this.autoupdate);
  }

  /** Shows an output. Gives false if that fails, after telling the user why. */
  private async sendOutput(output: QivWebDataObject, options: UpdateOptions): Promise<boolean> {
    try {
      await this.algocontroller.handleUpdate(output, options);
      return true;
    } catch (error) {
      console.log(error);
      const name = output.getFilename();
      webutil.createAlert(`The result ${name} can't be shown (${reasonText(error)})`, true);
      return false;
    }
  }

  showText(text: QivWebTextObject, title = "Output Information"): void {
    showReport(text.getText(), title);
  }
}

/** Makes the panel of a module, without showing it. */
export function createCustom(
  layout: PanelLayout,
  algorithmController: AlgorithmController,
  module: BaseModule,
  options: CustomModuleOptions = {},
): CustomModule {
  return new CustomModule(layout, algorithmController, module, options);
}

/** Adapts the panels in dock and sidebar to what the viewers show now. */
export function updateModules(): void {
  for (const module of panels.values())
    if (module.panel.state !== "empty") module.createOrUpdateGUI();
}
