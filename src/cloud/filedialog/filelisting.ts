/** Decides what the file dialog shows of a folder, and completes typed names. */
import type { FileFilter } from "../../coreweb/qiv_webfileutil.js";
import type { DirectoryEntry } from "../qiv_baseserverclient.js";

/** A list of extensions with this entry belongs to the filter that shows folders. */
export const onlyDirectories = "directories";

export const everyFile: FileFilter = { name: "All Files", extensions: [] };
export const directories: FileFilter = { name: "Directories", extensions: [onlyDirectories] };

export const isDirectory = ({ type }: DirectoryEntry) => type === "directory";

/** Whether an entry is a file that can be chosen: an ordinary file or an image. */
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

/** Whether an entry passes the filter. Folders and files without an extension always do. */
export function checkFilenameForFilter(entry: DirectoryEntry, filterList: string[]): boolean {
  const { text } = entry;
  const passesAll = filterList.length === 0 || isDirectory(entry) || !text.includes(".");
  return passesAll || endsInOneOf(text, filterList);
}

export function addExtensionToFilnameIfNeeded(name: string, filterList: string[]): string {
  if (filterList.length === 0 || endsInOneOf(name, filterList)) return name;
  return `${name}.${filterList[0]}`;
}

/** The entries that pass the filter. Folders come first; both are sorted by name, ignoring case. */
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

/**
 * The folders above this one, and the folder itself. The folders of the source's root count as one.
 */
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
