/*
 * Ties one viewer and one connectivity control together into a page element. Start-up finds both
 * partners, then loads a template and a region image, which are checked and shown together. Menu
 * entries and dropped files mostly end in calls to the control, which holds the matrices and node
 * definitions, while images are read here first and then handed on. Saved states are the base
 * class's state plus a `connectivity` part, and the overrides near the end keep saving, restoring
 * and the listing of unsaved work in step with that part.
 */
import { buildSettings } from "../../core/buildsettings.js";
import { templateOrigin } from "../../core/braintemplate.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import type { ImageStorage } from "../../coreweb/stateimages.js";
import type { FileOptions } from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { replaceWork } from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { objectionToLabels } from "../../algorithms/connectivity/nodecreation.js";
import { requirePartner } from "../page/partners.js";
import type { ConnectivityTool } from "../viewer/pagetools.js";
import type { CursorViewer } from "../viewer/viewer.js";
import type { ApplicationState } from "./applicationdocument.js";
import { attempt } from "./attempt.js";
import { createLoadItem } from "./applicationmenus.js";
import { applicationPartners, ViewerApplicationElement } from "./qivweb_mainviewerapplication.js";

/**
 * Gives TypeScript the class behind the tag, so the key must stay equal to the tag that
 * `defineElement` registers at the end.
 */
declare global {
  interface HTMLElementTagNameMap {
    "qivweb-connectivityapplication": ConnectivityApplicationElement;
  }
}

/**
 * Both matrix entries share these options. The three endings stand in `filters` and in `suffix`,
 * and `openDropped` has them as cases too, so a new ending belongs in all three places.
 */
const matrixFiles = (title: string): FileOptions => ({
  title,
  filters: [{ name: "Text or CSV formatted matrix file", extensions: ["txt", "csv", "qivmatr"] }],
  suffix: ".csv,.txt,.qivmatr",
});

/** The views of the brain in the menu, with their arguments for `set3dview`. Null is a separator. */
const views: ([name: string, plane: number, back: boolean] | null)[] = [
  ["Front", 1, true],
  ["Back", 1, false],
  null,
  ["Top", 2, false],
  ["Bottom", 2, true],
  null,
  ["Left", 0, false],
  ["Right", 0, true],
];

function systemImage(name: string): string {
  return `${webutil.getWebPageImagePath()}/${name}`;
}

/**
 * Leaves a failure to the caller, since `importImage` swallows it after the message and
 * `loadDefaultData` passes it on.
 */
async function loadImage(file: FileHandle): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(file, "RAS");
  return image;
}

function showLoadError(error: unknown): void {
  void webutil.alertDialog(`Error loading${reasonText(error)}`);
}

/**
 * The application that shows how regions of the brain are connected. It loads the template and its
 * regions into the viewer. For everything else, its menus call the connectivity control.
 * @attr qiv-connectivitycontrolid the connectivity control
 */
export class ConnectivityApplicationElement extends ViewerApplicationElement {
  private control!: ConnectivityTool;
  private viewer!: CursorViewer;

  /**
   * Must run before the menus are built and the default data is loaded, because both fields are
   * unset until then and `createMenus` copies `control` into a constant that its entries keep
   * using.
   */
  override findViewers(): void {
    super.findViewers();
    this.viewer = requirePartner(this, "qiv-viewerid");
    this.control = requirePartner(this, "qiv-connectivitycontrolid");
  }

  /** Loads the template and its regions first, then the files that the page opens. */
  override finalizeConnectedEvent(): void {
    // The call starts loading at once, and its promise is in the list before the base method runs.
    // After the base call it would come too late for anything there that waits for the list.
    this.applicationInitializedPromiseList.push(this.loadDefaultData());
    super.finalizeConnectedEvent();
  }

  protected override createMenus(menubar: HTMLElement): void {
    const { control } = this;
    const { createMenuItem, createTopMenuBarMenu } = webutil;
    const addViews = (menu: HTMLElement) => {
      for (const view of views) {
        if (!view) createMenuItem(menu);
        else {
          const [name, plane, back] = view;
          createMenuItem(menu, `Set 3D View To ${name}`, () => this.viewer.set3dview(plane, back));
        }
      }
    };

    const file = createTopMenuBarMenu("File", menubar);
    createLoadItem(
      file,
      "Load Node Definition File",
      {
        title: "Node Definition File",
        filters: [{ name: "JSON formatted Node definition file", extensions: ["parc"] }],
        suffix: ".parc",
      },
      (handle) => control.loadparcellationfile(handle),
    );
    createMenuItem(file);
    // The first argument picks the matrix: 0 is the positive one, 1 the negative one.
    createLoadItem(
      file,
      "Load Positive Matrix",
      matrixFiles("Postive Connectivity Matrix"),
      (handle) => control.loadmatrix(0, handle),
    );
    createLoadItem(
      file,
      "Load Negative Matrix",
      matrixFiles("Negative Connectivity Matrix"),
      (handle) => control.loadmatrix(1, handle),
    );
    createMenuItem(file);
    // The control's work is looked up when the entry is chosen, not when the menu is built, so
    // `replaceWork` judges the matrices of that moment.
    createMenuItem(file, "Clear Matrices", () =>
      replaceWork(
        () => [control.getWork()],
        () => control.clearmatrices(),
      ),
    );
    this.createApplicationMenu(file);

    const edit = createTopMenuBarMenu("Edit", menubar);
    createMenuItem(edit, "Undo", () => control.undo());
    createMenuItem(edit);
    createMenuItem(edit, "Reset Display Parameters", () => control.resetdefault());
    createMenuItem(edit);
    createMenuItem(edit, "Store Application State", () => this.storeState());
    createMenuItem(edit, "Retrieve Application State", () => this.stateFiles.retrieve());

    const view = createTopMenuBarMenu("View", menubar);
    createMenuItem(view, "Info about Loaded Data", () => control.info());
    createMenuItem(view, "Show High Degree Nodes", () => control.viewInteresting());
    createMenuItem(view);
    createMenuItem(view, "Show Matrices", () => control.showmatrices());
    createMenuItem(view);
    addViews(view);

    const parcellations = createTopMenuBarMenu("Parcellations", menubar);
    // `loadDefaultData` rethrows after its message, so the entry needs `attempt` to avoid an
    // unhandled rejection. `importImage` ends its errors itself and needs none.
    createMenuItem(parcellations, "Use the Tovan Atlas", () => attempt(this.loadDefaultData()));
    createMenuItem(parcellations, "Use the AAL Atlas", () =>
      this.importImage(systemImage("AAL_1mm_ras.nii.gz"), "AAL Atlas"),
    );

    const advanced = createTopMenuBarMenu("Advanced", menubar);
    createLoadItem(
      advanced,
      "Import Node Positions Text File (in MNI coordinates)",
      {
        title: "Node definitions file",
        filters: [{ name: "Text or CSV formatted file", extensions: ["txt", "csv"] }],
        suffix: ".txt,.csv",
      },
      (handle) => control.importparcellationtext(handle),
    );
    createLoadItem(
      advanced,
      "Import Node Definition (Parcellation) Image",
      { title: "Node definitions image", filters: "NII" },
      (handle) => this.importImage(handle),
    );
  }

  protected override addHelpEntries(menu: HTMLElement): void {
    const { createMenuItem } = webutil;
    createMenuItem(menu);
    const { parcellations } = buildSettings;
    if (parcellations) {
      webutil.createLinkItem(menu, "Download Parcellation", parcellations);
      createMenuItem(menu);
    }
    // The positive file comes first, in the same order as the indices 0 and 1 of `loadmatrix`.
    createMenuItem(menu, "Load Sample Matrices", () =>
      this.control.loadsamplematrices(["pos_mat.txt", "neg_mat.txt"].map(systemImage)),
    );
  }

  /**
   * Reports a failure to read or to import and then resolves, so callers can't tell from the
   * promise whether it worked. Only the built-in atlas passes a description; for a user's file it
   * stays undefined.
   */
  private async importImage(file: FileHandle, description?: string): Promise<void> {
    try {
      const image = await loadImage(file);
      await this.control.importparcellation(image, description);
    } catch (error) {
      showLoadError(error);
    }
  }

  /** Shows the template, with the system's own regions on it. */
  private async loadDefaultData(): Promise<void> {
    try {
      // Both images must arrive before anything on show is touched, so if either fails, the viewer
      // and the matrices stay as they were.
      const [template, regions] = await Promise.all(
        ["MNI_T1_1mm_stripped_ras.nii.gz", buildSettings.regions].map((name) =>
          loadImage(systemImage(name)),
        ),
      );
      // The matrices count as replaced work along with the shown images, because the callback
      // clears them too.
      await replaceWork(
        () => [...this.getShownImages(), this.control.getWork()],
        () => {
          this.control.clearmatrices();
          this.viewer.setimage(template);
          this.viewer.setcoordinates(templateOrigin);
          // Regions that can't serve as labels are not shown: the user gets the objection, and the
          // template stays without them.
          const objection = objectionToLabels(regions);
          if (objection) void webutil.alertDialog(objection);
          else this.viewer.setobjectmap(regions, true);
        },
      );
    } catch (error) {
      showLoadError(error);
      // Passed on so that the promise in the initialization list rejects as well.
      throw error;
    }
  }

  /**
   * Goes by the text after the last dot, in lower case, so "Motor.PARC" opens as a node
   * definition. Only the first dropped file counts, and one with another ending is ignored.
   */
  protected override openDropped([file]: FileList): void {
    switch (genericio.getFixedLoadFileName(file).split(".").at(-1)!.toLowerCase()) {
      case "qivwebstate":
      case "connstate":
        attempt(this.loadApplicationState(file));
        break;
      case "parc":
      case "json":
        void this.control.loadparcellationfile(file);
        break;
      case "txt":
      case "csv":
      case "qivmatr":
        // A drop doesn't say which matrix is meant, so the index is -1 instead of the menu's 0 or
        // 1.
        void this.control.loadmatrix(-1, file);
    }
  }

  override getOtherWork(): { filename: string }[] {
    return [...super.getOtherWork(), this.control.getWork()];
  }

  override getWorkReplacedBy(state: Partial<ApplicationState>): ({ filename: string } | null)[] {
    // A state without a connectivity part leaves the control alone in `setElementState`, so none
    // of the control's work is at stake then.
    const lines = state.connectivity ? this.control.getWorkReplacedBy(state.connectivity) : [];
    return [...super.getWorkReplacedBy(state), ...lines];
  }

  override getElementState(storeImages: ImageStorage = false): ApplicationState {
    return {
      ...super.getElementState(storeImages),
      connectivity: this.control.getElementState(),
    };
  }

  override setElementState(state: Partial<ApplicationState> | null = null, name = ""): boolean {
    if (!state) return true;
    // A state without a name counts as this application's own.
    const from = name || this.applicationName;
    if (from !== "connviewer" && !this.savelightstate) {
      void webutil.alertDialog(
        `Viewer State is not from a connectivity viewer (it is from${from})`,
      );
      // Refused before the viewer or the control has changed.
      return false;
    }
    if (!state.connectivity) return super.setElementState(state, name);
    this.control.disableMouseUpdates();
    try {
      return super.setElementState(state, name);
    } finally {
      // Comes after the viewers have their images and runs even if restoring them throws, so the
      // control isn't left with just its mouse updates disabled. The base method's result is still
      // what the caller gets.
      this.control.setElementState(state.connectivity);
    }
  }
}

webutil.defineElement("qivweb-connectivityapplication", ConnectivityApplicationElement, [
  ...applicationPartners,
  "qivweb-connectivitycontrolelement",
]);
