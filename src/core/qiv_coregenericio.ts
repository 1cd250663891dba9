import { platform } from "#platform";
import type { Environment, LocalMachine } from "./platform/types.js";
import type { FileDialogRequest, PickedFile, ReadResult } from "./types.js";

/** Bytes that fill the whole buffer under them. */
export type Bytes = Uint8Array<ArrayBuffer>;

/** A path or web address, a file picked in a page, or the wish for a file dialog. */
export type RawTarget = string | PickedFile | FileDialogRequest;

/** A file read from its start, unpacked on the way when its name ends in ".gz". */
export interface OpenedFile {
  /** The name under which the file was found. */
  readonly filename: string;
  /**
   * No more bytes than this can still come: exact for plain files, the most that packing can hide
   * in packed ones, Infinity where a server doesn't tell. Hold sizes from a header against it
   * before allocating.
   */
  readonly remaining: number;
  /** Fills the view with the next bytes and says how many came: fewer only where the file ends. */
  readInto(target: Uint8Array): Promise<number>;
  /** The next bytes, at most `count`: fewer only where the file ends. */
  read(count: number): Promise<Bytes>;
  /** All bytes that are left. */
  readRest(): Promise<Bytes>;
  close(): Promise<void>;
}

export function getmode(): Environment {
  return platform.environment;
}
export const getenvironment = getmode;

export function getfsmodule(): LocalMachine["fs"] | null {
  return platform.local?.fs ?? null;
}
export function getpathmodule(): LocalMachine["path"] | null {
  return platform.local?.path ?? null;
}
export function getosmodule(): LocalMachine["os"] | null {
  return platform.local?.os ?? null;
}
export function getchildprocessmodule(): LocalMachine["child_process"] | null {
  return platform.local?.child_process ?? null;
}
export function getfilematchmodule(): LocalMachine["filematch"] | null {
  return platform.local?.filematch ?? null;
}
export function getcolorsmodule(): LocalMachine["termcolors"] | null {
  return platform.local?.termcolors ?? null;
}
export function getimagepath(): string {
  return platform.imagepath();
}

export function openbinarydata(_target: RawTarget): Promise<OpenedFile> {
  throw new Error("not built yet");
}
export function readtextdata(_target: RawTarget): Promise<ReadResult<string>> {
  throw new Error("not built yet");
}
export function readbinarydata(_target: RawTarget): Promise<ReadResult<Bytes>> {
  throw new Error("not built yet");
}
/** The token goes to `https` addresses only; `realname` is the file's name where the address has none. */
export function readtextdatafromurl(
  _address: string,
  _token = "",
  _realname = "",
): Promise<ReadResult<string>> {
  throw new Error("not built yet");
}
export function readbinarydatafromurl(
  _address: string,
  _token = "",
  _realname = "",
): Promise<ReadResult<Bytes>> {
  throw new Error("not built yet");
}
export function writetextdata(_target: RawTarget, _text: string): Promise<string> {
  throw new Error("not built yet");
}
export function writebinarydata(_target: RawTarget, _bytes: Uint8Array): Promise<string> {
  throw new Error("not built yet");
}

/** Whether bytes under this name are packed with gzip. */
export function iscompressed(_target: RawTarget): boolean {
  throw new Error("not built yet");
}
/** Base64 text of the bytes, packed with gzip unless `dogzip` is false. */
export function tozbase64(_bytes: Uint8Array, _dogzip = true): string {
  throw new Error("not built yet");
}
export function fromzbase64(_text: string, _dogzip = true): Bytes {
  throw new Error("not built yet");
}
/** One byte a character; `donifti` makes the text a header extension of its own. */
export function string2binary(_text: string, _donifti = false): Bytes {
  throw new Error("not built yet");
}
export function binary2string(_bytes: Uint8Array, _donifti = false): string {
  throw new Error("not built yet");
}
/** A JSON text that means the same and needs only one byte a character. */
export function escapeJSON(_json: string): string {
  throw new Error("not built yet");
}
export function dataURLToBlob(_url: string): Blob {
  throw new Error("not built yet");
}
export function inIOS(): boolean {
  throw new Error("not built yet");
}
