import * as genericio from "../../core/qiv_genericio.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { requirePartner } from "../page/partners.js";
import type { ModuleManager, StudyImport } from "../viewer/pagetools.js";
import { attempt } from "./attempt.js";
import { applicationPartners, ViewerApplicationElement } from "./qivweb_mainviewerapplication.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-paravisionapplication": ParavisionApplicationElement;
  }
}

/**
 * The application that imports the studies of ParaVision scanners. It has the common menus. Files that
 * are dropped on the page go to the import.
 * @attr qiv-paravisionimportid the import of studies
 * @attr qiv-algorithmcontrollerid the id of the algorithm controller, without a "#"
 */
export class ParavisionApplicationElement extends ViewerApplicationElement {
  private studyImport!: StudyImport;

  /** Also finds the import, whose panel is in the group of tools. */
  override findViewers(): void {
    super.findViewers();
    this.studyImport = requirePartner(this, "qiv-paravisionimportid");
    this.VIEWERS[0].finalizeTools();
  }

  /** Unlike other applications, this one also has a Help menu in external mode. */
  override createExtraMenu(menubar: HTMLElement): void {
    if (this.externalMode) this.createHelpMenu(menubar);
  }

  /** Also adds a tool for users who have set the preference `internal`. */
  protected override async addModules(
    moduleManager: ModuleManager,
    menubar: HTMLElement,
    editmenu: HTMLElement,
  ): Promise<(HTMLElement | null)[]> {
    const menus = await super.addModules(moduleManager, menubar, editmenu);
    if ((await userpreferences.safeGetItem("internal")) !== true) return menus;
    const tool = document.createElement("qivweb-misactool");
    const controller = this.getAttribute("qiv-algorithmcontrollerid");
    tool.setAttribute("qiv-algorithmcontrollerid", `#${controller}`);
    document.body.append(tool);
    const menu = menus.at(-1) ?? editmenu;
    webutil.createMenuItem(menu);
    tool.addtomenu(menu);
    return menus;
  }

  protected override openDropped([file]: FileList): void {
    attempt(this.openStudy(file));
  }

  /** Opens a dropped file. Studies and jobs need its path, which is only known on the desktop. */
  private async openStudy(file: File & { path?: string }): Promise<void> {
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
