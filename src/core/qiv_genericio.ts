import * as coregenericio from "./qiv_coregenericio.js";
import type { Bytes, OpenedFile } from "./qiv_coregenericio.js";
import type { FileDialogRequest, JsonRecord, PickedFile, ReadResult } from "./types.js";

export type { Bytes, OpenedFile } from "./qiv_coregenericio.js";
export {
  binary2string,
  dataURLToBlob,
  escapeJSON,
  fromzbase64,
  getchildprocessmodule,
  getcolorsmodule,
  getenvironment,
  getfilematchmodule,
  getfsmodule,
  getimagepath,
  getmode,
  getosmodule,
  getpathmodule,
  inIOS,
  iscompressed,
  readbinarydatafromurl,
  readtextdatafromurl,
  string2binary,
  tozbase64,
} from "./qiv_coregenericio.js";

/** A file picked at a cloud drive, or a place picked there for a new one. */
export interface CloudPick extends PickedFile {
  url: string;
  id: string;
  mimeType: string;
  sourcetype: string;
  /** Reads the file, given `binary`; or writes to the place, given the data and `binary`. */
  responseFunction(
    pick: CloudPick,
    ...request: [binary: boolean] | [data: string | Uint8Array, binary: boolean]
  ): Promise<ReadResult<string | Bytes> | string>;
}

/** Everything that can be read or written: see `read` and `write`. */
export type FileHandle = string | PickedFile | FileDialogRequest | CloudPick;

export interface FileStats {
  /** Bytes. */
  size: number;
  atimeMs: number;
  birthtimeMs: number;
  mtimeMs: number;
}

/** A remote file source. While one is set, plain names and the file operations go there. */
export interface ServerClient {
  downloadFile(name: string, binary: boolean): Promise<ReadResult<string | Bytes>>;
  uploadFile(name: string, data: string | Uint8Array, binary: boolean): Promise<string>;
  getFileSize(name: string): Promise<number>;
  getFileStats(name: string): Promise<FileStats>;
  isDirectory(name: string): Promise<boolean>;
  getMatchingFiles(pattern: string): Promise<string[]>;
  makeDirectory(name: string): Promise<unknown>;
  deleteDirectory(name: string): Promise<unknown>;
  /** Source and destination, joined by "&&". */
  moveDirectory(pair: string): Promise<unknown>;
  copyFile(pair: string): Promise<unknown>;
  runModule?(
    name: string,
    params: JsonRecord,
    progress?: (text: string) => void,
    debug?: boolean,
  ): Promise<ModuleResult>;
}

export interface ModuleResult {
  output: unknown;
  log: string;
}

export function setFileServerObject(_client: ServerClient | null): void {
  throw new Error("not built yet");
}
export function getFileServerObject(): ServerClient | null {
  throw new Error("not built yet");
}

export function read(handle: FileHandle, binary?: false): Promise<ReadResult<string>>;
export function read(handle: FileHandle, binary: true): Promise<ReadResult<Bytes>>;
export function read(_handle: FileHandle, _binary = false): Promise<ReadResult<string | Bytes>> {
  throw new Error("not built yet");
}
/** Opens a file of bytes to be read in pieces: for files that would not fit twice into memory. */
export function open(handle: FileHandle): Promise<OpenedFile> {
  return coregenericio.openbinarydata(handle);
}
/** Reads a JSON document of the kind that its `qivformat` names. */
export function readJSON(
  _handle: FileHandle,
  _qivformat: string,
): Promise<{ data: JsonRecord; filename: FileHandle }> {
  throw new Error("not built yet");
}
/** Answers with a message for the user. */
export function write(handle: FileHandle, text: string, binary?: false): Promise<string>;
export function write(handle: FileHandle, bytes: Uint8Array, binary: true): Promise<string>;
export function write(
  _handle: FileHandle,
  _data: string | Uint8Array,
  _binary = false,
): Promise<string> {
  throw new Error("not built yet");
}
/** Whether saving is a download, which reports no name. */
export function isSaveDownload(): boolean {
  throw new Error("not built yet");
}

/** The name under which a loaded file is shown. */
export function getFixedLoadFileName(_handle: FileHandle | null | undefined): string {
  throw new Error("not built yet");
}
/** The handle, or the replacement when the handle names no file. */
export function getFixedSaveFileName(
  _handle: FileHandle | object | null | undefined,
  _replacement: string,
): FileHandle {
  throw new Error("not built yet");
}

/** The `internal` forms of these four write "/" whatever the machine. */
export function getBaseName(_name: string, _internal = false): string {
  throw new Error("not built yet");
}
export function getDirectoryName(_name: string, _internal = false): string {
  throw new Error("not built yet");
}
export function getNormalizedFilename(_name: string, _root = "", _internal = false): string {
  throw new Error("not built yet");
}
export function joinFilenames(_first: string, _second: string, _internal = false): string {
  throw new Error("not built yet");
}
export function getPathSeparator(): string {
  throw new Error("not built yet");
}

export function getFileSize(_name: string): Promise<number> {
  throw new Error("not built yet");
}
export function getFileStats(_name: string): Promise<FileStats> {
  throw new Error("not built yet");
}
export function isDirectory(_name: string): Promise<boolean> {
  throw new Error("not built yet");
}
/** Existing names, sorted. Put folder names through `escapePattern` first. */
export function getMatchingFiles(_pattern: string): Promise<string[]> {
  throw new Error("not built yet");
}
/** A pattern that matches exactly this name. */
export function escapePattern(_name: string): string {
  throw new Error("not built yet");
}
/** False when something stands there already. */
export function makeDirectory(_name: string): Promise<unknown> {
  throw new Error("not built yet");
}
export function deleteDirectory(_name: string): Promise<unknown> {
  throw new Error("not built yet");
}
/** Moves one file; `pair` is source and destination joined by "&&". */
export function moveDirectory(_pair: string): Promise<unknown> {
  throw new Error("not built yet");
}
export function copyFile(_pair: string): Promise<unknown> {
  throw new Error("not built yet");
}
/** Converts DICOM files on the file server; `output` is the folder of the images. */
export function runFileConversion(_params: JsonRecord): Promise<ModuleResult> {
  throw new Error("not built yet");
}
/** SHA-256 of the unpacked bytes; false where no file can be reached by name. */
export function makeFileChecksum(
  _name: string,
): Promise<{ output: { hash: string; filename: string } } | false> {
  throw new Error("not built yet");
}
