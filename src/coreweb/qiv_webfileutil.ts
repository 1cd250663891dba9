/**
 * Asks the user for a file to open, a folder, or a name to save to, by `askForFile`, `askForFolder`
 * and `askWhereToSave`. Their results can be read and written through `qiv_genericio`. If the user
 * cancels, nothing is called.
 */
import { html } from "lit-html";
import { platform } from "#platform";
import type { FileHandle } from "../core/qiv_genericio.js";
import * as userpreferences from "../core/qivweb_userpreferences.js";
import {
  findFileSource,
  getAvailableSources,
  getMode,
  getModeList,
  needModes,
  setMode,
  type FileCallback,
  type FileFilter,
  type FileSource,
} from "./filesources.js";
import { imageFileName } from "../dataobjects/imagefilename.js";
import { pickLocalFile } from "./localfile.js";
import { createAlert } from "./toolkit/alerts.js";
import type { Content } from "./toolkit/content.js";
import { createLinkItem, createMenuItem } from "./toolkit/menus.js";
import { confirmDialog, createRadioSelectModalPromise } from "./toolkit/questions.js";
import { createbutton, type ButtonOptions } from "./toolkit/widgets.js";

export {
  getMode,
  getModeList,
  needModes,
  registerFileSource,
  setMode,
  type FileCallback,
  type FileFilter,
  type FileRequest,
  type FileSource,
} from "./filesources.js";

export interface FileOptions {
  title?: string;
  /** Asks for a name to save to in place of a file to open. */
  save?: boolean;
  /** The place where the dialog starts if `initialCallback` proposes nothing. */
  defaultpath?: string;
  /** "NII" asks for images, "DIRECTORY" for a folder. */
  filters?: FileFilter[] | "NII" | "DIRECTORY";
  /**
   * Accepted endings, with or without their dots, joined by commas; or "NII" or "DIRECTORY", as in
   * `filters`.
   */
  suffix?: string;
  /** The name of the file source to use, whatever the user has chosen. */
  force?: string;
  /** Whether only a file server can be used. */
  serveronly?: boolean;
  /** Proposes a name or a whole path. It is called for each request. */
  initialCallback?: () => string | null | undefined;
}

const imageFilter: FileFilter = { name: "NIFTI Images", extensions: ["nii.gz", "nii"] };
const anyFilter: FileFilter = { name: "All Files", extensions: ["*"] };

const asksFor = (kind: "NII" | "DIRECTORY", { suffix, filters }: FileOptions) =>
  suffix === kind || filters === kind;

const listOf = (filters: FileOptions["filters"]) => (Array.isArray(filters) ? filters : []);

/** The accepted endings for a file input: with their dots, joined by commas. */
export function acceptedSuffixes(fileopts: FileOptions): string {
  if (asksFor("NII", fileopts)) return ".nii.gz,.nii,.gz,.tiff";
  if (asksFor("DIRECTORY", fileopts) || !fileopts.suffix) return "";
  const endings = fileopts.suffix.split(",").map((ending) => ending.trim());
  return endings.map((ending) => (ending.startsWith(".") ? ending : `.${ending}`)).join(",");
}

function proposedName(fileopts: FileOptions): string {
  try {
    return fileopts.initialCallback?.() || "";
  } catch (error) {
    console.log("Failed to propose a file name", error);
    return "";
  }
}

/** The folder and the name that are proposed for saving. */
function proposedPlace(fileopts: FileOptions): { startDirectory: string; initialFilename: string } {
  const name = proposedName(fileopts);
  const end = name.lastIndexOf("/");
  if (end > 0) return { startDirectory: name.slice(0, end), initialFilename: name.slice(end + 1) };
  return { startDirectory: name ? "" : (fileopts.defaultpath ?? ""), initialFilename: name };
}

/** Whether a source offers folders; tells the user when it doesn't. */
function offersFolders(source: FileSource | undefined, serveronly: boolean): boolean {
  if (source?.kind === "server" || (source?.kind === "bucket" && !serveronly)) return true;
  const where = serveronly ? "a local fileserver" : "a local fileserver on an S3 share";
  createAlert(`You need to connect to ${where} before this operation.`, true);
  return false;
}

/** Whether folders can be listed and files converted; tells the user when not. */
export function candoComplexIO(serveronly = false): boolean {
  return platform.environment !== "browser" || offersFolders(findFileSource(getMode()), serveronly);
}

/**
 * Asks for a file by the desktop's own dialogs.
 * @public
 */
export async function desktopFileCallback(
  fileopts: FileOptions,
  callback: FileCallback,
): Promise<void> {
  const directory = asksFor("DIRECTORY", fileopts);
  const given = asksFor("NII", fileopts) ? [imageFilter, anyFilter] : listOf(fileopts.filters);
  const request = {
    title: fileopts.title || "Specify filename",
    filename: fileopts.defaultpath || proposedName(fileopts),
    filters: directory || given.length > 0 ? given : [anyFilter],
    directory,
  };
  const { dialogs } = platform;
  const path = await (fileopts.save ? dialogs?.save(request) : dialogs?.open(request));
  if (!path) return;
  const isImage = fileopts.save && asksFor("NII", fileopts);
  if (!isImage || (await mayCompleteName(path))) callback(path);
}

/**
 * Whether an image may be saved under its complete name. The dialog has only asked about replacing
 * a file with the name as typed, which may lack the ending of images.
 */
async function mayCompleteName(path: string): Promise<boolean> {
  const whole = imageFileName(path);
  if (whole === path || !platform.local?.fs.existsSync(whole)) return true;
  const question = `${whole} exists already. Do you want to replace it?`;
  return confirmDialog(question, { unasked: true });
}

/**
 * Asks for a file by the file source that the user has chosen.
 * @public
 */
export function webFileCallback(fileopts: FileOptions, callback: FileCallback): void {
  const { title = "", save = false } = fileopts;
  const source = findFileSource(fileopts.force ?? getMode());
  const directory = asksFor("DIRECTORY", fileopts);
  const suffix = acceptedSuffixes(fileopts);
  if (directory && !offersFolders(source, fileopts.serveronly ?? false)) return;

  if (source && !(save && source.kind === "picker")) {
    source.open({
      callback,
      title,
      suffix,
      mode: save ? "save" : directory ? "directory" : "load",
      filters: asksFor("NII", fileopts) ? [imageFilter] : listOf(fileopts.filters),
      completeName: asksFor("NII", fileopts) ? imageFileName : (name) => name,
      ...(save ? proposedPlace(fileopts) : { startDirectory: "", initialFilename: "" }),
    });
  } else if (save) {
    callback();
  } else {
    pickLocalFile(title, suffix, callback);
  }
}

function ask(fileopts: FileOptions, callback: FileCallback): void {
  if (platform.environment === "desktop") void desktopFileCallback(fileopts, callback);
  else webFileCallback(fileopts, callback);
}

/** Asks a moment later, when the menu that was used has closed. */
function askSoon(fileopts: FileOptions, callback: FileCallback): void {
  setTimeout(() => ask(fileopts, callback), 1);
}

type ChoiceOptions = Omit<FileOptions, "save">;

/** Asks for a file to open. */
export function askForFile(options: ChoiceOptions, use: (file: FileHandle) => unknown): void {
  askSoon(options, (file) => file && use(file));
}

/** Asks for a folder, and hands on its path. */
export function askForFolder(options: ChoiceOptions, use: (folder: string) => unknown): void {
  askSoon({ ...options, filters: "DIRECTORY" }, (folder) => use(folder as string));
}

/** Asks for the path to save to. There is none where files are saved as downloads. */
export function askWhereToSave(options: ChoiceOptions, use: (path?: string) => unknown): void {
  askSoon({ ...options, save: true }, (path) => use(path as string | undefined));
}

// The names that scripts use

/**
 * Asks for a file, a folder or a name to save to, as the options say.
 * @public
 */
export function genericFileCallback(fileopts: FileOptions, callback: FileCallback): void {
  if (platform.environment === "desktop") ask(fileopts, callback);
  else askSoon(fileopts, callback);
}

/**
 * Asks for a file whenever the element is clicked.
 * @public
 */
export function attachFileCallback(
  element: HTMLElement,
  callback: FileCallback,
  fileopts: FileOptions = {},
): void {
  element.addEventListener("click", () => askSoon(fileopts, callback));
}

/** @public */
export function createFileButton(
  opts: Omit<ButtonOptions, "callback"> & { callback: FileCallback },
  fileopts: FileOptions = {},
): HTMLButtonElement {
  if (typeof opts.callback !== "function") {
    throw new Error("create file button needs a non-null callback");
  }
  const button = createbutton({ ...opts, callback: null });
  attachFileCallback(button, opts.callback, fileopts);
  return button;
}

/** @public */
export function createFileMenuItem(
  parent: HTMLElement,
  name: Content,
  callback: FileCallback,
  fileopts: FileOptions = {},
  css = "",
  classname = "",
): HTMLElement {
  const item = createLinkItem(parent, name, css, classname);
  attachFileCallback(item, callback, fileopts);
  return item;
}

/** @public */
export function createDropdownFileItem(
  dropdown: HTMLElement,
  name: Content,
  callback: FileCallback,
  fileopts: FileOptions = {},
  classname = "",
): HTMLElement {
  const look = classname || "qivwebdropdownitem";
  return createFileMenuItem(dropdown, name, callback, fileopts, "", look);
}

// File sources

async function chooseFileSource(): Promise<void> {
  const stored = (await userpreferences.safeGetItem("filesource")) || getMode();
  const help = getAvailableSources().map((source) => source.help && html`<p>${source.help}</p>`);
  const choice = createRadioSelectModalPromise(
    html`<h4>Select File Source</h4>
      <hr />`,
    "Close",
    String(stored),
    getModeList(),
    html`<hr />
      ${help}`,
  );
  try {
    setMode(await choice);
  } catch (error) {
    console.log("The file source stays as it is:", error);
  }
}

/** Adds the menu item that lets the user choose a file source, when there is a choice. */
export function createFileSourceSelector(
  menu: HTMLElement,
  name: Content = "Set File Source",
  separator = true,
): void {
  if (platform.environment === "desktop" || !needModes()) return;
  if (separator) createMenuItem(menu);
  createMenuItem(menu, name, chooseFileSource);
}

/** Lets the user choose the bucket of the S3 file source, where there is one. */
export function createAWSMenu(): void {
  findFileSource("amazonaws")?.configure?.();
}

/** Uses the file source that the user chose on an earlier page. */
export async function initializeFromUserPrefs(): Promise<void> {
  if (platform.environment === "desktop") return setMode("local");
  const stored = await userpreferences.safeGetItem("filesource");
  setMode(String(stored || getMode()), false);
  console.log("+++++ Initial File Source=", getMode());
}
