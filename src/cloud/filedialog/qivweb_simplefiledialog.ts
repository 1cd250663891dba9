import { html, render } from "lit-html";
import * as genericio from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import type { FileFilter } from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { DirectoryEntry, DirectoryListing } from "../qiv_baseserverclient.js";
import { Bookmarks } from "./bookmarks.js";
import "./filedialog.css";
import { FileList } from "./filelist.js";
import {
  addExtensionToFilnameIfNeeded,
  arrange,
  directories,
  everyFile,
  getCombinedFilename,
  isDirectory,
  isFile,
  lastPart,
  wayTo,
} from "./filelisting.js";

export interface FileDialogOptions {
  title?: string;
  mode?: "load" | "save" | "directory";
  filters?: FileFilter[];
  /** The proposed name. */
  initialFilename?: string;
  /** Turns a typed name into the name under which the file is saved. */
  completeName?: (name: string) => string;
  /** "amazonaws" for a bucket, anything else for the file server. */
  server?: string;
  startDirectory?: string;
  /** The source's top folder, which contains the start folder. It may be empty. */
  rootDirectory?: string;
}

/** The name by which a source's listing function knows its top folder. */
const top = "[Root]";

/**
 * Milliseconds until the caller gets the answer. By then the dialog has closed and doesn't hide the
 * caller's own messages.
 */
const answerDelay = 10;

const acceptNames = { load: "Load", save: "Save", directory: "Select Directory" };

/**
 * Lets the user browse the folders of a remote source and choose a file to load, a name to save to
 * or a folder. Set `fileListFn` once and `fileRequestFn` before each `openDialog`.
 */
export class SimpleFileDialog {
  mode: NonNullable<FileDialogOptions["mode"]>;
  modalName: string;
  /** Lists a folder. With `show` false, the source doesn't show the list itself. */
  fileListFn: (directory: string, show: false) => Promise<DirectoryListing> = () =>
    Promise.reject(new Error("This file dialog has no files."));
  /** Gets the full name that was chosen. */
  fileRequestFn: (name: string) => unknown = () => {};

  private modal: webutil.ModalDialog | null = null;
  private completeName = (name: string) => name;
  private currentDirectory = "";
  private rootDirectory = "";
  private currentFilters = [everyFile];
  private activeFilterList: string[] = [];
  /** The current folder's entries, before filtering. */
  private previousList: DirectoryEntry[] = [];
  /**
   * Identifies the save that is checking whether its file exists. Null when there is none, or the
   * dialog has closed.
   */
  private lookup: object | null = null;

  private readonly navbar = webutil.creatediv({ classname: "qivweb-file-navbar" });
  private readonly filterbar = webutil.creatediv({ classname: "qivweb-file-filterbar" });
  private readonly list = new FileList(
    (entry) => this.choose(entry),
    () => this.filenameCallback(),
  );
  private readonly okButton = webutil.createbutton({
    name: acceptNames.load,
    type: "success",
    callback: () => this.filenameCallback(),
  });
  private readonly filenameEntry = document.createElement("input");

  constructor(options: { mode?: FileDialogOptions["mode"]; modalName?: string } = {}) {
    this.mode = options.mode ?? "load";
    this.modalName = options.modalName ?? "File Server Dialog";
  }

  openDialog(list: DirectoryEntry[], opts: FileDialogOptions): void {
    this.modal ??= this.createDialogUserInterface();
    this.mode = opts.mode ?? this.mode;
    this.createFilters(opts.filters ?? []);
    if (opts.title) {
      const source = opts.server === "amazonaws" ? "Amazon S3" : "qivweb fileserver";
      this.modal.titlediv.textContent = `${opts.title} (using ${source})`;
    }
    this.completeName = opts.completeName ?? ((name) => name);
    this.okButton.textContent = acceptNames[this.mode];
    const { startDirectory = "", rootDirectory = "", initialFilename = "" } = opts;
    this.updateDialog(list, startDirectory, rootDirectory, initialFilename);
    this.modal.show();
    if (this.mode === "save") this.filenameEntry.select();
    else this.list.focus();
  }

  private createDialogUserInterface(): webutil.ModalDialog {
    const modal = webutil.createmodal(this.modalName, "modal-lg");
    const favorites = webutil.creatediv({ classname: "qivweb-favorite-bar qivweb-file-dialog" });
    const bookmarks = new Bookmarks(favorites, (path) => this.changeDirectory(path));
    const bookmarkButtons = webutil.createbuttonbar();
    const addButton = (name: string, image: string, callback: () => void) =>
      webutil.createbutton({
        name: html`${webutil.icon(image)} ${name}`,
        type: "link",
        parent: bookmarkButtons,
        callback,
      });
    addButton("Bookmark", "star", () => bookmarks.add(this.currentDirectory));
    addButton("Remove", "x-lg", () => bookmarks.removeLast());

    Object.assign(this.filenameEntry, {
      type: "text",
      className: "form-control",
      spellcheck: false,
    });
    this.filenameEntry.addEventListener("keydown", (event) => {
      if (event.key !== "Enter" || event.isComposing) return;
      event.preventDefault();
      this.filenameCallback();
    });
    const grid = html`
      ${this.navbar}
      <div class="row g-2">
        <div class="col-3">${favorites}</div>
        <div class="col-9">${this.list.element}</div>
        <div class="col-3">${bookmarkButtons}</div>
        <div class="col-9">${this.filterbar}</div>
      </div>
    `;
    modal.body.append(webutil.contentNode(grid));
    modal.footer.prepend(this.okButton);
    modal.on("hidden", () => (this.lookup = null));
    return modal;
  }

  private createFilters(filters: FileFilter[]): void {
    const offered = this.mode === "directory" ? [directories] : filters;
    this.currentFilters = [...offered.filter(({ extensions }) => extensions[0] !== "*"), everyFile];
    this.activeFilterList = this.currentFilters[0].extensions;
    const options = this.currentFilters.map(({ name, extensions }) => {
      const hasEndings = extensions.length > 0 && name !== directories.name;
      return html`<option>${name}${hasEndings ? `, (${extensions.join(",")})` : ""}</option>`;
    });
    const choose = ({ target }: Event) => {
      const { selectedIndex } = target as HTMLSelectElement;
      this.activeFilterList = this.currentFilters[selectedIndex].extensions;
      this.updateTree(this.previousList);
    };
    // The list is built again, so that its first filter is selected.
    this.filterbar.replaceChildren(
      webutil.contentNode(html`
        <label>
          Filter Files:
          <select class="form-select form-select-sm d-inline-block" @change=${choose}>
            ${options}
          </select>
        </label>
      `),
    );
  }

  /** Opens a folder. If it can't be listed, the dialog stays as it is. */
  async changeDirectory(dname: string): Promise<void> {
    const hadFocus = this.list.hasFocus();
    try {
      const { data, path, root } = await this.fileListFn(dname, false);
      this.updateDialog(data, path, root);
      if (hadFocus) this.list.focus();
    } catch (error) {
      console.log("Failed to list", dname, error);
    }
  }

  private updateDialog(
    list: DirectoryEntry[],
    startDirectory: string,
    rootDirectory: string,
    initialFilename = "",
  ): void {
    this.currentDirectory = startDirectory;
    this.rootDirectory = rootDirectory;
    this.updateTree(list, initialFilename);
  }

  private updateTree(list: DirectoryEntry[], lastfilename = ""): void {
    this.previousList = list;
    this.list.show(arrange(list, this.activeFilterList));
    this.updateFileNavbar(lastfilename);
  }

  private updateFileNavbar(lastfilename: string): void {
    const button = (name: webutil.Content, path: string) => html`
      <button class="btn btn-link btn-sm" type="button" @click=${() => this.changeDirectory(path)}>
        ${name}
      </button>
    `;
    const way = wayTo(this.currentDirectory, this.rootDirectory);
    render(
      html`
        ${button(html`${webutil.icon("folder-fill")} [Root]`, top)}
        ${way.map(({ name, path }) => button(`${name}/`, path))} ${this.filenameEntry}
      `,
      this.navbar,
    );
    const hint = this.mode === "directory" ? "Name of a new directory" : "File name";
    this.filenameEntry.value = lastfilename;
    this.filenameEntry.placeholder = hint;
    this.filenameEntry.setAttribute("aria-label", hint);
  }

  private choose(entry: DirectoryEntry): void {
    if (isDirectory(entry)) void this.changeDirectory(entry.path);
    else if (isFile(entry)) this.filenameEntry.value = lastPart(entry.path);
  }

  /**
   * Accepts the typed name. If a folder is wanted and no name was typed, accepts the open folder.
   */
  private filenameCallback(name = this.filenameEntry.value): void {
    if (this.mode === "directory") {
      if (name === "") this.answer(this.currentDirectory);
      else void this.createDirectoryCallback(name);
    } else if (name !== "") {
      const fullName = getCombinedFilename(this.currentDirectory, name);
      if (this.mode === "save") void this.save(this.completeName(fullName));
      else this.answer(fullName);
    }
  }

  /**
   * Asks before overwriting a file, and answers with the name. Until then, pressing Enter again has
   * no effect, and closing the dialog cancels the save.
   */
  private async save(fullName: string): Promise<void> {
    if (this.lookup) return;
    const lookup = {};
    this.lookup = lookup;
    const completed = addExtensionToFilnameIfNeeded(fullName, this.activeFilterList);
    const present = await this.findPresent([...new Set([fullName, completed])]);
    if (this.lookup !== lookup) return;
    this.lookup = null;
    if (present === undefined) this.answer(completed);
    else if (await this.mayOverwrite(present)) this.answer(present);
  }

  /** The first of these names that exists. */
  private async findPresent(names: string[]): Promise<string | undefined> {
    for (const name of names) {
      // A listed file exists, even if its source is too busy to confirm it.
      if (this.previousList.some(({ path }) => path === name)) return name;
      const isThere = await genericio.getFileSize(name).then(
        () => true,
        () => false,
      );
      if (isThere) return name;
    }
    return undefined;
  }

  private mayOverwrite(fullName: string): Promise<boolean> {
    const question = `The file ${fullName} exists. Are you sure you want to overwrite this?`;
    return webutil.confirmDialog(question, { unasked: true });
  }

  private answer(name: string): void {
    this.modal?.hide();
    setTimeout(() => this.fileRequestFn(name), answerDelay);
  }

  private async createDirectoryCallback(name: string): Promise<void> {
    const path = getCombinedFilename(this.currentDirectory, name);
    try {
      const isNew = (await genericio.makeDirectory(path)) !== false;
      await this.changeDirectory(path);
      webutil.createAlert(isNew ? `Created directory ${path}` : `${path} exists already`);
    } catch (error) {
      webutil.createAlert(reasonText(error), true);
    }
  }
}
