import { platform } from "#platform";
import { liesIn, replaceFile } from "./localfiles.js";
import { escapeWildcards } from "./platform/filematch.js";
import type { LocalMachine } from "./platform/types.js";
import type { FileStats, ServerClient } from "./serverclient.js";

let client: ServerClient | null = null;

/**
 * Chooses where plain names and file operations go: to a remote file source, or with null to this
 * machine.
 */
export function setFileServerObject(server: ServerClient | null | undefined): void {
  client = server ?? null;
}

export function getFileServerObject(): ServerClient | null {
  return client;
}

/** Whether saving means a download. A download doesn't tell the name of the saved file. */
export function isSaveDownload(): boolean {
  return !platform.local && !client;
}

function machineFor(operation: string): LocalMachine {
  if (platform.local) return platform.local;
  throw new Error(`${operation} can not be  done in a  Browser`);
}

/**
 * Splits a pair of names at "&&". If a name itself contains "&&", or "&" beside it, the split is
 * not clear. That fails, since a wrong guess could write to another file.
 */
export function splitFilenames(pair: string): [source: string, destination: string] {
  const [source, destination, ...others] = pair.split("&&");
  const isClear = others.length === 0 && !pair.includes("&&&");
  if (source && destination && isClear) return [source, destination];
  throw new Error(`${pair} does not name one source and one destination`);
}

export async function getFileSize(name: string): Promise<number> {
  if (client) return client.getFileSize(name);
  return (await machineFor("getFileSize").fs.promises.stat(name)).size;
}

export async function getFileStats(name: string): Promise<FileStats> {
  console.log("get file stats");
  if (client) return client.getFileStats(name);
  if (!platform.local) throw new Error("getFileStats cannot be done in a Browser");
  return platform.local.fs.promises.lstat(name);
}

/** False for a link, even one to a folder. */
export async function isDirectory(name: string): Promise<boolean> {
  if (client) return client.isDirectory(name);
  return (await machineFor("isDirectory").fs.promises.lstat(name)).isDirectory();
}

/** Existing files that match a pattern, sorted. Pass folder names through `escapePattern` first. */
export async function getMatchingFiles(pattern: string): Promise<string[]> {
  if (client) return client.getMatchingFiles(pattern);
  return machineFor("getMatchingFiles").filematch(pattern);
}

/**
 * A pattern that matches exactly this name. Remote sources know no escapes, so for them it is the
 * name itself.
 */
export function escapePattern(name: string): string {
  return client ? name : escapeWildcards(name);
}

/** Makes a folder. False if the name already exists. */
export async function makeDirectory(name: string): Promise<unknown> {
  if (client) return client.makeDirectory(name);
  const { fs } = machineFor("makeDirectory");
  try {
    await fs.promises.mkdir(name);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

/**
 * Removes a folder with everything in it. Refuses to remove a drive, or a folder that contains the
 * user's home folder.
 */
export async function deleteDirectory(name: string): Promise<unknown> {
  if (!name.trim()) throw new Error("no folder to delete");
  if (client) return client.deleteDirectory(name);
  const local = machineFor("deleteDirectory");
  const { fs, path, os } = local;
  // A link with a separator at its end would be taken for the folder to which it leads.
  const place = path.resolve(name);
  if (!(await fs.promises.lstat(place)).isDirectory())
    throw new Error(`${name} is not a directory`);
  const folder = await fs.promises.realpath(place);
  const home = await fs.promises.realpath(os.homedir()).catch(() => os.homedir());
  if (folder === path.parse(folder).root || liesIn(local, folder, home)) {
    throw new Error(`${name} is a drive or contains your home folder, so it is not deleted.`);
  }
  await local.removetree(folder);
  return `removed ${name}`;
}

async function isSameFile({ fs }: LocalMachine, source: string, destination: string) {
  const stats = (name: string) => fs.promises.stat(name, { bigint: true });
  const [from, to] = await Promise.all([stats(source), stats(destination).catch(() => null)]);
  return from.dev === to?.dev && from.ino === to.ino;
}

/** Copies one file; `pair` is the source and the destination, joined by "&&". */
export async function copyFile(pair: string): Promise<unknown> {
  const [source, destination] = splitFilenames(pair);
  if (client) {
    try {
      return client.copyFile(pair);
    } catch (cause) {
      throw new Error("No copy file functionality", { cause });
    }
  }
  const local = machineFor("copyFile");
  if (await isSameFile(local, source, destination)) return;
  await replaceFile(local, destination, (beside) => local.fs.promises.copyFile(source, beside));
}

/** Moves one file, not a folder. `pair` is the source and the destination, joined by "&&". */
export async function moveDirectory(pair: string): Promise<unknown> {
  const [source, destination] = splitFilenames(pair);
  if (client) return client.moveDirectory(pair);
  const local = machineFor("moveDirectory");
  const { fs } = local;
  if (!(await fs.promises.lstat(source)).isFile()) {
    throw new Error(`${source} does not describe a file, cannot move it.`);
  }
  if (await isSameFile(local, source, destination)) return true;
  try {
    await fs.promises.rename(source, destination).catch(async (error) => {
      // Files can't be renamed from one drive to another.
      if (error.code !== "EXDEV") throw error;
      await copyFile(pair);
      await fs.promises.rm(source);
    });
  } catch (error) {
    console.log("Encountered an error trying to move file", source, error);
    throw error;
  }
  console.log("Move file operation successful");
  return true;
}
