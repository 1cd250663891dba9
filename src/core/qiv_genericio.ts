import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { joinBytes } from "./bytes.js";
import * as coregenericio from "./qiv_coregenericio.js";
import type { OpenedFile } from "./openedfile.js";
import type { ModuleResult, ServerClient } from "./serverclient.js";
import { openBlob } from "./blobfiles.js";
import { getFixedLoadFileName } from "./filenames.js";
import { getFileServerObject, isSaveDownload } from "./fileoperations.js";
import type { Bytes, CloudPick, FileContent, FileHandle, JsonRecord, ReadResult } from "./types.js";

export * from "./filenames.js";
export * from "./fileoperations.js";
export type { OpenedFile } from "./openedfile.js";
export type { FileStats, ModuleResult, ServerClient } from "./serverclient.js";
export type { Bytes, CloudPick, FileHandle } from "./types.js";
export {
  binary2string,
  createBuffer,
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
  getPageAddress,
  getpathmodule,
  inIOS,
  iscompressed,
  readbinarydatafromurl,
  readtextdatafromurl,
  setImagePath,
  setPageAddress,
  string2binary,
  tozbase64,
} from "./qiv_coregenericio.js";

type Content = string | Bytes;
const checksumPiece = 2 ** 20;

function isCloudPick(handle: FileHandle): handle is CloudPick {
  return typeof handle === "object" && handle !== null && "responseFunction" in handle;
}

/** The remote source for a plain name, if one is set. */
function serverFor(handle: FileHandle): { server: ServerClient; name: string } | null {
  const server = getFileServerObject();
  const isPlainName = typeof handle === "string" && !handle.startsWith("http");
  return server && isPlainName ? { server, name: handle } : null;
}

async function readRemotely(
  handle: FileHandle,
  binary: boolean,
): Promise<ReadResult<Content> | null> {
  const remote = serverFor(handle);
  if (remote) return remote.server.downloadFile(remote.name, binary);
  if (!isCloudPick(handle)) return null;
  return handle.responseFunction(handle, binary) as Promise<ReadResult<Content>>;
}

/**
 * Reads a whole file as text, or with `binary` as bytes. Files with names in ".gz" are unpacked.
 */
export function read(handle: FileHandle, binary?: false): Promise<ReadResult<string>>;
export function read(handle: FileHandle, binary: true): Promise<ReadResult<Bytes>>;
export async function read(handle: FileHandle, binary = false): Promise<ReadResult<Content>> {
  const found = await readRemotely(handle, binary);
  if (found) return found;
  return binary ? coregenericio.readbinarydata(handle) : coregenericio.readtextdata(handle);
}

/** Reads the bytes of a text that may be too long for one string; see `parsePieces`. */
export async function readTextBytes(handle: FileHandle): Promise<ReadResult<Bytes>> {
  const found = await readRemotely(handle, true);
  return (found as ReadResult<Bytes> | null) ?? coregenericio.readTextBytes(handle);
}

/**
 * Opens a file to read it in pieces, when it would not fit into memory twice. Read the header
 * first, then the rest straight into its place. Close the file in `finally`.
 */
export async function open(handle: FileHandle): Promise<OpenedFile> {
  const remote = serverFor(handle);
  if (remote?.server.openFile) return remote.server.openFile(remote.name);
  const found = await readRemotely(handle, true);
  if (!found) return coregenericio.openBinaryData(handle);
  return openBlob(new Blob([found.data]), found.filename, false);
}

/** Reads a JSON document and checks that its `qivformat` is the wanted one. */
export async function readJSON(
  handle: FileHandle,
  qivformat: string,
): Promise<{ data: JsonRecord; filename: FileHandle }> {
  const { data: text } = await read(handle);
  const name = typeof handle === "string" ? handle : getFixedLoadFileName(handle);
  let document: JsonRecord | null;
  try {
    document = JSON.parse(text);
  } catch (cause) {
    const hint = "is not a valid JSON File --pick something with a .json extension";
    throw new Error(`${name} ${hint}`, { cause });
  }
  if (document?.qivformat !== qivformat) {
    throw new Error(`Bad JSON File ${name} element qivformat does not equal ${qivformat}`);
  }
  return { data: document, filename: handle };
}

/**
 * Writes a text or bytes. Long texts and large images may come in pieces. Bytes are packed for
 * names in ".gz". Gives a message for the user, which is empty for a download.
 */
export function write(handle: FileHandle, text: string | string[], binary?: false): Promise<string>;
export function write(
  handle: FileHandle,
  bytes: Uint8Array | Uint8Array[],
  binary: true,
): Promise<string>;
export async function write(
  handle: FileHandle,
  data: FileContent,
  binary = false,
): Promise<string> {
  const remote = serverFor(handle);
  if (remote) return remote.server.uploadFile(remote.name, data, binary);
  if (isCloudPick(handle)) {
    return handle.responseFunction(handle, inOnePiece(data), binary) as Promise<string>;
  }
  return binary
    ? coregenericio.writebinarydata(handle, data as Uint8Array | Uint8Array[])
    : coregenericio.writetextdata(handle, data as string | string[]);
}

/**
 * Joins data into one text or one array, as cloud drives require. They would upload the whole
 * buffer under an array.
 */
function inOnePiece(data: FileContent): string | Uint8Array {
  if (typeof data === "string") return data;
  if (Array.isArray(data)) {
    return typeof data[0] === "string" ? data.join("") : joinBytes(data as Uint8Array[]);
  }
  return data.length === data.buffer.byteLength ? data : new Uint8Array(data);
}

function fileServer(): Required<ServerClient> | null {
  const server = getFileServerObject();
  return server?.runModule ? (server as Required<ServerClient>) : null;
}

/** Converts DICOM files on the file server. `output` of the result is the folder of the images. */
export async function runFileConversion(params: JsonRecord): Promise<ModuleResult> {
  const server = fileServer();
  if (!server) throw new Error("No fileserver client defined");
  if (params.fileType !== "dicom") throw new Error("Error: unsupported file type");
  const result = await server.runModule("dicomconversion", params, console.log, true);
  console.log("Conversion done", result);
  return result;
}

export interface FileChecksum {
  output: { hash: string; filename: string };
}

/** The SHA-256 checksum of a file's unpacked bytes. False where files can't be read by name. */
export async function makeFileChecksum(name: string): Promise<FileChecksum | false> {
  const server = fileServer();
  if (server) return (await server.runModule("makechecksum", { url: name })) as FileChecksum;
  if (isSaveDownload()) {
    console.log("Cannot perform makeFileChecksum without a file server client.");
    return false;
  }
  // Callers start many files at once, so files are read in pieces.
  const digest = sha256.create();
  const file = await open(name);
  try {
    const piece = new Uint8Array(checksumPiece);
    for (let count = piece.length; count === piece.length;) {
      count = await file.readInto(piece);
      digest.update(piece.subarray(0, count));
    }
  } finally {
    await file.close();
  }
  return { output: { hash: bytesToHex(digest.digest()), filename: name } };
}
