/*
 * Keeps a study as an array of nodes, draws it as a tree and turns actions on the tree into file
 * operations. File names found in a folder, or the records of a study file, go through
 * `replaceTree` to `updateFileTree`, which sets up a new tree and a new record of unsaved work.
 * The tree, the tag menus and the export share the same node objects, so a new tag is part of the
 * next export. Full paths are not stored, but rebuilt from `baseDirectory` and the names of the
 * nodes.
 */
import { html } from "lit-html";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { filenameUnixToWindows, filenameWindowsToUnix } from "../../core/qiv_util.js";
import { reasonText } from "../../core/reasontext.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { holdWork, replaceWork, saveWork, startWork } from "../../coreweb/unsavedwork.js";
import { findPartner, requirePartner } from "../page/partners.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { ImageLoader } from "../viewer/pagetools.js";
import "./import.css";
import {
  asStudyFile,
  describeTree,
  formatSize,
  parseDate,
  readStudy,
  tags,
  treeOfFiles,
  type StudyNode,
} from "./studytree.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-filetreepanel": FileTreePanel;
  }
}

/** The icons of the nodes, by their types. All other types are shown as files. */
const icons: Record<string, string> = {
  directory: "folder-fill",
  picture: "image",
  root: "house-fill",
};

/** The user's work on a tree: the places and tags of its files. Only a study file keeps them. */
const startStudy = (contents: StudyNode[]) =>
  startWork("The list of the study", () => describeTree(contents));

/**
 * Sent at the document, so that the menu below the tree also follows a tag that was set in the
 * popover.
 */
const tagEvent = "qivweb.tag.changed";

/** Milliseconds by which an alert stays longer than others. */
const extraTime = 3000;

/** In the tree, the parts of a path are always joined by "/", also on Windows. */
const isOnWindows = () => genericio.getPathSeparator() === "\\";
/**
 * The two converters are used at the borders: `inTreeForm` when a base directory comes in,
 * `inLocalForm` when a path goes out to the file functions. Elsewhere than on Windows both return
 * the name unchanged.
 */
const inTreeForm = (name: string) => (isOnWindows() ? filenameWindowsToUnix(name) : name);
const inLocalForm = (name: string) => (isOnWindows() ? filenameUnixToWindows(name) : name);

/**
 * The name is used as a search pattern, so its special characters are escaped first. Otherwise
 * brackets or a star in a file name could match other files or none.
 */
async function exists(name: string): Promise<boolean> {
  return (await genericio.getMatchingFiles(genericio.escapePattern(name))).length > 0;
}

/**
 * Shows the images of a study as a tree, from which they are loaded, tagged and moved. Fires
 * `qivweb.tag.changed` at the document when a file gets another tag.
 * @attr qiv-layoutwidgetid selector of the layout that takes the panel
 * @attr qiv-viewerapplicationid selector of the application that shows the images
 * @attr qiv-viewerid2 selector of a second viewer, if there is one
 */
export class FileTreePanel extends HTMLElement {
  private panel: QivWebPanel | null = null;
  private layout: ViewerLayoutElement | null = null;
  private app: ImageLoader | null = null;
  private hasTwoViewers = false;
  private baseDirectory = "";
  private contents: StudyNode[] = [];
  private fileTree: webutil.TreeView<StudyNode> | null = null;
  /**
   * Starts with the empty tree, so that there is a valid record of work before the first study is
   * shown. `updateFileTree` replaces it together with `contents`.
   */
  private study = startStudy(this.contents);
  private connection = new AbortController();
  private readonly treeArea = webutil.creatediv({ classname: "qivstudytree" });
  private readonly elementsMenu = webutil.creatediv();
  private exportButton!: HTMLButtonElement;
  private tagMenu: HTMLSelectElement | null = null;
  private loadButton: HTMLButtonElement | null = null;

  connectedCallback(): void {
    // An aborted controller can't be used again, so each connection to the page needs its own.
    this.connection = new AbortController();
    const { signal } = this.connection;
    document.addEventListener(tagEvent, () => this.showTag(), { signal });
    // Passes a function rather than the record itself, because `this.study` is replaced with each
    // new tree.
    holdWork(() => [this.study], signal);
    webutil.runAfterAllLoaded(() => {
      // The callback may run after the element has left the page, or again after it was moved. In
      // the first case nothing is built, in the second the existing panel is kept.
      if (this.panel || !this.isConnected) return;
      const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
      this.layout = layout;
      this.app = findPartner(this, "qiv-viewerapplicationid");
      // Only the presence of the second viewer matters here. It decides whether the context menu
      // offers one entry for loading or two.
      this.hasTwoViewers = findPartner(this, "qiv-viewerid2") !== null;
      this.panel = new QivWebPanel(layout, {
        name: "File Tree Panel",
        width: 400,
        mode: "sidebar",
        dual: true,
      });
      const widget = this.panel.getWidget();
      widget.append(this.treeArea, document.createElement("hr"), this.elementsMenu);
      this.makeStaticButtons(widget);
    });
  }

  disconnectedCallback(): void {
    // Removes the tag listener and ends the hold on unsaved work, as both were tied to this
    // signal.
    this.connection.abort();
  }

  showTreePanel(): void {
    this.panel?.show();
  }

  private makeStaticButtons(widget: HTMLElement): void {
    const studyFiles = [{ name: "Study Files", extensions: ["study"] }];
    const [top, bottom] = [0, 1].map(() => webutil.createbuttonbar({ parent: widget }));
    webutil.createbutton({
      name: "Import study from directory",
      type: "info",
      parent: top,
      callback: () =>
        webfileutil.askForFolder(
          { title: "Import study from directory", serveronly: true },
          (folder) => this.importFilesFromDirectory(folder),
        ),
    });
    webutil.createbutton({
      name: "Import study",
      type: "primary",
      parent: top,
      callback: () =>
        webfileutil.askForFile(
          { title: "Import study", filters: studyFiles, suffix: "study" },
          (file) => this.importFilesFromJSON(file),
        ),
    });
    this.exportButton = webutil.createbutton({
      name: "Export study",
      type: "info",
      parent: bottom,
      callback: () =>
        webfileutil.askWhereToSave(
          {
            title: "Export study",
            filters: "DIRECTORY",
            initialCallback: () => this.getDefaultFilename(),
          },
          (path) => path && this.exportStudy(path),
        ),
    });
    // There is nothing to export until `updateFileTree` has shown a tree, which enables the
    // button.
    webutil.enablebutton(this.exportButton, false);
  }

  // The tree

  /**
   * Shows the images in the folders inside this one. If there are none, shows the images in the
   * folder itself.
   */
  async importFilesFromDirectory(name: string): Promise<void> {
    const folder = genericio.escapePattern(name);
    const nested = name === "" ? "*/*.nii*" : `${folder.replace(/\/$/, "")}/*/*.nii*`;
    try {
      let names = await genericio.getMatchingFiles(nested);
      if (names.length === 0) names = await genericio.getMatchingFiles(`${folder}/*.nii*`);
      const isShown = await this.replaceTree(names, name);
      // The message appears only if the new tree was really shown, as `replaceTree` reports.
      if (isShown) webutil.createAlert(`Loaded study from ${name}`, false, 0, extraTime);
    } catch (error) {
      webutil.createAlert(`Failed to list the images in ${name}. ${reasonText(error)}`, true);
    }
  }

  /**
   * Both arguments are functions: the current work is looked up when it is needed, and the tree
   * changes only when `replaceWork` calls the second one.
   */
  private replaceTree(files: string[] | StudyNode[], baseDirectory: string): Promise<boolean> {
    return replaceWork(
      () => [this.study],
      () => this.updateFileTree(files, baseDirectory),
    );
  }

  /** Shows a new tree, made from file names or from the records of a study file. */
  updateFileTree(files: string[] | StudyNode[], baseDirectory: string): void {
    this.baseDirectory = inTreeForm(baseDirectory);
    // The first entry decides for the whole list. An empty list counts as records and is used as
    // it is, which gives an empty tree.
    const isNames = (list: string[] | StudyNode[]): list is string[] => typeof list[0] === "string";
    this.contents = isNames(files) ? treeOfFiles(files, this.baseDirectory) : files;
    // Must follow the change of `contents`, since the record describes the very array it is given.
    // With the old array, later changes to the new tree would go unnoticed.
    this.study = startStudy(this.contents);
    webutil.removeallchildren(this.treeArea);
    this.fillElementsMenu();
    // Up to four top nodes start open; with five or more, all start closed to keep the list short.
    this.fileTree = new webutil.TreeView<StudyNode>({
      parent: this.treeArea,
      label: "Images of the study",
      nodes: this.contents,
      open: this.contents.length < 5 ? this.contents : [],
      // `Object.hasOwn` keeps a type read from a study file, such as "constructor", from finding
      // an inherited property instead of an icon.
      iconOf: ({ type = "" }) => (Object.hasOwn(icons, type) ? icons[type] : "file-earmark"),
      menuOf: (node) => this.listActions(node),
      onSelect: () => this.showTag(),
      // Activating a folder loads nothing, as only pictures have an image behind them.
      onActivate: (node) => node.type === "picture" && void this.loadImageFromTree(),
      onMove: (move) => void this.moveFile(move),
    });
    if (this.contents.length === 0) this.treeArea.append("There are no images.");
    webutil.enablebutton(this.exportButton, true);
    this.showTag();
  }

  private listActions(node: StudyNode): webutil.ContextMenuEntry[] {
    // Folders keep the entries for loading, but disabled, so the menu has the same shape for all
    // nodes.
    const disabled = node.type === "directory";
    const load = (name: string, viewer: number) => ({
      name,
      disabled,
      callback: () => this.loadImageFromTree(viewer),
    });
    const info = { name: "File Info", callback: () => this.showInfoModal() };
    const tag = { name: "Set Tag", callback: () => this.openTagSettingPopover() };
    return this.hasTwoViewers
      ? [info, tag, load("Load Image to Viewer 1", 0), load("Load Image to Viewer 2", 1)]
      : [info, load("Load Image", 0), tag];
  }

  private fillElementsMenu(): void {
    // The menu and the button outlive the trees. They are made with the first one and then only
    // updated by `showTag`.
    if (this.tagMenu) return;
    const label = document.createElement("label");
    label.append("Tag Selected Element: ");
    this.tagMenu = this.createTagSelectMenu();
    label.append(this.tagMenu);
    this.elementsMenu.append(label);
    this.loadButton = webutil.createbutton({
      name: "Load image",
      type: "success",
      parent: this.elementsMenu,
      callback: () => this.loadImageFromTree(),
    });
    this.elementsMenu.append(document.createElement("hr"));
  }

  /**
   * Expects the nodes from the top of the tree downwards. With the base "/data/study" and the
   * nodes "scans" and "a.nii", the result is "/data/study/scans/a.nii".
   */
  private pathOf(nodes: StudyNode[]): string {
    return inLocalForm([this.baseDirectory, ...nodes.map(({ text }) => text)].join("/"));
  }

  /** The full path of the selected file, or "" without one. */
  constructNodeName(): string {
    const selected = this.fileTree?.getSelected();
    return selected ? this.pathOf(this.fileTree!.getPath(selected)) : "";
  }

  async loadImageFromTree(viewer = 0): Promise<void> {
    const name = this.constructNodeName();
    // Without a selection the name is empty and there is nothing to load.
    if (!name) return;
    try {
      await this.app?.loadImage(name, viewer);
      // In a small window the tree is far below the viewers.
      this.layout?.canvas.scrollIntoView({ block: "center" });
    } catch {
      // The application has told the user.
    }
  }

  async showInfoModal(): Promise<void> {
    const name = this.constructNodeName();
    try {
      const isFolder = await genericio.isDirectory(name);
      const stats = await genericio.getFileStats(name);
      const time = (milliseconds: number) =>
        new Date(milliseconds).toLocaleString(undefined, {
          dateStyle: "full",
          timeStyle: "long",
        });
      const lines = [
        ["File Size", formatSize(stats.size)],
        ["First Created", time(stats.birthtimeMs)],
        ["Last Modified", time(stats.mtimeMs)],
        ["Last Accessed", time(stats.atimeMs)],
        ["Is a Directory", isFolder ? "Yes" : "No"],
        ["Tag", this.fileTree!.getSelected()?.tag ?? "image"],
      ];
      webutil.showDialog({
        title: "File Info",
        message: html`${lines.map(([fact, value]) => html`<div>${fact}: ${value}</div>`)}`,
        buttons: [{ name: "OK", type: "primary" }],
      });
    } catch (error) {
      webutil.createAlert(`Failed to get information about ${name}. ${reasonText(error)}`, true);
    }
  }

  /** Moves a file after the user has moved its node. If that fails, the node moves back. */
  private async moveFile({ node, from, to, undo }: webutil.TreeMove<StudyNode>): Promise<void> {
    // `from` and `to` hold the ancestors before and after the move, without the node itself, so it
    // is appended to both.
    const [src, dest] = [from, to].map((ancestors) => this.pathOf([...ancestors, node]));
    // A node that only changed its place within the same folder keeps its path, so no file has to
    // move.
    if (src === dest) return;
    try {
      // Checked before the move, so that a file of the same name in the new folder is not
      // replaced. The error takes the same way through `undo` as a failed move.
      if (await exists(dest)) throw new Error(`There is a ${node.text} already.`);
      // Both names travel in one text, separated by "&&".
      const moved = await genericio.moveDirectory(`${src}&&${dest}`);
      // Only an explicit `false` counts as a refusal; other results are taken as success.
      if (moved === false) throw new Error("The file server refused.");
    } catch (error) {
      undo();
      webutil.createAlert(`${node.text} was not moved. ${reasonText(error)}`, true);
    }
  }

  // Tags

  /** Makes a menu that sets the tag of the selected file. */
  private createTagSelectMenu(): HTMLSelectElement {
    const menu = webutil.createselect({
      values: Object.values(tags),
      index: 0,
      callback: () => {
        const selected = this.fileTree?.getSelected();
        if (!selected) return;
        // The menu lists the values of `tags`, and keys and values have the same order, so the
        // chosen position also finds the key. It is written to the node itself, from which the
        // export takes it.
        selected.tag = Object.keys(tags)[menu.selectedIndex];
        document.dispatchEvent(new CustomEvent(tagEvent, { bubbles: true }));
      },
    });
    return menu;
  }

  private changeTagSelectMenu(menu: HTMLSelectElement, node: StudyNode | null | undefined): void {
    // A node without a tag, or no node at all, is shown as "image". A tag that isn't in `tags`
    // gives -1, which leaves the menu without a choice.
    menu.selectedIndex = Object.keys(tags).indexOf(node?.tag ?? "image");
  }

  /** Updates the controls below the tree for the selected file. */
  private showTag(): void {
    // Tag events can arrive before the first tree, when the controls don't exist yet.
    if (!this.tagMenu) return;
    const selected = this.fileTree?.getSelected();
    this.changeTagSelectMenu(this.tagMenu, selected);
    this.tagMenu.disabled = !selected;
    webutil.enablebutton(this.loadButton!, Boolean(selected && selected.type !== "directory"));
  }

  private openTagSettingPopover(): void {
    // The popover gets a menu of its own, so the one below the tree stays in place. Both write to
    // the selected node.
    const menu = this.createTagSelectMenu();
    this.changeTagSelectMenu(menu, this.fileTree!.getSelected());
    // The popover is attached to the row that the tree marks as selected. If there is none, it
    // isn't opened.
    const anchor = this.treeArea.querySelector<HTMLElement>('[aria-selected="true"]');
    if (anchor) webutil.openPopover(anchor, "Select Tag", menu);
  }

  // Study files

  getDefaultFilename(): string {
    return `ExportedStudy${parseDate(new Date())}.study`;
  }

  async exportStudy(filePath: string): Promise<void> {
    const file = asStudyFile(filePath);
    try {
      // The dialog has only asked about replacing a file with the name as it was typed.
      if (file !== filePath && (await exists(file))) {
        const question = `${file} exists already. Do you want to replace it?`;
        // Declining leaves the existing file untouched and the study still counts as unsaved.
        if (!(await webutil.confirmDialog(question))) return;
      }
      // The date in the study is that of the base directory, not of the export. If the directory
      // can't be read, the error ends the export before anything is written.
      const { birthtimeMs } = await genericio.getFileStats(inLocalForm(this.baseDirectory));
      const study = {
        baseDirectory: this.baseDirectory,
        dateCreated: parseDate(new Date(birthtimeMs)),
        contents: this.contents,
      };
      // The text is made before saving begins, so changes to the tree during the writing don't get
      // into the file.
      const text = JSON.stringify(study, null, 2);
      // Writing happens inside `saveWork`, which ties its outcome to this record of work.
      await saveWork([this.study], () => genericio.write(file, text));
    } catch (error) {
      console.log("The study was not saved:", error);
      webutil.createAlert("An error occured while saving the study files to disk.", true);
    }
  }

  async importFilesFromJSON(filename: FileHandle): Promise<void> {
    const name = genericio.getFixedLoadFileName(filename);
    try {
      const { data } = await genericio.read(filename);
      // `readStudy` comes before `replaceTree`, so a file that can't be read as a study leaves the
      // present tree as it is.
      const { contents, baseDirectory } = readStudy(data);
      await this.replaceTree(contents, baseDirectory);
    } catch (error) {
      console.log("An error occured trying to parse the exported study file", name, error);
      webutil.createAlert(`Failed to read a study from ${name}. ${reasonText(error)}`, true);
    }
  }
}

webutil.defineElement("qivweb-filetreepanel", FileTreePanel);
