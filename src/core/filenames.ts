import { platform } from "#platform";
import { filenameWindowsToUnix } from "./qiv_util.js";
import type { FileHandle } from "./types.js";

const dropboxDownloads = "dl.dropboxusercontent.com";
const nameMark = "?=realname=";

/** The address without the file name that was added to it. */
export function withoutName(address: string): string {
  return address.split(nameMark)[0];
}

/** Finds the user and password before the host of an address. */
const accountPart = /^(https?:\/\/)([^/?#]*)@/i;

/**
 * Splits an address into one without user and password, and the header with which they are sent to
 * the server.
 */
export function splitAccount(address: string): { source: string; authorization?: string } {
  const account = accountPart.exec(address)?.[2];
  if (!account) return { source: address };
  const withPassword = account.includes(":") ? account : `${account}:`;
  const text = withPassword.replace(/(%[\da-f]{2})+/gi, decodeURIComponent);
  const codes = String.fromCharCode(...new TextEncoder().encode(text));
  return { source: address.replace(accountPart, "$1"), authorization: `Basic ${btoa(codes)}` };
}

/**
 * Finds the name of a file that the program can read, inside a longer text. Other parts of the text
 * may be secrets.
 */
const fileName =
  /[^\\/?#="';]+\.(?:gz|nii|tiff?|nrrd|csv|txt|matr|grd|land|parc|state|l?json|jsondb|qiv\w+)(?=$|[?#"';])/i;

/** The file name in the parameters of an address, such as "download?file=brain.nii.gz". */
function nameBehind(address: string): string | undefined {
  const [, query = ""] = /\?([^#]*)/.exec(address) ?? [];
  const texts = [...new URLSearchParams(query)].flat();
  return texts.flatMap((text) => fileName.exec(text) ?? [])[0];
}

/**
 * A web address that is safe for logs and files. Parameters, and a user and password before the
 * host, could give others access, so they are left out. So is the path of a Dropbox link, except
 * for the file's name. If the file's name stands elsewhere in the address, only this name is
 * returned.
 */
export function publicName(address: string): string {
  const mark = address.indexOf(nameMark);
  if (mark > 0) return address.slice(mark + nameMark.length);
  const open = address.split("?")[0].replace(accountPart, "$1");
  if (open.includes(dropboxDownloads)) return open.split("/").at(-1)!;
  return fileName.test(open) ? open : (nameBehind(address) ?? open);
}

/** The name under which a loaded file is shown. */
export function getFixedLoadFileName(handle: FileHandle | null | undefined): string {
  if (!handle) return "";
  if (typeof handle !== "string")
    return ("filename" in handle && handle.filename) || nameIn(handle);
  if (!handle.startsWith("http") && handle.indexOf(nameMark) <= 0) return handle;
  const name = publicName(handle);
  return name.startsWith("http") ? name.split("/").at(-1)! : name;
}

function nameIn(handle: object): string {
  return ("name" in handle && typeof handle.name === "string" && handle.name) || "";
}

/**
 * The handle, or `replacement` if the handle names no file. Menu items, for example, pass the event
 * of the click.
 */
export function getFixedSaveFileName(
  handle: FileHandle | object | null | undefined,
  replacement: string,
): FileHandle {
  const named =
    typeof handle === "string" ||
    (handle && (nameIn(handle) || ("filename" in handle && handle.filename)));
  return named ? (handle as FileHandle) : replacement;
}

/** The path functions of this machine; none for the internal form, which uses "/" everywhere. */
function pathRules(internal: boolean) {
  return internal ? undefined : platform.local?.path;
}

export function getPathSeparator(): string {
  return pathRules(false)?.sep ?? "/";
}

export function getBaseName(name: string, internal = false): string {
  const rules = pathRules(internal);
  return rules ? rules.basename(name) : filenameWindowsToUnix(name).split("/").at(-1)!;
}

export function getDirectoryName(name: string, internal = false): string {
  const rules = pathRules(internal);
  return rules ? rules.dirname(name) : filenameWindowsToUnix(name).replace(/\/[^/]*$/, "");
}

export function joinFilenames(first: string, second: string, internal = false): string {
  const rules = pathRules(internal);
  return rules ? rules.join(first, second) : filenameWindowsToUnix(`${first}/${second}`);
}

/** The absolute form of a name. With a root, names on the machine may stay relative. */
export function getNormalizedFilename(name: string, root = "", internal = false): string {
  const rules = pathRules(internal);
  if (rules) return root ? rules.normalize(name) : rules.resolve(name);

  const text = filenameWindowsToUnix(name).trim().replaceAll("/./", "/");
  if (text.startsWith(`${root}/`) && !text.includes("..")) return text;
  const kept: string[] = [];
  for (const part of (root + text).split("/")) {
    if (part === "..") kept.pop();
    else if (part) kept.push(part);
  }
  return `/${kept.join("/")}`;
}
