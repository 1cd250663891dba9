import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle, ServerClient } from "../core/qiv_genericio.js";
import * as userpreferences from "../core/qivweb_userpreferences.js";
import type { Content } from "./toolkit/content.js";

export interface FileFilter {
  name: string;
  /** Without the dot; "*" stands for every file. */
  extensions: string[];
}

/** Gets the user's choice, or nothing for a save that becomes a download. */
export type FileCallback = (file?: FileHandle) => unknown;

/** A request for a file, a folder or a name to save to. */
export interface FileRequest {
  callback: FileCallback;
  title: string;
  /** Accepted endings with their dots, joined by commas; empty for every file. */
  suffix: string;
  mode: "load" | "save" | "directory";
  filters: FileFilter[];
  /** The name that is proposed for saving. */
  initialFilename: string;
  /** Turns the name that the user typed into the one that the file gets. */
  completeName: (name: string) => string;
  /** The folder in which saving starts; if this is empty, the source chooses one. */
  startDirectory: string;
}

/**
 * A place other than the local disk from which files come. A "server" offers folders and runs
 * programs on its files, a "bucket" offers folders, a "picker" only single files to load.
 */
export interface FileSource {
  /** The name under which the user's choice is stored. */
  value: string;
  /** The name that the user reads. */
  text: string;
  kind: "server" | "bucket" | "picker";
  /** Whether the user can choose this source now. The user's preferences have loaded by then. */
  isAvailable(): boolean;
  /** Lets the user choose and hands the choice to the request's callback. */
  open(request: FileRequest): void;
  /** Gives the client that reads and writes files by their names while this source is chosen. */
  getClient?(): ServerClient;
  /** Lets the user set the source up. */
  configure?(): void;
  /** What the user should know before choosing the source. */
  help?: Content;
}

export const local = "local";

const sources: FileSource[] = [];
let current = local;

/** Offers a file source on this page. All sources except the local disk are registered here. */
export function registerFileSource(source: FileSource): void {
  sources.push(source);
}

/** The source with this `value`, if it is registered and can be used now. */
export function findFileSource(value: string): FileSource | undefined {
  return getAvailableSources().find((source) => source.value === value);
}

export function getMode(): string {
  return current;
}

/** Every source that can be chosen besides the local disk. */
export function getAvailableSources(): FileSource[] {
  return sources.filter((source) => source.isAvailable());
}

export function getModeList(): { value: string; text: string }[] {
  const others = getAvailableSources().map(({ value, text }) => ({ value, text }));
  return [{ value: local, text: "Local File System" }, ...others];
}

/** Whether there is a source to choose besides the local disk. */
export function needModes(): boolean {
  return getModeList().length > 1;
}

/** Chooses a source, or the local disk when that source can't be used. */
export function setMode(value = "", save = true): void {
  const source = findFileSource(value);
  current = source?.value ?? local;
  genericio.setFileServerObject(source?.getClient?.() ?? null);
  if (save) userpreferences.setItem("filesource", current, true);
}
