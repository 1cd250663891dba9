/** What the file dialog shows of a folder, and what becomes of typed names. */
import type { FileFilter } from "../../coreweb/qiv_webfileutil.js";
import type { DirectoryEntry } from "../qiv_baseserverclient.js";

/** Stands in a list of extensions for the filter that is meant to show folders. */
export const onlyDirectories = "directories";

export const everyFile: FileFilter = { name: "All Files", extensions: [] };
export const directories: FileFilter = { name: "Directories", extensions: [onlyDirectories] };

export const isDirectory = ({ type }: DirectoryEntry) => type === "directory";

/** Folders and images can be chosen, and files of no special kind. */
export const isFile = ({ type }: DirectoryEntry) => type === "file" || type === "picture";

export function getCombinedFilename(dname: string, fname: string): string {
  return dname === "" || dname.endsWith("/") ? dname + fname : `${dname}/${fname}`;
}

export function lastPart(path: string): string {
  const end = path.lastIndexOf("/");
  return end > 0 ? path.slice(end + 1) : path;
}

function endsInOneOf(name: string, extensions: string[]): boolean {
  return extensions.some((ending) => name.length > ending.length && name.endsWith(ending));
}

/** Folders pass every filter, and so do files without an ending. */
export function checkFilenameForFilter(entry: DirectoryEntry, filterList: string[]): boolean {
  const { text } = entry;
  const passesAll = filterList.length === 0 || isDirectory(entry) || !text.includes(".");
  return passesAll || endsInOneOf(text, filterList);
}

export function addExtensionToFilnameIfNeeded(name: string, filterList: string[]): string {
  if (filterList.length === 0 || endsInOneOf(name, filterList)) return name;
  return `${name}.${filterList[0]}`;
}

/** The entries that pass, folders first, by name whatever its case. */
export function arrange(entries: DirectoryEntry[], filterList: string[]): DirectoryEntry[] {
  const keyed = entries
    .filter((entry) => checkFilenameForFilter(entry, filterList))
    .map((entry) => ({ entry, key: entry.text.toLowerCase() }));
  const order = (a: string, b: string) => (a < b ? -1 : Number(a > b));
  return keyed
    .sort(
      (a, b) => Number(isDirectory(b.entry)) - Number(isDirectory(a.entry)) || order(a.key, b.key),
    )
    .map(({ entry }) => entry);
}

/** The folders on the way to this one. Those of the source's root count as one. */
export function wayTo(path: string, root: string): { name: string; path: string }[] {
  const isBelowRoot = root.length > 1 && path.length >= root.length;
  const parts = isBelowRoot
    ? [root.slice(1), ...path.slice(root.length + 1).split("/")]
    : path.split("/");
  const names = parts.filter((part) => part !== "");
  return names.map((name, i) => ({ name, path: `/${names.slice(0, i + 1).join("/")}` }));
}

export function sizeText({ size = 0 }: DirectoryEntry): string {
  return (size / 1024).toFixed(2);
}
