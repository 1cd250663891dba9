import { platform } from "#platform";
import { liesIn } from "./localfiles.js";
import type { LocalMachine } from "./platform/types.js";
import { filenameUnixToWindows, filenameWindowsToUnix } from "./qiv_util.js";

const allowedFolders: string[] = [];

/** The system's folder for temporary files; undefined in pages of the web edition. */
export const tempdir = platform.local?.os.tmpdir();

function log(text: string, ...values: unknown[]): void {
  console.log(`.....${text}`, ...values);
}

function onWindows({ path }: LocalMachine): boolean {
  return path.sep === "\\";
}

/** The name in the form of this machine. On Windows, names may also come as "/C:/folder". */
function inLocalForm(local: LocalMachine, name: string): string {
  return onWindows(local) ? filenameUnixToWindows(name) : name;
}

/** The path of a name without links. The file need not exist yet. Fails for a link to nowhere. */
function realPath(local: LocalMachine, name: string): string {
  const { fs, path } = local;
  try {
    return fs.realpathSync.native(name);
  } catch (error) {
    const parent = path.dirname(name);
    if (parent === name || fs.lstatSync(name, { throwIfNoEntry: false })) throw error;
    return path.join(realPath(local, parent), path.basename(name));
  }
}

function isAllowed(local: LocalMachine, name: string): boolean {
  if (allowedFolders.length === 0) return true;
  const place = realPath(local, name);
  return allowedFolders.some((folder) =>
    liesIn(local, realPath(local, inLocalForm(local, folder)), place),
  );
}

/**
 * Whether a name is behind a link. On Windows this checks the name itself, elsewhere the folder
 * that contains it.
 */
function isBehindLink(local: LocalMachine, name: string): boolean {
  const { fs, path } = local;
  return onWindows(local)
    ? !!fs.lstatSync(name, { throwIfNoEntry: false })?.isSymbolicLink()
    : fs.lstatSync(path.dirname(name)).isSymbolicLink();
}

/**
 * Whether a name may be used for access to the disk. It must lie in an allowed folder, if any are
 * set, and not behind a link. Also checks both names of a pair joined by "&&".
 */
export function validateFilename(name: string | null | undefined, debug = false): boolean {
  const { local } = platform;
  const refuse = (reason: string) => {
    if (debug) log(reason);
    return false;
  };
  if (debug) log("Validating", name);
  if (!local) return false;
  if (!name) return refuse("short filepath");
  if (name.includes("&&")) {
    const parts = name.split("&&");
    return parts.length === 2 && parts.every((part) => validateFilename(part, debug));
  }
  try {
    const path = inLocalForm(local, name);
    return isBehindLink(local, path) ? refuse(`Sym Link ${path}`) : isAllowed(local, path);
  } catch (error) {
    log("Existence problem", error);
    return false;
  }
}

/**
 * The folders of a list that may become allowed folders: not links, and not close to the root.
 * @public
 */
export function validateDirectories(folders: string[], listName = "", verbose = true): string[] {
  const { local } = platform;
  if (!local) return [];
  const { fs, path } = local;
  const isFolder = (name: string) => {
    try {
      return fs.lstatSync(name).isDirectory();
    } catch {
      return false;
    }
  };
  const passed = folders
    .map((folder) => path.normalize(inLocalForm(local, folder)))
    .map((folder) => (folder.endsWith(path.sep) ? folder.slice(0, -1) : folder))
    .filter((folder) => folder === "/tmp" || folder.split(path.sep).length > 2)
    .filter(isFolder)
    .map((folder) => (onWindows(local) ? filenameWindowsToUnix(folder) : folder));
  if (verbose) log(`Validating ${listName} directory list=${folders.join()}\n${passed.join()}`);
  return passed;
}

/** @public */
export function addFilterDirectories(folders: string[]): void {
  allowedFolders.push(...folders);
  log(" Using filesystemutils mode=", platform.environment, allowedFolders);
}
