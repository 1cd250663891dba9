import { reasonText } from "./reasontext.js";
import { takeWithPauses } from "./steps.js";
import { platform } from "#platform";
import { openBlob } from "./blobfiles.js";
import { publicName, splitAccount, withoutName } from "./filenames.js";
import { openLocalFile, writeLocalFile } from "./localfiles.js";
import type { OpenedFile } from "./openedfile.js";
import type { Environment, LocalMachine } from "./platform/types.js";
import type { Bytes, FileDialogRequest, PickedFile, ReadResult } from "./types.js";

export * from "./encodings.js";

/**
 * Something to read or write: a path or web address, a file picked in a page, or a request for a
 * file dialog.
 */
export type RawTarget = string | PickedFile | FileDialogRequest;

// These functions are for scripts. The program itself uses `platform`.

/** @public */
export function getmode(): Environment {
  return platform.environment;
}
/** @public */
export const getenvironment = getmode;

/** @public */
export function getfsmodule(): LocalMachine["fs"] | null {
  return platform.local?.fs ?? null;
}
/** @public */
export function getpathmodule(): LocalMachine["path"] | null {
  return platform.local?.path ?? null;
}
/** @public */
export function getosmodule(): LocalMachine["os"] | null {
  return platform.local?.os ?? null;
}
/** @public */
export function getchildprocessmodule(): LocalMachine["child_process"] | null {
  return platform.local?.child_process ?? null;
}
/** @public */
export function getfilematchmodule(): LocalMachine["filematch"] | null {
  return platform.local?.filematch ?? null;
}
/** @public */
export function getremovetreemodule(): LocalMachine["removetree"] | null {
  return platform.local?.removetree ?? null;
}
/** @public */
export function getcolorsmodule(): LocalMachine["termcolors"] | null {
  return platform.local?.termcolors ?? null;
}

let imagepath: string | null = null;

/**
 * Sets the folder of the images that come with the system, for programs that can't find it
 * themselves.
 */
export function setImagePath(path: string): void {
  imagepath = path;
}

/** The folder of the images that come with the system, as a path or an address. */
export function getimagepath(): string {
  return imagepath ?? platform.imagepath();
}

let pageAddress: string | null = null;

/**
 * Sets the address to which relative addresses refer. Background workers need this, as their own
 * address is another one.
 */
export function setPageAddress(address: string): void {
  pageAddress = address;
}

export function getPageAddress(): string {
  return pageAddress ?? globalThis.location.href;
}

export function inIOS(): boolean {
  return /iPhone|iPod|iPad/.test(globalThis.navigator?.platform ?? "");
}

/**
 * A copy that the file functions of every runtime accept.
 * @public
 */
export function createBuffer(bytes: ArrayLike<number> | null): Bytes | null {
  return bytes && Uint8Array.from(bytes);
}

/** Whether bytes under this name are packed with gzip. */
export function iscompressed(target: string | { name?: string } | null | undefined): boolean {
  if (!target) return false;
  const name = typeof target === "string" ? target : target.name;
  return !name || name.split(".").at(-1) === "gz";
}

function nothingNamed(): Error {
  return new Error("no filename/url specified");
}

/**
 * The user's choice in a dialog. After a cancelled dialog this never resolves, so that nothing
 * further happens and no error is shown.
 */
async function chosen(dialog: Promise<string | null | undefined>): Promise<string> {
  return (await dialog) || new Promise<never>(() => {});
}

/** The name of a target. If it is a request for a dialog, waits for the user's choice. */
async function nameOf(target: RawTarget, dialog: "open" | "save"): Promise<string> {
  if (typeof target === "string") return target;
  if (!("filename" in target)) return target.path ?? target.name;
  return platform.dialogs ? chosen(platform.dialogs[dialog](target)) : target.filename;
}

/** Opens a file to read it in pieces. Unpacks files with names in ".gz" on the way. */
export function openBinaryData(target: RawTarget): Promise<OpenedFile> {
  return openTarget(target, true);
}

export async function readbinarydata(target: RawTarget): Promise<ReadResult<Bytes>> {
  return readWhole(await openTarget(target, true));
}

export async function readtextdata(target: RawTarget): Promise<ReadResult<string>> {
  return asText(await readTextBytes(target));
}

/** Reads the bytes of a text that may be too long for one string. */
export async function readTextBytes(target: RawTarget): Promise<ReadResult<Bytes>> {
  return readWhole(await openTarget(target, false));
}

/**
 * Reads bytes from an address. `token` is only sent to `https` addresses. `realname` is the file's
 * name, if the address doesn't tell it.
 */
export async function readbinarydatafromurl(
  address: string,
  token = "",
  realname = "",
): Promise<ReadResult<Bytes>> {
  return readWhole(await openAddress(address, true, token, realname));
}

export async function readtextdatafromurl(
  address: string,
  token = "",
  realname = "",
): Promise<ReadResult<string>> {
  return asText(await readWhole(await openAddress(address, false, token, realname)));
}

async function readWhole(file: OpenedFile): Promise<ReadResult<Bytes>> {
  try {
    return { data: await file.readRest(), filename: file.filename };
  } finally {
    await file.close();
  }
}

function asText({ data, filename }: ReadResult<Bytes>): ReadResult<string> {
  return { data: new TextDecoder().decode(data), filename };
}

async function openTarget(target: RawTarget, binary: boolean): Promise<OpenedFile> {
  const { local } = platform;
  if (!target) throw nothingNamed();
  const pathOnDisk = local && (target as PickedFile).path;
  if (target instanceof File && !pathOnDisk) {
    return openBlob(target, target.name, binary && iscompressed(target) && platform.codec);
  }
  const name = await nameOf(target, "open");
  if (!name) throw nothingNamed();
  if (name.startsWith("http") || !local) return openAddress(name, binary);

  const path = local.locate(name);
  if (!binary) return openLocalFile(local, path, false, (reason) => reason);
  const explain = (reason: unknown) => {
    const message = ` failed to read binary data error=${reasonText(reason)}`;
    console.log(message);
    return new Error(message, { cause: reason });
  };
  return openLocalFile(local, path, iscompressed(path), explain);
}

async function openAddress(
  address: string,
  binary: boolean,
  token = "",
  realname = "",
): Promise<OpenedFile> {
  const { source: named, authorization } = splitAccount(withoutName(address));
  // Over http, others could read the token.
  const mayTell = token && /^https:/i.test(address);
  const Authorization = mayTell ? `Bearer ${token}` : authorization;
  const headers = Authorization ? { Authorization } : undefined;
  const shown = publicName(address);
  const source = pageAddress ? new URL(named, pageAddress) : named;
  const unreachable = (cause: unknown) => {
    throw new Error(`Failed to get url=${shown}`, { cause });
  };
  const response = await fetch(source, { headers }).catch(unreachable);
  if (response.status !== 200) throw new Error(`failed to read ${shown}`);
  const content = await response.blob().catch(unreachable);
  const name = realname || shown;
  // Some servers have already unpacked the file.
  const packed = binary && iscompressed(name) && (await startsLikeGzip(content));
  return openBlob(content, name, packed && platform.codec);
}

async function startsLikeGzip(content: Blob): Promise<boolean> {
  const [first, second] = new Uint8Array(await content.slice(0, 2).arrayBuffer());
  return first === 0x1f && second === 0x8b;
}

/**
 * Writes a text, which may come in pieces, and gives the file's path. Texts are never packed,
 * whatever the name.
 */
export async function writetextdata(target: RawTarget, text: string | string[]): Promise<string> {
  const { local } = platform;
  const path = await nameToWrite(target);
  if (!local) return offerDownload(await collectTexts([text].flat()), path);
  try {
    await writeLocalFile(local, path, text);
    return path;
  } catch (cause) {
    throw new Error(`Failed to save in ${path} ${reasonText(cause)}`, { cause });
  }
}

/**
 * Writes bytes, which may come in several arrays. Packs them for names in ".gz". Gives the file's
 * name and its size on the disk.
 */
export async function writebinarydata(
  target: RawTarget,
  bytes: Uint8Array | Uint8Array[],
): Promise<string> {
  const { local } = platform;
  const path = await nameToWrite(target);
  const packed = iscompressed(path);
  const pieces = [bytes].flat();
  if (!local) return offerDownload(await collectBytes(pieces, packed), path);
  try {
    await writeLocalFile(local, path, pieces, packed);
    const { size } = await local.fs.promises.stat(path);
    return `saved in ${path} (file size=${size} ${packed})`;
  } catch (cause) {
    throw new Error(`failed to save : ${reasonText(cause)}`, { cause });
  }
}

async function nameToWrite(target: RawTarget): Promise<string> {
  const name = target && (await nameOf(target, "save"));
  if (!name) throw nothingNamed();
  return name;
}

const plainType = { type: "application/octet-stream" };

/** Copies of this size don't block a page. Browsers also take at most 2 GB at once. */
const pieceSize = 2 ** 23;

function* copiesOf(arrays: Uint8Array[]): Generator<Bytes> {
  for (const bytes of arrays) {
    for (let start = 0; start < bytes.length; start += pieceSize) {
      yield bytes.slice(start, start + pieceSize) as Bytes;
    }
  }
}

const noRoom =
  "The browser has no room for such a large file. Try again in a window that isn't private.";

/**
 * Makes a copy outside the page's own memory. When such data fill the browser's memory, it moves
 * them to the disk, and loses what comes too fast. Only reading the copy shows whether it is
 * complete.
 */
async function keepOutside(pieces: Bytes[]): Promise<Blob> {
  const [pause, mostAttempts] = [100, 100];
  for (let attempt = 1; ; attempt++) {
    const kept = new Blob(pieces);
    try {
      await kept.slice(-1).arrayBuffer();
      return kept;
    } catch (cause) {
      if (attempt === mostAttempts) throw new Error(noRoom, { cause });
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}

/** Turns texts into bytes without blocking the page. */
async function collectTexts(texts: string[]): Promise<Blob> {
  const coded = function* () {
    const parts: Blob[] = [];
    for (const text of texts) {
      parts.push(new Blob([text]));
      yield;
    }
    return new Blob(parts, plainType);
  };
  return takeWithPauses(coded());
}

/**
 * Collects bytes outside the page's own memory, packed if `packed` is set, without blocking the
 * page.
 */
export async function collectBytes(arrays: Uint8Array[], packed: boolean): Promise<Blob> {
  const parts: Blob[] = [];
  let pieces: Bytes[] = [];
  let size = 0;
  for await (const piece of packed ? platform.codec.gzip(copiesOf(arrays)) : copiesOf(arrays)) {
    pieces.push(piece);
    size += piece.length;
    if (size < pieceSize) continue;
    parts.push(await keepOutside(pieces));
    [pieces, size] = [[], 0];
    // Only a timer gives the page time to draw.
    await new Promise((resolve) => setTimeout(resolve));
  }
  parts.push(await keepOutside(pieces));
  return new Blob(parts, packed ? { type: "application/gzip" } : plainType);
}

/** Offers a download. Returns no name, as the browser doesn't tell where the user saves it. */
function offerDownload(content: Blob, filename: string): string {
  const { filedownload } = platform;
  if (!filedownload) throw new Error(`Failed to save in ${filename}: no page to save from`);
  filedownload(content, filename);
  return "";
}
