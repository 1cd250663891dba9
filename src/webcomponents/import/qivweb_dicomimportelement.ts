/*
 * Builds a side panel with two import buttons and carries an import from the choice of folders to
 * the finished tree. A button leads to `askForStudy`, whose two questions end in
 * `importDICOMImages`; this reduces the chosen names to folders, lets `convert` make the images
 * and hands their folder to the file tree panel. In a browser the file server does the conversion,
 * elsewhere a `DicomModule` does.
 */
import { html, nothing } from "lit-html";
import { platform } from "#platform";
import { buildSettings } from "../../core/buildsettings.js";
import * as genericio from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { finishBeforeLeaving } from "../../coreweb/unsavedwork.js";
import { DicomModule, describeRest } from "../../modules/import/dicommodule.js";
import { requirePartner } from "../page/partners.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { SideTool } from "../viewer/pagetools.js";
import type { FileTreePanel } from "./qivweb_filetreepanel.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-dicomimportelement": DicomImportElement;
  }
}

/**
 * Without an address the plain text is shown, so a build that sets no link still gets a readable
 * sentence.
 */
function outsideLink(address: string, text: string) {
  return address
    ? html`<a href=${address} target="_blank" rel="noopener noreferrer">${text}</a>`
    : text;
}

/** Names the program that converts the files. In a browser it also asks for the file server. */
function describeConverter() {
  const server = html`
    <em>
      You need to use ${outsideLink(buildSettings.fileServerManual, "the QIVWEB File Server")} for
      this to work as we need direct filesystem access for this task.
    </em>
  `;
  return html`
    <p>
      This invokes ${outsideLink(buildSettings.dicomConverter, "dcm2niix")} as an external process.
      ${platform.environment === "browser" ? server : nothing}
    </p>
    <hr />
  `;
}

/**
 * The folder itself, or the folder of a file. Names that don't exist stay as they are, and are
 * refused later.
 */
async function asFolder(name: string): Promise<string> {
  // With local files, `stat` follows links, and a missing name becomes null, so `isFile` is
  // undefined and the name is returned unchanged. Through the file server, a name counts as a file
  // if it is no directory and its size is not negative.
  const { local } = platform;
  // Links to folders must pass as well, so ask whether the name is a file.
  const isFile = local
    ? (await local.fs.promises.stat(name).catch(() => null))?.isFile()
    : !(await genericio.isDirectory(name)) && (await genericio.getFileSize(name)) >= 0;
  // For example, the file "/data/raw/one.dcm" gives "/data/raw", while the folder "/data/raw"
  // stays as it is.
  return isFile ? genericio.getDirectoryName(genericio.getNormalizedFilename(name)) : name;
}

/** The folder of the converted images, and a text about files that were left out. */
interface Conversion {
  images: string;
  rest: string;
}

/**
 * Converts folders of DICOM files to images, and shows the images as a tree.
 * @attr qiv-layoutwidgetid selector of the layout that takes the panel
 * @attr qiv-filetreepanelid selector of the tree, which must come first on the page
 */
export class DicomImportElement extends HTMLElement implements SideTool {
  private panel: QivWebPanel | null = null;
  private fileTreePanel!: FileTreePanel;

  connectedCallback(): void {
    this.fileTreePanel = requirePartner(this, "qiv-filetreepanelid");
    // The element may be attached to the page again. The panel and its buttons are built once and
    // kept.
    if (this.panel) return;
    const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
    this.panel = new QivWebPanel(layout, { name: "DICOM Import", width: 300 });
    const parent = this.panel.getWidget();
    parent.append(webutil.contentNode(describeConverter()));
    const css = { width: "90%", margin: "4px 0" };
    webutil.createbutton({
      name: "Open File Tree Panel",
      type: "info",
      tooltip: "Opens a panel which can display DICOM studies.",
      parent,
      css,
      callback: () => this.fileTreePanel.showTreePanel(),
    });
    const addImport = (name: string, type: webutil.WidgetStyle, doBIDS: boolean) =>
      webutil.createbutton({ name, type, parent, css, callback: () => this.askForStudy(doBIDS) });
    addImport("Import DICOM Images", "info", false);
    addImport("Import DICOM Images as BIDS", "danger", true);
    webutil.tooltip(parent);
  }

  show(): void {
    this.panel?.show();
  }

  isOpen(): boolean {
    return this.panel?.isOpen() ?? false;
  }

  private askForStudy(doBIDS: boolean): void {
    const ask = (title: string, use: (folder: string) => unknown) =>
      webfileutil.askForFolder({ title, serveronly: true }, use);
    // The second question is asked from the callback of the first, so the conversion starts only
    // after both have given a folder.
    ask("Directory to import study from", (input) =>
      ask("Choose output directory", (output) => this.importDICOMImages(input, output, doBIDS)),
    );
  }

  async importDICOMImages(
    inputDirectory: string,
    outputDirectory: string,
    doBIDS = true,
  ): Promise<void> {
    // Returns before any work is announced, so there is no message to take away again.
    if (!webfileutil.candoComplexIO(true)) {
      console.log("Error: cannot import DICOM study without access to file server.");
      return;
    }
    const progress = document.createElement("span");
    const text = `Converting raw DICOM files to NII${doBIDS ? "/BIDS" : ""} format...`;
    const endWork = webutil.announceWork(html`${text} ${progress}`);
    const showProgress = (fraction: number) => {
      // A fraction of 0.256 is shown as "26 %".
      progress.textContent = `${Math.round(100 * fraction)} %`;
    };
    try {
      // `Promise.all` keeps the order of its input, so the first result belongs to the input
      // folder whichever check finishes first.
      const [input, output] = await Promise.all([inputDirectory, outputDirectory].map(asFolder));
      const params = { inputDirectory: input, outputDirectory: output, convertbids: doBIDS };
      const { images, rest } = await finishBeforeLeaving(() => this.convert(params, showProgress));
      // Ends the progress message and clears old alerts before the tree is filled, so that alerts
      // from listing the images, or about files left out, remain visible.
      endWork();
      webutil.dismissAlerts();
      await this.fileTreePanel.importFilesFromDirectory(images);
      this.fileTreePanel.showTreePanel();
      if (rest) webutil.createAlert(rest, true);
    } catch (error) {
      endWork();
      console.log("An error occured during file conversion", error);
      webutil.createAlert(`An error occured during file conversion. ${reasonText(error)}`, true);
    }
  }

  private async convert(
    params: { inputDirectory: string; outputDirectory: string; convertbids: boolean },
    onProgress: (fraction: number) => void,
  ): Promise<Conversion> {
    // The file server sends one result at the end, so `onProgress` isn't called on this path and
    // the percentage stays blank.
    if (platform.environment === "browser") {
      const result = await genericio.runFileConversion({ fileType: "dicom", ...params });
      return { images: String(result.output), rest: describeRest(result.log) };
    }
    const module = new DicomModule();
    module.onProgress = onProgress;
    // `finally` does not run when the window is closed during a conversion, so the temporary
    // folder is removed on `pagehide` instead.
    const leave = () => module.removeTemporaryFolder();
    window.addEventListener("pagehide", leave);
    try {
      const images = String(await module.execute({}, params));
      // `rest` is read after `execute` has finished, as it describes the outcome of that run.
      return { images, rest: module.rest };
    } finally {
      // Without this, each import would leave a listener behind that holds on to its module.
      window.removeEventListener("pagehide", leave);
    }
  }
}

webutil.defineElement("qivweb-dicomimportelement", DicomImportElement, [
  "qivweb-viewerlayoutelement",
  "qivweb-filetreepanel",
]);
