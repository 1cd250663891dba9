/** Starts the processing library, and passes data objects into and out of its memory. */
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

/** Starts a library from its bytes. If it returns a promise, this reports failures. */
type LibraryLoader = (
  done: (library: LibraryModule) => void,
  filename: string,
  bytes: BufferSource,
) => Promise<unknown> | void;

/** The global `qivarawasmpack`, which a pack script defines. */
export interface LibraryPack {
  /** The library's bytes. In the script they are packed with gzip and encoded in Base64. */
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

/** The possible places of the library, relative to the folder of this code. */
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

/** Opens a log file, but only in the current folder, as the name may come from anywhere. */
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

/** Waits until the page has loaded. Background workers have no page and don't wait. */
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
 * Starts the library. A background worker gets it as `pack`, a page finds it in the pack script's
 * global, and the command line reads it from the file beside the code.
 */
export async function initialize_wasm(pack?: LibraryPack | null): Promise<LibraryModule> {
  if (platform.environment === "node") return initialize_wasm_node();
  if (pack) return initializePack(pack);
  await pageHasLoaded();
  if (!globalThis.qivarawasmpack) {
    throw new Error("The page has not loaded the processing library's pack script.");
  }
  return initializePack(globalThis.qivarawasmpack);
}

/** A typed array or a list of numbers. */
export type NumberList = VoxelArray | number[];

/**
 * Inputs that can be packed as a block. A number is the address of a block that the caller has
 * packed.
 */
export type BlockInput =
  QivWebImage | QivWebMatrix | QivWebBaseTransformation | NumberList | number;

/** Packs an input and returns the block's address. Lists of numbers become vectors. */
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

/** The library's codes of failures; see dovozavadi/assembly/base/failure.ts. */
export const failureCodes = {
  /** The images to register have too little in common. */
  nothingInCommon: 1,
};

/** A failure of the library, with its reason if there is one. */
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
 * Unpacks a block into an object and frees the block. An image takes its header from `like`. If the
 * tag is unknown, the block is not freed and the result is 0.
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
