import { html, nothing, type TemplateResult } from "lit-html";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { savedPlace } from "../../coreweb/qivweb_apputilities.js";
import {
  finishBeforeLeaving,
  holdWork,
  isUnsaved,
  replaceWork,
} from "../../coreweb/unsavedwork.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import type { ImageStorage } from "../../coreweb/stateimages.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { SpectCluster } from "../../algorithms/spect/spectstatistics.js";
import { createPageWorkers } from "../../modules/background/pageworkers.js";
import { diffSpectModule, MissingPart } from "../../modules/spect/diffspect.js";
import {
  reslices,
  resultSlots,
  type ResliceOperation,
  type ResultSlot,
  type XformSlot,
} from "../../modules/spect/spectsteps.js";
import type { ApplicationState } from "../application/applicationdocument.js";
import { DualViewerApplicationElement } from "../application/qivweb_dualviewerapplication.js";
import type { ColormapSettings } from "../colors/colormapsettings.js";
import { requirePartner } from "../page/partners.js";
import { createPlaceTable } from "../page/placetable.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { CursorViewer } from "../viewer/viewer.js";
import { createDataNodes, iconOf, type DataNode, type Study } from "./datatree.js";
import { PatientDialog, type PatientFacts } from "./patientdialog.js";
import {
  describeContent,
  patientFileName,
  readPatient,
  resultsTable,
  storePatient,
} from "./patientfile.js";
import "./spect.css";

/** The beginning of some error messages. */
export const failurePrefix = "Error Message from diffSPECT";

const noResults = "No results yet.";

/** The messages for showing one image over another. */
const displayTexts: Record<ResliceOperation, string> = {
  inter2Atlas: "Displaying resliced interictal image over atlas SPECT image",
  ictal2Atlas: "Displaying resliced ictal image over atlas SPECT image",
  inter2ictal: "Displaying resliced ictal image over interictal image",
};

/** Tells the user what to do if a part is missing. */
function adviceFor({ slot }: MissingPart): string {
  if (slot === "ictal" || slot === "interictal") return `Load the ${slot} image first.`;
  if (slot.endsWith("_xform")) return "Register the images first.";
  return "The images that come with the program are not loaded.";
}

/** Describes a failure by its reason, with advice if there is any. */
export function describeFailure(error: unknown, prefix = ""): TemplateResult {
  const advice =
    error instanceof MissingPart ? html`<p class="mb-0 mt-2">${adviceFor(error)}</p>` : nothing;
  return html`${prefix}${prefix ? html`<br />` : nothing}${reasonText(error)}${advice}`;
}

/**
 * Compares the SPECT scans of a patient, step by step: from their files to tables of the places
 * where they differ. The patient's data are in `spectModule.app_state`. Subclasses define the two
 * long steps.
 */
export abstract class SpectApplicationElement extends DualViewerApplicationElement {
  readonly spectModule = new diffSpectModule();
  dataPanel!: QivWebPanel;
  resultsPanel!: QivWebPanel;
  spectToolsDiv!: HTMLElement;
  resultsToolsDiv!: HTMLElement;
  tree_div!: HTMLElement;
  patientInfoModal: PatientDialog | null = null;

  private readonly registration = this.createWork("The registration", this.spectModule.xformList);
  /** The map and its tables, which are made and removed together. */
  private readonly results = this.createWork("The diff SPECT map", resultSlots);
  /** A correction in a saved case. A new scan leaves the name as it is. */
  private readonly correctedName = {
    filename: "The patient's name or ID",
    getContent: () => JSON.stringify([this.patient.patient_name, this.patient.patient_number]),
    isEmpty: () => this.registration.isEmpty() || isUnsaved(this.registration),
  };
  protected viewer!: CursorViewer;
  private readonly workers = createPageWorkers();
  /** The line above the tree that names the patient. */
  private patientLine!: HTMLElement;
  private tree!: webutil.TreeView<DataNode>;
  private endProgress: (() => void) | null = null;
  private isBusy = false;

  constructor() {
    super();
    const { spectModule, workers } = this;
    spectModule.alertCallback = (message, kind) => {
      if (kind === "progress") this.showProgress(message);
      else this.showModuleError(message);
    };
    spectModule.runTask = ({ module, inputs, parameters }) =>
      workers.executeModule(module.name, inputs, parameters);
  }

  override connectedCallback(): void {
    super.connectedCallback();
    holdWork(() => this.getCase(), this.connection.signal);
    this.getViewer(0).collapseCore();
  }

  private getCase() {
    return [this.registration, this.results, this.correctedName];
  }

  /** Makes a piece of work for computed data. Scans don't count, since they are in their files. */
  private createWork(filename: string, slots: readonly (XformSlot | ResultSlot)[]) {
    return {
      filename,
      getContent: () => describeContent(this.patient, slots),
      isEmpty: () => slots.every((slot) => !this.patient[slot]),
    };
  }

  /** Starts the step that calls `registerAll`. */
  protected abstract register(nonlinear: boolean): Promise<unknown>;
  /** Starts the step that calls `compare`. */
  protected abstract computeMaps(): Promise<unknown>;
  /** Loads the images with which all patients are compared, and shows the brain. */
  protected abstract loadTemplates(): Promise<unknown>;

  protected get patient() {
    return this.spectModule.app_state;
  }

  // Menus and panels

  override createExtraMenu(menubar: HTMLElement): void {
    this.viewer = requirePartner(this, "qiv-viewerid");
    const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
    this.dataPanel = new QivWebPanel(layout, { name: "Diff-Spect DataTree", width: 300 });
    this.resultsPanel = new QivWebPanel(layout, {
      name: "Diff-Spect Results",
      width: 300,
      mode: "sidebar",
      dual: true,
    });
    this.spectToolsDiv = this.dataPanel.getWidget();
    this.resultsToolsDiv = this.resultsPanel.getWidget();
    this.connection.signal.addEventListener("abort", () => {
      this.dataPanel.remove();
      this.resultsPanel.remove();
      this.workers.close();
    });
    this.initializeTree();
    this.createSpectMenu(webutil.createTopMenuBarMenu("diff-SPECT", menubar));
  }

  private createSpectMenu(menu: HTMLElement): void {
    const add = (name = "", callback: (() => unknown) | null = null) =>
      webutil.createMenuItem(menu, name, callback);
    add("Enter Patient Info", () => this.showPatientInfoModal());
    add("Load Patient Ictal Image", () => this.chooseStudy("ictal"));
    add("Load Patient Inter-Ictal Image", () => this.chooseStudy("interictal"));
    add("Load Patient MRI Image", () => this.chooseStudy("mri"));
    add();
    add("Register Images using Linear Registration (fast,incaccurate)", () => this.register(false));
    add("Register Images With Nonlinear Registration (slow,accurate)", () => this.register(true));
    add();
    add("Compute Diff Spect MAPS", () => this.computeMaps());
    add();
    add("Show diff SPECT Data Tree(Images)", () => this.dataPanel.show());
    add("Show diff SPECT Text Results (Regions)", () => this.resultsPanel.show());
    add();
    const title = "Save diff SPECT Text Results";
    add(title, () =>
      webfileutil.askWhereToSave(
        {
          title,
          filters: [{ name: "CSV File", extensions: ["csv"] }],
          suffix: "csv",
          initialCallback: () => this.getApplicationStateFilename(false, "csv"),
        },
        (file) => this.saveResults(file),
      ),
    );
  }

  initializeTree(): void {
    this.patientLine = webutil.creatediv({
      parent: this.spectToolsDiv,
      classname: "qivspectpatient",
    });
    this.tree_div = webutil.creatediv({ parent: this.spectToolsDiv, classname: "qivspecttree" });
    this.applicationInitializedPromiseList.push(this.loadTemplates());
    const nodes = createDataNodes(this.spectModule, {
      loadStudy: (study) => this.chooseStudy(study),
      showStudy: (study) => this.showStudy(study),
      showRegistration: (operation) => this.requestRegistrationDisplay(operation),
      showTmap: () => this.showTmapNode(),
    });
    this.tree = new webutil.TreeView({
      parent: this.tree_div,
      label: "Data of the patient",
      nodes,
      open: [nodes[0]],
      iconOf,
      menuOf: (node) => this.treeCallback(node) ?? [],
    });
    this.refreshData();
  }

  /** Shows the patient's name, which data there are, and the results. */
  private refreshData(): void {
    this.patientLine.textContent = `Patient ${this.describePatient()}`;
    this.tree.refresh();
    this.generateCharts();
  }

  private describePatient(): string {
    return `${this.patient.patient_name} : ${this.patient.patient_number}`;
  }

  /** The menu for a right click on a node. */
  treeCallback(node: DataNode): webutil.ContextMenuEntry[] | null {
    return node.entries ?? null;
  }

  // Only one step runs at a time, since all of them change the patient's data.

  /** Whether a step is running. If so, the user is told. */
  protected refusesWork(): boolean {
    if (this.isBusy) {
      webutil.createAlert("Another step is still running. Please wait until it has finished.");
    }
    return this.isBusy;
  }

  /** Runs a step, unless another one is running. If it fails, the user is told. */
  protected async doStep(
    progress: string,
    step: () => Promise<unknown>,
    prefix = "",
  ): Promise<void> {
    if (this.refusesWork()) return;
    this.isBusy = true;
    try {
      if (progress) this.showProgress(progress);
      await finishBeforeLeaving(step);
    } catch (error) {
      console.log("---- A step of diff SPECT failed", error);
      this.showFailure(error, prefix);
    } finally {
      this.isBusy = false;
      this.endProgress?.();
      this.endProgress = null;
      this.refreshData();
    }
  }

  private showProgress(text: string): void {
    const endLast = this.endProgress;
    this.endProgress = webutil.announceWork(text);
    endLast?.();
  }

  protected showFailure(error: unknown, prefix = ""): void {
    webutil.createAlert(describeFailure(error, prefix), true);
  }

  protected showModuleError(message: string): void {
    webutil.createAlert(message, true);
  }

  /** Registers the scans with each other and with the template, and shows how well that went. */
  protected async registerAll(): Promise<void> {
    const { patient, spectModule } = this;
    const usedMri = patient.does_have_mri;
    let message = "";
    try {
      patient.does_have_mri = patient.mri !== null;
      spectModule.requireImages();
      await replaceWork(
        () => [this.results],
        async () => (message = await spectModule.computeAllRegistrations()),
      );
    } finally {
      // The earlier registration stays, which was made with or without the MRI.
      if (!message) patient.does_have_mri = usedMri;
    }
    if (!message) return;
    webutil.createAlert(message);
    await spectModule.resliceImages("ictal2Atlas");
    this.dataPanel.show();
    await this.showRegistration("ictal2Atlas");
  }

  /** Compares the scans, and shows the map and the tables. */
  protected async compare(): Promise<void> {
    await this.spectModule.computeSpect();
    this.showTmapImage();
    this.resultsPanel.show();
  }

  // The patient

  showPatientInfoModal(): void {
    if (this.refusesWork()) return;
    this.patientInfoModal ??= new PatientDialog((facts) => this.setPatient(facts));
    this.patientInfoModal.show(this.patient);
  }

  override getOtherWork(): { filename: string }[] {
    return [...super.getOtherWork(), ...this.getCase()];
  }

  /** Each state has a patient of its own, so all work of the present one would be lost. */
  override getWorkReplacedBy(state: Partial<ApplicationState>): ({ filename: string } | null)[] {
    return [...super.getWorkReplacedBy(state), ...this.getCase()];
  }

  /** Changes the patient's name and number, also above the results. */
  private setPatient(facts: PatientFacts): void {
    Object.assign(this.patient, facts);
    this.refreshData();
  }

  protected chooseStudy(name: Study): void {
    if (this.refusesWork()) return;
    webfileutil.askForFile({ title: `Load ${name} image`, filters: "NII" }, (file) =>
      this.openStudy(name, file),
    );
  }

  private openStudy(name: Study, file: FileHandle): Promise<void> {
    const filename = genericio.getFixedLoadFileName(file);
    return this.doStep(`Loading the ${name} image from ${filename}`, async () => {
      const image = new QivWebImage();
      await image.load(file);
      await replaceWork(
        () => [this.registration, this.results],
        () => {
          const kept = this.patient[name] ? this.describeOtherScans(name) : "";
          this.patient[name] = image;
          // The scan may be another person's, to whom neither the map nor its tables belong.
          this.spectModule.clearSlots([...this.spectModule.clearList, "tmap"]);
          this.showAlone(image, `Loaded ${name}: ${image.getDescription()}${kept}`);
        },
      );
    });
  }

  /** Reminds people who exchange a scan that the others may still be those of the last patient. */
  private describeOtherScans(name: Study): string {
    const others = (["ictal", "interictal", "mri"] as const).filter((other) => other !== name);
    const kept = others.flatMap((other) => this.patient[other] ?? []);
    if (kept.length === 0) return "";
    const names = kept.map((image) => genericio.getBaseName(image.getFilename())).join(" and ");
    const [stay, them] = kept.length > 1 ? ["stay", "them"] : ["stays", "it"];
    return `. ${names} ${stay} in the case. If this is another patient, please replace ${them} too.`;
  }

  /** Shows a file. It may be from another person, so the patient's overlay is removed. */
  override async loadImage(file: FileHandle, viewerno = 0): Promise<void> {
    await super.loadImage(file, viewerno);
    this.viewer.clearobjectmap();
    const name = genericio.getFixedLoadFileName(file);
    webutil.createAlert(
      `Displaying ${name}, which is no part of the data of ${this.describePatient()}`,
    );
  }

  // Displays

  private showTemplate(): void {
    this.viewer.clearobjectmap();
    if (this.patient.ATLAS_mri) this.viewer.setimage(this.patient.ATLAS_mri);
  }

  /** Shows an image without the overlay, which would seem to belong to it. */
  private showAlone(image: QivWebImage, message: string): void {
    this.viewer.clearobjectmap();
    this.viewer.setimage(image);
    webutil.createAlert(message);
  }

  private showStudy(name: Study): void {
    const image = this.patient[name];
    if (image) return this.showAlone(image, `Displaying original ${name} image`);
    void webutil.alertDialog(`No ${name === "mri" ? "MRI" : name} image loaded`);
  }

  private showTmapNode(): void {
    if (this.patient.tmap) return this.showTmapImage();
    void webutil.alertDialog("No diff-SPECT tmap image. You need to compute this first.");
  }

  /**
   * Changes the colours in both viewers, since the second one only follows the first change of each
   * event.
   */
  private changeColors(settings: Partial<ColormapSettings>): void {
    for (const viewer of this.VIEWERS) viewer.getColormapController()?.changeSettings(settings);
  }

  /** Sets the opacity of the overlay, from 0 to 1. */
  setViewerOpacity(opacity = 0.5): void {
    this.changeColors({ opacity });
  }

  /** @public */
  showAtlasToInterictalRegistration(): Promise<void> {
    return this.requestRegistrationDisplay("inter2Atlas");
  }

  /** @public */
  showAtlasToIctalRegistration(): Promise<void> {
    return this.requestRegistrationDisplay("ictal2Atlas");
  }

  /** @public */
  showInterictalToIctalRegistration(): Promise<void> {
    return this.requestRegistrationDisplay("inter2ictal");
  }

  private requestRegistrationDisplay(operation: ResliceOperation): Promise<void> {
    return this.doStep("", () => this.showRegistration(operation), failurePrefix);
  }

  /** Shows a scan over the image with which it was registered. */
  protected async showRegistration(operation: ResliceOperation): Promise<void> {
    await this.spectModule.resliceImages(operation, false);
    const { grid, output } = reslices[operation];
    this.viewer.setimage(this.patient[grid]!);
    this.viewer.setobjectmap(this.patient[output]!, false, "Auto");
    this.setViewerOpacity(0.5);
    webutil.createAlert(displayTexts[operation]);
  }

  showTmapImage(): void {
    const { tmap, ATLAS_mri } = this.patient;
    if (!tmap || !ATLAS_mri) {
      const missing = tmap ? "No atlas MRI image in memory" : "No tmap in memory";
      return this.showFailure(missing, failurePrefix);
    }
    this.viewer.setimage(ATLAS_mri);
    this.viewer.setobjectmap(tmap, false, "Overlay");
    this.changeColors({ minth: 1 });
    webutil.createAlert("Displaying diff-spect TMAP over atlas MRI image");
  }

  // Results

  generateCharts(): void {
    const { hyper, hypo } = this.patient;
    if (!hyper) return this.resultsToolsDiv.replaceChildren(noResults);
    const heading = html`<h4>Results for ${this.describePatient()}</h4>`;
    this.resultsToolsDiv.replaceChildren(webutil.contentNode(heading));
    this.generateChart(this.resultsToolsDiv, hyper, "Hyper");
    this.generateChart(this.resultsToolsDiv, hypo ?? [], "Hypo");
  }

  generateChart(parent: HTMLElement, clusters: SpectCluster[], name: "Hyper" | "Hypo"): void {
    const columns = [
      { title: "#", width: 5 },
      { title: `${name}-Coords`, width: 25 },
      { title: "Size", width: 15 },
      { title: "ClusterP", width: 20 },
      { title: "CorrectP", width: 20 },
      { title: "MaxT", width: 15 },
    ];
    const rows = clusters.map(({ index, coords, size, clusterPvalue, correctPvalue, maxt }) => {
      const pvalues = [clusterPvalue, correctPvalue].map((p) => p.toFixed(4));
      return {
        cells: [index, coords.join(), size, ...pvalues, maxt.toFixed(3)],
        show: () => this.showPlace(coords),
      };
    });
    createPlaceTable(parent, columns, 1, rows);
  }

  /**
   * Moves the cursor to a voxel of the map. If another image is shown, it is replaced by the map,
   * since the voxel would be elsewhere in it.
   */
  private showPlace(voxel: readonly number[]): void {
    if (this.viewer.getimage() !== this.patient.ATLAS_mri) this.showTmapImage();
    this.setVisibleTab(1);
    this.viewer.setcoordinates(voxel);
    // On a narrow page the tables are below the viewer.
    this.viewer.getLayoutController()!.getcanvas().scrollIntoView({ block: "center" });
  }

  async saveResults(target?: FileHandle | object | null): Promise<void> {
    if (!this.patient.hyper) {
      return webutil.createAlert("No results to save. Compute the diff SPECT maps first.", true);
    }
    try {
      const name = this.getApplicationStateFilename(false, "csv");
      const file = genericio.getFixedSaveFileName(target, name);
      const saved = await genericio.write(file, resultsTable(this.patient));
      webutil.createAlert(`Results saved in ${savedPlace(saved, file)}`);
    } catch (error) {
      webutil.createAlert(`Failed to save results ${reasonText(error)}`, true);
    }
  }

  // State

  override getApplicationStateFilename(storeImages = true, extension = ""): string {
    return patientFileName(
      this.patient,
      extension || this.getApplicationStateFilenameExtension(storeImages),
    );
  }

  /** The state stores the images in the patient's record, and not a second time for the viewers. */
  override getElementState(storeImages: ImageStorage = false): ApplicationState {
    return { ...super.getElementState(false), spect: storePatient(this.patient, storeImages) };
  }

  /** Loads a state, unless a step is running. Checking this first avoids a question for nothing. */
  override async loadApplicationState(file: FileHandle): Promise<"Done"> {
    return this.refusesWork() ? "Done" : super.loadApplicationState(file);
  }

  override setElementState(state: Partial<ApplicationState> | null = null, name = ""): boolean {
    if (!state) return true;
    if (this.refusesWork()) return false;
    const { spectModule, patient } = this;
    spectModule.clearSlots(spectModule.tempImageList);
    const stored: Partial<Record<string, unknown>> = { ...state.spect };
    Object.assign(patient, readPatient(stored));
    const unreadable = spectModule.saveList.filter((slot) => stored[slot] && !patient[slot]);
    // If the scans were registered without the MRI, go on in that way.
    patient.does_have_mri = patient.mri !== null && patient.atlastointer_xform === null;
    this.showTemplate();
    this.refreshData();
    const isRestored = super.setElementState(state, name);
    // Show the map again: the stored colours may belong to a scan.
    if (patient.tmap) this.showTmapImage();
    else this.showTemplate();
    if (patient.hyper) this.resultsPanel.show();
    if (unreadable.length === 0) return isRestored;
    this.showFailure(`These parts of the case can't be read: ${unreadable.join(", ")}`);
    return false;
  }
}
