/**
 * The one way to ask the user for a file to open or a name to save to. The handle that the
 * callback receives can be read and written through `qiv_genericio`; a choice that the user
 * closes never calls back.
 */
import type { Content } from "./toolkit/content.js";
import type { FileCallback, FileFilter } from "./filesources.js";
import type { ButtonOptions } from "./toolkit/widgets.js";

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
  /** Where the choice starts when `initialCallback` names nothing. */
  defaultpath?: string;
  /** "NII" asks for images, "DIRECTORY" for a folder. */
  filters?: FileFilter[] | "NII" | "DIRECTORY";
  /** Accepted endings, with or without their dots, joined by commas; or as in `filters`. */
  suffix?: string;
  /** A file source that serves this request whatever the user chose. */
  force?: string;
  /** Only a file server will do. */
  serveronly?: boolean;
  /** Proposes a name, or a whole path; asked at each request. */
  initialCallback?: () => string | null | undefined;
}

/** Whether folders can be listed and files converted; tells the user when not. */
export function candoComplexIO(_serveronly = false): boolean {
  throw new Error("not built yet");
}
export function desktopFileCallback(_fileopts: FileOptions, _callback: FileCallback): void {
  throw new Error("not built yet");
}
export function webFileCallback(_fileopts: FileOptions, _callback: FileCallback): void {
  throw new Error("not built yet");
}
/** Asks now. */
export function genericFileCallback(_fileopts: FileOptions, _callback: FileCallback): void {
  throw new Error("not built yet");
}
/** Makes a click on the element ask. */
export function attachFileCallback(
  _element: HTMLElement,
  _callback: FileCallback,
  _fileopts: FileOptions = {},
): void {
  throw new Error("not built yet");
}
export function createFileButton(
  _opts: Omit<ButtonOptions, "callback"> & { callback: FileCallback },
  _fileopts: FileOptions = {},
): HTMLButtonElement {
  throw new Error("not built yet");
}
export function createFileMenuItem(
  _parent: HTMLElement,
  _name: Content,
  _callback: FileCallback,
  _fileopts: FileOptions = {},
  _css = "",
  _classname = "",
): HTMLElement {
  throw new Error("not built yet");
}
export function createDropdownFileItem(
  _dropdown: HTMLElement,
  _name: Content,
  _callback: FileCallback,
  _fileopts: FileOptions = {},
  _classname = "",
): HTMLElement {
  throw new Error("not built yet");
}
/** Adds the menu item that lets the user choose a file source, when there is a choice. */
export function createFileSourceSelector(
  _menu: HTMLElement,
  _name: Content = "Set File Source",
  _separator = true,
): void {
  throw new Error("not built yet");
}
export function createAWSMenu(): void {
  throw new Error("not built yet");
}
/** Takes up the file source that the user chose on an earlier page. */
export function initializeFromUserPrefs(): Promise<void> {
  throw new Error("not built yet");
}
