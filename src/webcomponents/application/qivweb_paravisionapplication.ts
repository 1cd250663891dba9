import * as genericio from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { findPartner, requirePartner } from "../page/partners.js";
import type { TopMenuBarElement } from "../page/qivweb_components.js";
import type { ModuleManager, SideTool, StudyImport } from "../viewer/pagetools.js";
import { attempt } from "./attempt.js";
import { applicationPartners, ViewerApplicationElement } from "./qivweb_mainviewerapplication.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-paravisionapplication": ParavisionApplicationElement;
  }
}

/**
 * The application that brings the studies of ParaVision scanners in. Its menus are the common ones;
 * files that are dropped go to the import.
 * @attr qiv-paravisionimportid the import of studies
 * @attr qiv-algorithmcontrollerid the id of the algorithm controller, without a "#"
 */
export class ParavisionApplicationElement extends ViewerApplicationElement {
  private studyImport!: StudyImport;

  override connectedCallback(): void {
    this.setExternalAndImagePath();
    this.studyImport = requirePartner(this, "qiv-paravisionimportid");
    this.findViewers();
    this.VIEWERS[0].finalizeTools();
    const menubar = requirePartner<TopMenuBarElement>(this, "qiv-menubarid").getMenuBar()!;
    this.createApplicationMenu(this.createFileAndOverlayMenus(menubar));
    const editmenu = this.createEditMenu(menubar);
    const modulemanager = findPartner<ModuleManager>(this.getAttribute("qiv-modulemanagerid"));
    this.createAdvancedTransferTool(modulemanager, editmenu);
    this.createDisplayMenu(menubar, null);
    if (modulemanager) void this.addModules(modulemanager, menubar, editmenu);
    this.createHelpMenu(menubar);
    this.fixMobileMouseHandling();
    const drops = webutil.createDragAndCropController(([file]) => attempt(this.openDropped(file)));
    this.connections.push(
      () => drops.remove(),
      () => menubar.replaceChildren(),
    );
    if (this.num_independent_viewers > 1) this.VIEWERS[1].setDualViewerMode(0.5);
    this.finalizeConnectedEvent();
  }

  private async addModules(
    modulemanager: ModuleManager,
    menubar: HTMLElement,
    editmenu: HTMLElement,
  ): Promise<void> {
    try {
      const menus = await modulemanager.initializeElements(menubar, this.VIEWERS);
      if ((await userpreferences.safeGetItem("internal")) !== true) return;
      const tool = document.createElement("qivweb-misactool") as SideTool & {
        addtomenu(menu: HTMLElement): void;
      };
      const controller = this.getAttribute("qiv-algorithmcontrollerid");
      tool.setAttribute("qiv-algorithmcontrollerid", `#${controller}`);
      document.body.append(tool);
      const menu = menus.at(-1) ?? editmenu;
      webutil.createMenuItem(menu);
      tool.addtomenu(menu);
    } catch (error) {
      webutil.createAlert(`The processing modules can't be offered (${reasonText(error)})`, true);
    }
  }

  /** Studies and jobs need a path, which only the desktop tells; an image brings its voxels along. */
  private async openDropped(file: File & { path?: string }): Promise<void> {
    const { path = "", name } = file;
    if (path.length < 2 && /\.nii(\.gz)?$/i.test(name)) return this.loadImage(file, 0);
    if (path.length < 2) return webutil.createAlert(`Can not process file ${name}`, true);
    const extension = path.split(".").at(-1);
    if (extension === "json") return this.studyImport.importjob(path);
    if (extension === "gz") return this.loadImage(path, 0);
    const isStudy =
      genericio.getBaseName(path) === "2dseq" ||
      (await genericio.isDirectory(path).catch(() => false));
    if (isStudy) return this.studyImport.importfiles(path);
    webutil.createAlert(`Can not process file ${path}`, true);
  }
}

webutil.defineElement("qivweb-paravisionapplication", ParavisionApplicationElement, [
  ...applicationPartners,
  "qivweb-paravisionimportelement",
]);
