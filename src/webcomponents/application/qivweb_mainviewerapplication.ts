import { platform } from "#platform";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import * as colormode from "../../coreweb/qivweb_css.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import * as apputilities from "../../coreweb/qivweb_apputilities.js";
import { copyOverlay, type ImageStorage } from "../../coreweb/stateimages.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { holdWork } from "../../coreweb/unsavedwork.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { findPartner, requirePartner } from "../page/partners.js";
import { loadImage, loadOverlay } from "../viewer/choices.js";
import type { LandmarkEditor, ModuleManager, PaintTool, SideTool } from "../viewer/pagetools.js";
import type { TopMenuBarElement } from "../page/qivweb_components.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";
import type { ApplicationState } from "./applicationdocument.js";
import * as menus from "./applicationmenus.js";
import { findApplication, toolsBeside, type Application } from "./applications.js";
import { attempt } from "./attempt.js";
import * as calledFiles from "./calledfiles.js";
import { resliceOverlay } from "./overlayreslicing.js";
import { StateFiles } from "./statefiles.js";
import { createTransferTool } from "./transfertool.js";
import { copyViewer, pasteViewer } from "./viewerclipboard.js";
import { showWelcomeDialog } from "./welcomedialog.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-viewerapplication": ViewerApplicationElement;
  }
}

/** The elements that must be registered before an application is connected. */
export const applicationPartners: (keyof HTMLElementTagNameMap)[] = [
  "qivweb-topmenubar",
  "qivweb-draganddropelement",
  "qivweb-viewerlayoutelement",
  "qivweb-orthogonalviewer",
  "qivweb-mosaicviewer",
  "qivweb-modulemanager",
  "qivweb-painttoolelement",
  "qivweb-landmarkcontrolelement",
  "qivweb-graphelement",
  "qivweb-dicomimportelement",
  ...toolsBeside.map(({ element }) => element),
];

/** Where alerts begin on a page with tabs, in pixels from the top. */
const alertTopBelowTabs = 130;

/** Copies the overlays of a state, as the user may paint in those on show while the state is kept. */
function copyOverlays(state: ApplicationState): ApplicationState {
  const { viewer1, viewer2 } = state;
  return {
    ...state,
    viewer1: copyOverlay(viewer1),
    ...(viewer2 && { viewer2: copyOverlay(viewer2) }),
  };
}

function findPaintTool(selector: string | null): PaintTool | null {
  return selector ? document.querySelector<PaintTool>(selector) : null;
}

/** The name of the page file without its extension, which some servers leave out of the address. */
function pageName(): string {
  return webutil.getWebPageName() || location.pathname.split("/").at(-1)!;
}

/**
 * Makes an application out of the viewers and tools of a page. It finds them by the selectors in its
 * attributes. It builds the menus, and opens files that are dropped on the page or named in its address
 * or on the command line. The element itself is invisible. When the menus are ready, the document gets
 * the event `mainViewerDone`.
 * @attr qiv-menubarid the menu bar
 * @attr qiv-viewerid the first viewer
 * @attr qiv-viewerid2 the second viewer
 * @attr qiv-modulemanagerid the module manager
 * @attr qiv-painttoolid the paint tool
 * @attr qiv-landmarkcontrolid the landmark editor
 * @attr qiv-atlastoolid the atlas tool
 * @attr qiv-blobanalyzerid the cluster info tool
 * @attr qiv-dicomimportid the import of DICOM files
 * @attr qiv-extrastatesave any value adds a menu entry that saves the state without images
 * @attr qiv-imagepath the folder of the images that come with the system
 * @attr qiv-external any value leaves out preferences, Help menu and welcome dialog
 * @attr qiv-testingmode any value leaves out the welcome dialog
 */
export class ViewerApplicationElement extends HTMLElement {
  /** The name of the page without a "2" at its end, which marks another form of the application. */
  applicationName = pageName().replace(/2$/, "");
  /** The features that only some applications have. */
  readonly application: Application = findApplication(this.applicationName);
  /** The viewers of the page: one or two. */
  VIEWERS: BaseViewerElement[] = [];
  /** The number of viewers that have images of their own. */
  num_independent_viewers = 0;
  /** The state that `restoreState` restores. */
  saveState: ApplicationState | null = null;
  readonly stateFiles = new StateFiles(this);
  /** The page's address without its query, for restarting the application. */
  applicationURL = webutil.getWebPageURL();
  /** The application's own page in the manual. */
  extraManualHTML = this.application.manual ?? "";
  externalMode = false;
  /** Whether the second viewer follows the first one. Must be set before the element is connected. */
  syncmode = false;
  simpleFileMenus = this.application.hasFewMenus ?? false;
  savelightstate: string | null = null;
  /** Selectors of the links to the two tabs; null if the page has no tabs. */
  tab1name: string | null = null;
  tab2name: string | null = null;
  /** The page opens no files until all of these are done. */
  applicationInitializedPromiseList: Promise<unknown>[] = [];
  /** Removes the listeners and observers that the element has added elsewhere. */
  protected connection = new AbortController();

  constructor() {
    super();
    console.log("+++++ App name=", this.applicationName, this.applicationURL);
  }

  /** Finds a viewer by its index. If there is no such viewer, returns the first one. */
  getViewer(index: number): BaseViewerElement {
    return this.VIEWERS[index] ?? this.VIEWERS[0];
  }

  /** The images and overlays that would be lost if the page were closed. */
  getShownImages(): (QivWebImage | null)[] {
    const viewers = this.VIEWERS.slice(0, this.num_independent_viewers);
    return viewers.flatMap((viewer) => [viewer.getimage(), viewer.getobjectmap()]);
  }

  /**
   * The user's work other than images, such as landmarks. States always contain it, even if they are
   * saved without images.
   */
  getOtherWork(): { filename: string }[] {
    return this.findLandmarkEditor()?.getPointSets() ?? [];
  }

  /** The images and other work that would be lost if this state were restored. */
  getWorkReplacedBy(state: Partial<ApplicationState>): ({ filename: string } | null)[] {
    const { viewer1, viewer2, landmarkcontrol } = state;
    const images = [viewer1, viewer2].flatMap((stored, i) => {
      const viewer = this.VIEWERS[i] as BaseViewerElement | undefined;
      return (stored && viewer?.getImagesReplacedByState(stored)) ?? [];
    });
    const editor = this.findLandmarkEditor();
    return [...images, ...((landmarkcontrol && editor?.getWorkReplacedBy(landmarkcontrol)) ?? [])];
  }

  private findLandmarkEditor(): LandmarkEditor | null {
    return findPartner(this, "qiv-landmarkcontrolid");
  }

  // State

  getElementState(storeImages: ImageStorage = false): ApplicationState {
    const [viewer1, viewer2] = this.VIEWERS.map((viewer, i) =>
      viewer.getElementState(i < this.num_independent_viewers && storeImages),
    );
    const state: ApplicationState = { viewer1, ...(viewer2 && { viewer2 }), sidetools: {} };
    for (const { stateName, tool } of this.findSideTools()) {
      if (tool.isOpen()) state.sidetools[stateName] = true;
    }
    const landmarks = this.findLandmarkEditor();
    if (landmarks) state.landmarkcontrol = landmarks.getElementState();
    return state;
  }

  /** The tools beside the viewers that this page has. */
  private findSideTools() {
    return toolsBeside.flatMap((entry) => {
      const tool = findPartner<SideTool>(this, entry.attribute);
      return tool ? [{ ...entry, tool }] : [];
    });
  }

  /**
   * Restores a state of the application `name`. Parts that are missing in the state stay as they are.
   * Returns false if a viewer could not restore its part. The viewer has told the user why.
   */
  setElementState(state: Partial<ApplicationState> | null = null, name = ""): boolean {
    if (!state) return true;
    const isForeign = name !== this.applicationName;
    const hasFollower = isForeign && findApplication(name).hasFollower;
    const viewers = hasFollower ? this.VIEWERS.slice(0, 1) : this.VIEWERS;
    const records = [state.viewer1, state.viewer2];
    // The viewers don't follow each other here: their stored cursors may differ, if one image didn't
    // reach the place of the other's cursor.
    const isRestored = this.VIEWERS[0].links.mouse.whileClosed(() =>
      viewers.map((viewer, i) => !records[i] || viewer.setElementState(records[i])),
    );
    if (this.num_independent_viewers > 1) {
      const [, second] = this.VIEWERS;
      second.setDualViewerMode(second.internal.viewerleft ?? 0.5);
    }
    for (const { stateName, tool, restoreDelay } of this.findSideTools()) {
      if (state.sidetools?.[stateName]) setTimeout(() => tool.show(), restoreDelay);
    }
    this.findLandmarkEditor()?.setElementState(state.landmarkcontrol);
    return isRestored.every(Boolean);
  }

  storeState(storeImages: ImageStorage = false): void {
    this.saveState = copyOverlays(this.getElementState(storeImages));
  }

  /** Restores the given state, or without one the state that was stored last. */
  restoreState(
    state: Partial<ApplicationState> | null = null,
    name: string | null = null,
  ): boolean {
    const restored = state ?? (this.saveState && copyOverlays(this.saveState));
    return this.setElementState(restored, name ?? this.applicationName);
  }

  getApplicationStateFilenameExtension(storeImages = true): string {
    return storeImages ? (this.application.stateExtension ?? "qivwebstate") : "state";
  }

  getApplicationStateFilename(storeImages = false): string {
    return `${this.applicationName}.${this.getApplicationStateFilenameExtension(storeImages)}`;
  }

  saveApplicationState(file?: FileHandle | object | null, storeImages = true): Promise<string> {
    return this.stateFiles.save(file, storeImages);
  }

  loadApplicationState(file: FileHandle): Promise<"Done"> {
    return this.stateFiles.load(file);
  }

  /** Copies the content of a viewer. Every page of the system can paste it. */
  copyViewer(index = 0): Promise<void> {
    return copyViewer(this.VIEWERS[index]);
  }

  pasteViewer(index = 0): Promise<void> {
    return pasteViewer(this.VIEWERS[index]);
  }

  // Images and overlays. `viewerno` is the index of a viewer

  loadImage(file: FileHandle, viewerno = 0): Promise<void> {
    return loadImage(this.VIEWERS[viewerno], file);
  }

  loadOverlay(file: FileHandle, viewerno = 0): Promise<void> {
    return loadOverlay(this.VIEWERS[viewerno], file);
  }

  private labelOf(kind: string, viewerno: number): string {
    return this.num_independent_viewers > 1 ? `${kind} ${viewerno + 1}` : kind;
  }

  saveImage(file?: FileHandle | object | null, viewerno = 0): Promise<void> {
    const image = this.VIEWERS[viewerno].getimage();
    return apputilities.saveImage(image, file, this.labelOf("Image", viewerno));
  }

  saveOverlay(file?: FileHandle | object | null, viewerno = 0): Promise<void> {
    const overlay = this.VIEWERS[viewerno].getobjectmap();
    return apputilities.saveImage(overlay, file, this.labelOf("Overlay", viewerno));
  }

  getSaveImageInitialFilename(viewerno = 0): string {
    return apputilities.getImageSaveName(this.VIEWERS[viewerno].getimage());
  }

  getSaveOverlayInitialFilename(viewerno = 0): string {
    return apputilities.getImageSaveName(this.VIEWERS[viewerno].getobjectmap());
  }

  resliceOverlay(viewerno = 0): Promise<void> {
    return resliceOverlay(this.VIEWERS[viewerno]);
  }

  parseDesktopArguments(): void {
    calledFiles.openDesktopArguments(this);
  }

  parseQueryParameters(painttoolid: string | null = null): void {
    calledFiles.openQueryParameters(this, findPaintTool(painttoolid));
  }

  attachDragAndDrop(): void {
    const drops = webutil.createDragAndCropController((files, event) =>
      this.openDropped(files, event),
    );
    this.connection.signal.addEventListener("abort", () => drops.remove());
  }

  /** Opens files that the user drops on the page: a state, or an image and its overlay. */
  protected openDropped(files: FileList, event: DragEvent): void {
    calledFiles.openDropped(this, files, event);
  }

  // Tabs

  getVisibleTab(): 1 | 2 {
    const pane = document.querySelector(this.getAttribute("qiv-tab2") || "none");
    const hasTabs = this.tab1name && this.tab2name;
    return hasTabs && pane?.classList.contains("active") ? 2 : 1;
  }

  setVisibleTab(tab: number): void {
    if (!this.tab1name || !this.tab2name) return;
    webutil.showTab(document.querySelector(tab === 1 ? this.tab1name : this.tab2name)!);
  }

  // Connection

  /**
   * Starts the application, in the same way for all subclasses. These only override single steps:
   * `createMenus`, `createExtraMenu`, `addHelpEntries` and `openDropped`.
   */
  connectedCallback(): void {
    this.connection = new AbortController();
    const { signal } = this.connection;
    this.setExternalAndImagePath();
    this.savelightstate = this.getAttribute("qiv-extrastatesave");
    this.findViewers();
    const menubar = requirePartner<TopMenuBarElement>(this, "qiv-menubarid").getMenuBar()!;
    this.createMenus(menubar);
    this.createExtraMenu(menubar);
    if (!this.externalMode) this.addHelpEntries(this.createHelpMenu(menubar));
    const hasArguments = platform.environment === "desktop" && !this.application.ignoresCommandLine;
    if (hasArguments) this.parseDesktopArguments();
    this.attachDragAndDrop();
    this.fixMobileMouseHandling();
    signal.addEventListener("abort", () => menubar.replaceChildren());
    if (this.num_independent_viewers > 1) this.VIEWERS[1].setDualViewerMode(0.5);
    this.finalizeConnectedEvent();
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  setExternalAndImagePath(): void {
    const imagepath = this.getAttribute("qiv-imagepath");
    if (imagepath) webutil.setWebPageImagePath(imagepath);
    this.externalMode = Boolean(this.getAttribute("qiv-external"));
    if (this.externalMode) {
      console.log("In external mode", imagepath ?? "");
      return;
    }
    const preferences = userpreferences.initialize();
    preferences.catch((error: unknown) => console.log("No dbase available", error));
    this.applicationInitializedPromiseList.push(preferences);
  }

  findViewers(): void {
    const hasSecond = this.hasAttribute("qiv-viewerid2");
    const attributes = ["qiv-viewerid", ...(hasSecond ? ["qiv-viewerid2"] : [])];
    this.VIEWERS = attributes.map((attribute) => requirePartner(this, attribute));
    this.VIEWERS.forEach((viewer, i) => viewer.setName(`viewer${i + 1}`));
    this.num_independent_viewers = this.syncmode ? 1 : this.VIEWERS.length;
    if (this.syncmode) webutil.setAlertTop(alertTopBelowTabs);
  }

  /** Creates the menus that come before those of `createExtraMenu`. */
  protected createMenus(menubar: HTMLElement): void {
    const painttoolid = this.getAttribute("qiv-painttoolid");
    this.createApplicationMenu(this.createFileAndOverlayMenus(menubar, painttoolid));
    const editmenu = this.simpleFileMenus
      ? this.createSimpleEditMenu(menubar)
      : this.createToolMenus(menubar);
    this.addSideTools(editmenu);
  }

  /** Creates the menus between the file menus and Help. Returns the Edit menu. */
  private createToolMenus(menubar: HTMLElement): HTMLElement {
    const moduleManager = findPartner<ModuleManager>(this, "qiv-modulemanagerid");
    const isDual = this.num_independent_viewers > 1;
    const editmenu = this.createEditMenu(menubar);
    this.createAdvancedTransferTool(moduleManager, editmenu);
    if (isDual) this.createDisplayMenu(menubar, null);
    if (moduleManager) {
      this.addModules(moduleManager, menubar, editmenu).catch((error: unknown) => {
        webutil.createAlert(
          `The processing modules are not available (${reasonText(error)})`,
          true,
        );
      });
    }
    if (!isDual) this.createDisplayMenu(menubar, editmenu);

    const paintTool = findPartner<PaintTool>(this, "qiv-painttoolid");
    const landmarks = this.findLandmarkEditor();
    if (paintTool || landmarks) void this.createToolsMenu(menubar, paintTool, landmarks);
    return editmenu;
  }

  /**
   * Adds the menus of the processing modules immediately, and their entries as soon as the library has
   * started.
   */
  protected async addModules(
    moduleManager: ModuleManager,
    menubar: HTMLElement,
    _editmenu: HTMLElement,
  ): Promise<(HTMLElement | null)[]> {
    return moduleManager.initializeElements(menubar, this.VIEWERS);
  }

  private async createToolsMenu(
    menubar: HTMLElement,
    paintTool: PaintTool | null,
    landmarks: LandmarkEditor | null,
  ): Promise<void> {
    const menu = webutil.createTopMenuBarMenu("Tools", menubar);
    await paintTool?.addTools(menu).catch((error: unknown) => {
      console.log("---- The paint tool can't offer its modules", error);
    });
    if (!landmarks) return;
    if (paintTool) webutil.createMenuItem(menu);
    webutil.createMenuItem(menu, "Landmark Editor", () => landmarks.show());
  }

  private createSimpleEditMenu(menubar: HTMLElement): HTMLElement {
    const menu = webutil.createTopMenuBarMenu("Edit", menubar);
    webutil.createMenuItem(menu, "Viewer Info", () => this.getViewer(0).viewerInformation());
    return menu;
  }

  /**
   * Adds the tools beside the viewers to the Edit menu. They work on the first viewer, so opening one also
   * shows the first tab.
   */
  private addSideTools(editmenu: HTMLElement): void {
    const tools = this.findSideTools();
    if (tools.length > 0) webutil.createMenuItem(editmenu);
    for (const { text, tool } of tools) {
      webutil.createMenuItem(editmenu, text, () => {
        tool.show();
        this.setVisibleTab(1);
      });
    }
  }

  /** Adds the application's own entries to the Help menu. */
  protected addHelpEntries(helpMenu: HTMLElement): void {
    const { sampleState } = this.application;
    if (!sampleState) return;
    webutil.createMenuItem(helpMenu);
    webutil.createMenuItem(helpMenu, "Load Sample Data", () =>
      attempt(this.loadApplicationState(`${webutil.getWebPageImagePath()}/${sampleState}`)),
    );
  }

  /** Makes touch screens react to a tap immediately. By default they wait for a second tap. */
  fixMobileMouseHandling(): void {
    document.body.style.touchAction = "manipulation";
  }

  /** Opens the files named in the page's address, as soon as page and preferences are loaded. */
  finalizeConnectedEvent(): void {
    holdWork(() => this.getShownImages(), this.connection.signal);
    document.dispatchEvent(new CustomEvent("mainViewerDone"));
    webutil.runAfterAllLoaded(async () => {
      try {
        await Promise.all(this.applicationInitializedPromiseList);
        const fileSource = webfileutil.initializeFromUserPrefs();
        // In external mode there are no preferences, so the file source would never become known.
        if (!this.externalMode) await fileSource;
        this.parseQueryParameters(this.getAttribute("qiv-painttoolid"));
        this.fixColors();
        document.body.style.zoom = "1.0";
        if (this.getAttribute("qiv-testingmode")) webutil.createAlert("In Test Mode");
        else this.welcomeMessage(false);
        const dark = await userpreferences.safeGetItem("darkmode");
        if (dark !== colormode.isDark()) await this.toggleColorMode(false);
      } catch (error) {
        console.log("Error ", error);
        webutil.createAlert(`This page did not start completely (${reasonText(error)})`, true);
      }
    });
  }

  // Colours

  fixColors(): void {
    colormode.setAutoColorMode();
  }

  /** Switches between dark and bright mode. With `save`, other pages also start in the new mode. */
  async toggleColorMode(save = true): Promise<void> {
    try {
      const dark = await colormode.toggleColorMode();
      for (const viewer of this.VIEWERS) viewer.handleColorModeChange(dark);
      if (save) userpreferences.setItem("darkmode", dark, true);
    } catch (error) {
      console.log("Failed to switch colors, staying with", colormode.isDark(), error);
    }
  }

  /** Shows the welcome dialog. Without `force`, only if it is due. */
  welcomeMessage(force = false): void {
    if (this.externalMode) return;
    showWelcomeDialog(force).catch((error: unknown) => console.log("---- No welcome", error));
  }

  // Menus, which subclasses can build differently

  createFileAndOverlayMenus(menubar: HTMLElement, painttoolid: string | null = null): HTMLElement {
    return menus.createFileAndOverlayMenus(this, menubar, findPaintTool(painttoolid));
  }

  createApplicationMenu(menu: HTMLElement): HTMLElement {
    return menus.createApplicationMenu(this, menu);
  }

  createEditMenu(menubar: HTMLElement): HTMLElement {
    return menus.createEditMenu(this, menubar);
  }

  createDisplayMenu(menubar: HTMLElement, editmenu: HTMLElement | null = null): void {
    menus.createDisplayMenu(this, menubar, editmenu);
  }

  createHelpMenu(menubar: HTMLElement, extrahtml = this.extraManualHTML): HTMLElement {
    return menus.createHelpMenu(this, menubar, extrahtml);
  }

  addOrientationSelectToMenu(menu: HTMLElement): void {
    menus.addOrientationSelectToMenu(menu);
  }

  createAdvancedTransferTool(moduleManager: ModuleManager | null, editmenu: HTMLElement): void {
    createTransferTool(this, moduleManager, editmenu);
  }

  /** Creates the menus of a subclass, which come before Help. */
  createExtraMenu(_menubar: HTMLElement): void {}
}

webutil.defineElement("qivweb-viewerapplication", ViewerApplicationElement, applicationPartners);
