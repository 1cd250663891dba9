/** Builds the menus of an application page. Each entry calls the application, a viewer or a tool. */
import { html } from "lit-html";
import { platform } from "#platform";
import { buildSettings } from "../../core/buildsettings.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import * as apputilities from "../../coreweb/qivweb_apputilities.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { leaveFor, replaceWork } from "../../coreweb/unsavedwork.js";
import type { Application } from "./applications.js";
import { attempt } from "./attempt.js";
import type { FileOpener } from "./calledfiles.js";
import { findPartner } from "../page/partners.js";
import type { PaintTool, SideTool } from "../viewer/pagetools.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

const { createMenuItem, createTopMenuBarMenu } = webutil;

/** The members of an application that its menus need. */
interface MenuOwner extends HTMLElement, FileOpener {
  /**
   * Its reslicesOverlay flag decides whether the overlay menu offers reslicing.
   */
  readonly application: Application;
  applicationURL: string;
  /**
   * When true, the file menus get no image entries and no overlay or objectmap menus are made,
   * even if there is a paint tool.
   */
  simpleFileMenus: boolean;
  /**
   * Only tested for being set: null or an empty string leaves out the entry for the light state.
   */
  savelightstate: string | null;
  saveImage(file: FileHandle | undefined, viewerno: number): Promise<void>;
  saveOverlay(file: FileHandle | undefined, viewerno: number): Promise<void>;
  getSaveImageInitialFilename(viewerno: number): string;
  getSaveOverlayInitialFilename(viewerno: number): string;
  resliceOverlay(viewerno: number): Promise<void>;
  saveApplicationState(file: FileHandle | undefined, storeImages: boolean): Promise<unknown>;
  getApplicationStateFilename(storeImages: boolean): string;
  copyViewer(viewerno: number): Promise<void>;
  pasteViewer(viewerno: number): Promise<void>;
  welcomeMessage(force: boolean): void;
  toggleColorMode(): Promise<void>;
  addOrientationSelectToMenu(menu: HTMLElement): void;
}

/** Adds an entry that asks for a file and loads it. */
export function createLoadItem(
  menu: HTMLElement,
  name: string,
  files: webfileutil.FileOptions,
  load: (file: FileHandle) => Promise<unknown>,
): void {
  // The promise ends in attempt and is not handed back to askForFile, so load has to tell the user
  // of a failure itself, as loadImage does.
  createMenuItem(menu, name, () => webfileutil.askForFile(files, (file) => attempt(load(file))));
}

/**
 * What differs between images and overlays. The viewer's index is already bound in these
 * functions, so the entries need not know it.
 */
interface ImageActions {
  load(file: FileHandle): Promise<unknown>;
  save(file?: FileHandle): unknown;
  /** The proposed name for saving the image. */
  name(): string;
}

function createImageEntries(
  menu: HTMLElement,
  kind: "Image" | "Overlay",
  { load, save, name }: ImageActions,
): void {
  const title = `Load ${kind.toLowerCase()}`;
  createLoadItem(menu, `Load ${kind}`, { title, filters: "NII" }, load);
  // The name is passed as a function because the menu is built once, while the image in the viewer
  // changes; a string made here would go stale.
  createMenuItem(menu, `Save ${kind}`, () =>
    webfileutil.askWhereToSave(
      { title: `Save ${kind}`, filters: "NII", initialCallback: name },
      save,
    ),
  );
  createMenuItem(menu);
}

function fillFileMenu(app: MenuOwner, menu: HTMLElement, viewerno: number): void {
  createImageEntries(menu, "Image", {
    load: (file) => app.loadImage(file, viewerno),
    save: (file) => app.saveImage(file, viewerno),
    name: () => app.getSaveImageInitialFilename(viewerno),
  });
  const load = (file: string) => attempt(app.loadImage(file, viewerno));
  apputilities.createMNIImageLoadMenuEntries(menu, load, viewerno);
}

/**
 * Shared by two menus that differ in load: the overlay menu goes through the application, the
 * objectmap menu through the paint tool.
 */
function createAtlasEntries(menu: HTMLElement, load: (file: string) => unknown): void {
  createMenuItem(menu);
  apputilities.createBroadmannAtlasLoadMenuEntries(menu, load);
}

function fillOverlayMenu(app: MenuOwner, menu: HTMLElement, viewerno: number): void {
  createImageEntries(menu, "Overlay", {
    load: (file) => app.loadOverlay(file, viewerno),
    save: (file) => app.saveOverlay(file, viewerno),
    name: () => app.getSaveOverlayInitialFilename(viewerno),
  });
  // The viewer is looked up on the click. Both the overlay at stake and the clearing are handed
  // over as functions, so replaceWork decides when the clearing runs.
  createMenuItem(menu, "Clear Overlay", () => {
    const viewer = app.VIEWERS[viewerno];
    return replaceWork(
      () => [viewer.getobjectmap()],
      () => viewer.clearobjectmap(),
    );
  });
  if (app.application.reslicesOverlay) {
    createMenuItem(menu);
    createMenuItem(menu, "Reslice Overlay To Match Image", () => app.resliceOverlay(viewerno));
  }
  createAtlasEntries(menu, (file) => attempt(app.loadOverlay(file, viewerno)));
}

/**
 * Used in place of fillOverlayMenu where the paint tool owns the overlay. Atlases must then load
 * through the tool and not through loadOverlay.
 */
function fillObjectmapMenu(
  menu: HTMLElement,
  viewer: BaseViewerElement,
  paintTool: PaintTool,
): void {
  paintTool.createMenu(menu);
  // One element serves all clicks of this menu; it is not put into the page here.
  const grapher = document.createElement("qivweb-graphelement");
  createMenuItem(menu, "VOI Analysis", () => grapher.parsePaintedAreaAverageTimeSeries(viewer));
  createAtlasEntries(menu, (file) => paintTool.loadobjectmap(file));
}

/**
 * Creates the file and overlay menus of all viewers. If there is a paint tool, it owns the overlay of
 * the last viewer and fills the menu for it. Returns the first file menu.
 */
export function createFileAndOverlayMenus(
  app: MenuOwner,
  menubar: HTMLElement,
  paintTool: PaintTool | null,
): HTMLElement {
  // VIEWERS may hold more viewers than the independent ones, and only the latter get menus. At
  // least one is needed, or there is no first menu to return.
  const viewers = app.VIEWERS.slice(0, app.num_independent_viewers);
  const [first] = viewers.map((viewer, i) => {
    // The names suit at most two independent viewers, as any index above 0 gives Image2 and the
    // number 2.
    const [filename, number] = i === 0 ? ["File", ""] : ["Image2", "2"];
    const fileMenu = createTopMenuBarMenu(filename, menubar);
    if (app.simpleFileMenus) return fileMenu;
    fillFileMenu(app, fileMenu, i);
    // Compares with the last of all viewers, not of the sliced list. With a paint tool and two
    // viewers, both independent, the bar reads File, Overlay, Image2, Objectmap2; with a single
    // viewer it reads File, Objectmap.
    if (paintTool && viewer === app.VIEWERS.at(-1)) {
      const menu = createTopMenuBarMenu(`Objectmap${number}`, menubar);
      fillObjectmapMenu(menu, viewer, paintTool);
    } else {
      fillOverlayMenu(app, createTopMenuBarMenu(`Overlay${number}`, menubar), i);
    }
    return fileMenu;
  });
  return first;
}

/** Adds the entries for the whole application to its first menu. */
export function createApplicationMenu(app: MenuOwner, menu: HTMLElement): HTMLElement {
  // Filter and suffix share one extension, which depends on whether images are stored. Loading
  // asks for the variant with images.
  const stateFiles = (storeImages: boolean): webfileutil.FileOptions => {
    const extension = app.getApplicationStateFilenameExtension(storeImages);
    const filters = [{ name: "Application State File", extensions: [extension] }];
    return { filters, suffix: extension };
  };
  const addSave = (name: string, storeImages: boolean) =>
    createMenuItem(menu, name, () =>
      webfileutil.askWhereToSave(
        {
          ...stateFiles(storeImages),
          title: "Save Application State",
          initialCallback: () => app.getApplicationStateFilename(storeImages),
        },
        (file) => attempt(app.saveApplicationState(file, storeImages)),
      ),
    );

  // With simple menus nothing stands above the state entries, so there is nothing to set them
  // apart from.
  if (!app.simpleFileMenus) createMenuItem(menu);
  createLoadItem(
    menu,
    "Load Application State",
    { ...stateFiles(true), title: "Load Application State" },
    (file) => app.loadApplicationState(file),
  );
  addSave("Save Application State", true);
  if (app.savelightstate) addSave("Save Light Application State", false);
  // Not awaited, so the menu is returned at once. The late entries land below whatever the caller
  // has added by the time the preference is read.
  void addLateApplicationEntries(app, menu);
  return menu;
}

/** Adds entries that depend on the user's preferences. Without preferences they never appear. */
async function addLateApplicationEntries(app: MenuOwner, menu: HTMLElement): Promise<void> {
  const isInternal = await userpreferences.safeGetItem("internal");
  // The DICOM entry needs both the preference and a partner element; the restart entry below needs
  // neither.
  const dicomimport = findPartner<SideTool>(app, "qiv-dicomimportid");
  if (isInternal && dicomimport) {
    createMenuItem(menu);
    createMenuItem(menu, "Import DICOM", () => dicomimport.show());
  }
  createMenuItem(menu);
  createMenuItem(menu, "Restart Application", async () => {
    const question = "Are you sure? You will lose all unsaved data.";
    if (await webutil.confirmDialog(question)) leaveFor(app.applicationURL);
  });
}

/**
 * Two viewers give "Copy Viewer 1", "Paste Viewer 1" and then the same for 2, with an empty item
 * between the pairs. A single viewer gets no number.
 */
export function createEditMenu(app: MenuOwner, menubar: HTMLElement): HTMLElement {
  const menu = createTopMenuBarMenu("Edit", menubar);
  const isDual = app.num_independent_viewers > 1;
  for (let i = 0; i < app.num_independent_viewers; i++) {
    const number = isDual ? ` ${i + 1}` : "";
    if (i > 0) createMenuItem(menu);
    createMenuItem(menu, `Copy Viewer${number}`, () => app.copyViewer(i));
    createMenuItem(menu, `Paste Viewer${number}`, () => app.pasteViewer(i));
  }
  return menu;
}

/**
 * Applies the factor at once and stores it for restoreZoom. Factors must stay within 0.8 and 1.25,
 * since restoreZoom replaces any other by 1.
 */
function zoomPage(factor: number): void {
  platform.shell?.setZoomFactor(factor);
  userpreferences.setItem("desktopzoom", factor, true);
}

/** Adds the display's entries to the Edit menu, or without one to a menu of their own. */
export function createDisplayMenu(
  app: MenuOwner,
  menubar: HTMLElement,
  editmenu: HTMLElement | null,
): void {
  const menu = editmenu ?? createTopMenuBarMenu("Display", menubar);
  if (editmenu) createMenuItem(menu);
  if (platform.environment === "desktop") {
    createMenuItem(menu, "Zoom 80%", () => zoomPage(0.8));
    createMenuItem(menu, "Zoom 100%", () => zoomPage(1));
    createMenuItem(menu, "Zoom 125%", () => zoomPage(1.25));
    createMenuItem(menu);
  }
  const [first, second] = app.VIEWERS;
  // Must come before the entries below, which call the second viewer; with one independent viewer
  // there may be none.
  if (app.num_independent_viewers < 2) {
    createMenuItem(menu, "Viewer Info", () => first.viewerInformation());
    return;
  }
  const prefix = editmenu ? "Show " : "";
  // The number is the share of the first viewer: 0.5 shows both, 1 only the first and 0 only the
  // second. All three calls go to the second viewer.
  createMenuItem(menu, `${prefix}Both Viewers`, () => second.setDualViewerMode(0.5));
  createMenuItem(menu, `${prefix}Viewer 1 Only`, () => second.setDualViewerMode(1));
  createMenuItem(menu, `${prefix}Viewer 2 Only`, () => second.setDualViewerMode(0));
  createMenuItem(menu);
  // These two calls are no menu entries. They run while the menu is built and give each viewer its
  // half, so building this menu also sets the layout.
  first.setViewerMode("left", 0.5);
  second.setViewerMode("right", 0.5);
  createMenuItem(menu, "Viewer 1 Info", () => first.viewerInformation());
  createMenuItem(menu, "Viewer 2 Info", () => second.viewerInformation());
}

export function createHelpMenu(
  app: MenuOwner,
  menubar: HTMLElement,
  extrahtml: string,
): HTMLElement {
  const menu = createTopMenuBarMenu("Help", menubar);
  createMenuItem(menu, "About this application", () => app.welcomeMessage(true));
  if (buildSettings.manual) {
    // Resolved by the rules for relative URLs: if the manual's address does not end in a slash,
    // its last segment is replaced by extrahtml. An address that cannot be parsed throws here,
    // while the menu is built, and not on the click.
    const address = new URL(extrahtml, buildSettings.manual).href;
    createMenuItem(menu, "Qivara Web Online Manual", () =>
      window.open(address, "_blank", "noopener"),
    );
  }
  createMenuItem(menu, "Toggle Dark/Bright Mode", () => app.toggleColorMode());
  createMenuItem(menu);
  app.addOrientationSelectToMenu(menu);
  if (platform.environment === "desktop") {
    createMenuItem(menu);
    createMenuItem(menu, "Toggle Developer Tools", () => platform.shell?.toggleDevTools());
    // The stored zoom is applied as a side effect of building the Help menu, without waiting for
    // it.
    void restoreZoom();
  } else {
    webfileutil.createFileSourceSelector(menu);
    void addBucketEntry(menu);
  }
  return menu;
}

async function restoreZoom(): Promise<void> {
  const stored = Number(await userpreferences.safeGetItem("desktopzoom"));
  // A missing or unreadable value becomes 0 or NaN, which fails both comparisons and gives 1. A
  // stored 1.25 is kept, a stored 3 becomes 1.
  platform.shell?.setZoomFactor(stored >= 0.8 && stored <= 1.25 ? stored : 1);
}

async function addBucketEntry(menu: HTMLElement): Promise<void> {
  // Runs on after createHelpMenu has returned, so the entry comes last in the menu. It needs the
  // internal preference as well as "amazonaws" among the file sources.
  const isInternal = await userpreferences.safeGetItem("internal");
  const hasBuckets = webfileutil.getModeList().some(({ value }) => value === "amazonaws");
  if (!isInternal || !hasBuckets) return;
  createMenuItem(menu);
  createMenuItem(menu, "Open AWS Selector", () => webfileutil.createAWSMenu());
}

/**
 * The value is what the preference stores; the text is only shown in the dialog.
 */
const orientations = [
  { value: "RAS", text: "Axial RAS (SPM)" },
  { value: "LPS", text: "Axial LPS (DICOM, Qivara legacy)" },
  { value: "None", text: "Leave as is" },
];

async function chooseOrientation(): Promise<void> {
  try {
    // The stored orientation is awaited among the arguments, so the dialog opens only once it is
    // known and can be preselected.
    const choice = await webutil.createRadioSelectModalPromise(
      html`
        <h4>Select default orientation "on load"</h4>
        <p>
          If RAS or LPS is elected then the images will be reoriented to Axial RAS or LPS on load.
        </p>
        <hr />
      `,
      "Close",
      await userpreferences.safeGetImageOrientationOnLoad(),
      orientations,
    );
    // Reached only when the dialog's promise resolves. If it rejects, the error is logged and the
    // stored preference stays as it was.
    userpreferences.setItem("orientationOnLoad", choice, true);
  } catch (error) {
    console.log("Error ", error);
  }
}

/**
 * createHelpMenu reaches this entry through the member of the same name on the application, not by
 * calling this function directly.
 */
export function addOrientationSelectToMenu(menu: HTMLElement): void {
  createMenuItem(menu, "Set Image Orientation On Load", chooseOrientation);
}
