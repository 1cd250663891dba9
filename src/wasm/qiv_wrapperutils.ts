/** Starts the processing library, and carries data objects into and out of its memory. */
import { platform } from "#platform";
import { initialize as loadLibrary } from "../../dovozavadi/loader.js";
import * as genericio from "../core/qiv_genericio.js";
import {
  map_array_to_string,
  packStructure,
  unpackStructureAndDelete,
} from "../core/qiv_wasmutils.js";
import type { LibraryModule, VoxelArray } from "../core/types.js";
import {
  createComboTransformation,
  createGridTransformation,
  createLinearTransformation,
} from "../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../dataobjects/qivweb_basetransformation.js";
import { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";

/** Starts a library from its bytes; a promise that comes back tells of failures. */
type LibraryLoader = (
  done: (library: LibraryModule) => void,
  filename: string,
  bytes: BufferSource,
) => Promise<unknown> | void;

/** What a pack script defines as `qivarawasmpack`. */
export interface LibraryPack {
  /** The library; in the script itself gzip-compressed and coded in Base64. */
  binary?: string | BufferSource;
  date: string;
  filename: string;
  initialize: LibraryLoader;
}

declare global {
  var qivarawasmpack: LibraryPack | undefined;
}

/** The name of the library's code format, for messages. */
export const codeFormat = "WebAssembly";

/** Where the library may lie, seen from the folder of this code. */
const libraryPlaces = [
  "dovozavadi.wasm",
  "../lib/dovozavadi.wasm",
  "../dovozavadi.wasm",
  "../../build/wasm/dovozavadi.wasm",
];

function load(
  loader: LibraryLoader,
  filename: string,
  bytes: BufferSource,
): Promise<LibraryModule> {
  return new Promise((resolve, reject) => {
    Promise.resolve(loader(resolve, filename, bytes)).catch(reject);
  });
}

/** Only in the current folder: the name may come from anywhere. */
function openLogFile(name: string): ((text: string) => void) | null {
  const { fs, path } = platform.local!;
  if (path.basename(name) !== name) return null;
  const file = path.resolve(name);
  try {
    fs.writeFileSync(file, "");
  } catch {
    return null;
  }
  return (text) => fs.appendFileSync(file, `${text}\n`);
}

async function initialize_wasm_node(): Promise<LibraryModule> {
  const { fs, path } = platform.local!;
  const places = libraryPlaces.map((place) => path.resolve(import.meta.dirname, place));
  const place = places.find((candidate) => fs.existsSync(candidate));
  if (!place) throw new Error(`Can not find dovozavadi.wasm in ${places.at(-1)}`);
  console.log(`.... Reading ${codeFormat} binary from dname= ${place}`);
  const library = await load(loadLibrary, place, fs.readFileSync(place));
  library.openLog = openLogFile;
  return library;
}

/** A background worker has no page to wait for. */
function pageHasLoaded(): Promise<void> {
  if (typeof document === "undefined" || document.readyState === "complete") {
    return Promise.resolve();
  }
  return new Promise((resolve) => window.addEventListener("load", () => resolve(), { once: true }));
}

async function initializePack(pack: LibraryPack): Promise<LibraryModule> {
  const { binary, filename, date } = pack;
  if (!binary) throw new Error("No binary in obj");
  const bytes = typeof binary === "string" ? genericio.fromzbase64(binary) : binary;
  const library = await load(pack.initialize, filename, bytes);
  library.qivdate = date;
  return library;
}

/**
 * Starts the library: from the pack that a background worker hands over, else in a page from the
 * pack script's global, and on the command side from the file beside the code.
 */
export async function initialize_wasm(pack?: LibraryPack | null): Promise<LibraryModule> {
  if (platform.environment === "node") return initialize_wasm_node();
  if (pack) return initializePack(pack);
  await pageHasLoaded();
  if (!globalThis.qivarawasmpack) {
    throw new Error("The page has not loaded the pack script of the processing library.");
  }
  return initializePack(globalThis.qivarawasmpack);
}

/** Numbers of one kind, or a plain list. */
export type NumberList = VoxelArray | number[];

/** What can be packed as a block; a number is the address of a block that the caller packed. */
export type BlockInput =
  QivWebImage | QivWebMatrix | QivWebBaseTransformation | NumberList | number;

/** Packs an input and gives the block's address. Lists of numbers become vectors. */
export function serializeObject(library: LibraryModule, input: BlockInput, tag: string): number {
  if (typeof input === "number") return input;
  if (input instanceof QivWebDataObject) return input.serializeWasm(library) as number;
  const data = Array.isArray(input) ? Float32Array.from(input) : input;
  if (!ArrayBuffer.isView(data) || (tag !== "Matrix" && tag !== "Vector")) {
    throw new Error(`A ${tag} is needed here.`);
  }
  return packStructure(library, data, [data.length]);
}

function createResult(tag: string): QivWebImage | QivWebMatrix | QivWebBaseTransformation | null {
  switch (tag) {
    case "Matrix":
    case "Vector":
      return new QivWebMatrix();
    case "qivImage":
    case "image":
    case "Image":
      return new QivWebImage();
    case "qivComboTransformation":
      return createComboTransformation();
    case "qivGridTransformation":
      return createGridTransformation();
    case "qivLinearTransformation":
      return createLinearTransformation(2);
    default:
      return null;
  }
}

/** The library's numbers of failures, as in dovozavadi/assembly/base/failure.ts. */
export const failureCodes = {
  /** The images to register show nothing by which they could be laid on each other. */
  nothingInCommon: 1,
};

/** The library could not do what it was asked for, and says why if it knows. */
export class LibraryError extends Error {
  /** One of `failureCodes`, or 0. */
  readonly code: number;

  constructor({ failure, failureCode = 0 }: LibraryModule) {
    super(
      failure ||
        `Bad output from calling ${codeFormat} function. Perhaps this function is not available.`,
    );
    this.code = failureCode;
  }
}

/**
 * Makes the object that a block holds and frees the block. An image takes its header from `like`.
 * A block under an unknown tag stays the caller's, who gets 0.
 */
export function deserializeAndDeleteObject(
  library: LibraryModule,
  address: number,
  tag: string,
  like: unknown = 0,
): QivWebDataObject | string | 0 {
  if (address === 0) throw new LibraryError(library);
  if (tag === "String") {
    const { data_array } = unpackStructureAndDelete(library, address);
    if (data_array === 0) throw new LibraryError(library);
    return map_array_to_string(data_array);
  }
  const result = createResult(tag);
  if (!result) return 0;
  const reference = like instanceof QivWebDataObject ? like : 0;
  if (!result.deserializeWasmAndDelete(library, address, reference))
    throw new LibraryError(library);
  return result;
}
