/**
 * The wrapper of the processing library: starts it, and has a function for each of its entries. All
 * other code uses the library through this file.
 */
import { buildSettings } from "../core/buildsettings.js";
import type { LibraryModule } from "../core/types.js";
import { refineSpacing } from "../dataobjects/imageorientation.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
import { entries, type Entry } from "./entries.js";
import { callEntry, type EntryFunction } from "./entrycall.js";
import {
  callForRows,
  callInGroups,
  callOnOneVolume,
  callOnSomeVoxels,
  cropEachVolume,
  isSeries,
  isTooLongForOneCall,
} from "./framegroups.js";
import { codeFormat, initialize_wasm, type LibraryPack } from "./qiv_wrapperutils.js";

let library: LibraryModule | 0 = 0;
let pendingStart: Promise<LibraryModule> | 0 = 0;

async function start(pack?: LibraryPack | null): Promise<LibraryModule> {
  const started = await initialize_wasm(pack);
  library = started;
  const date = started.qivdate ? `(${started.qivdate})` : "";
  const memory = ` (memory size=${started.memory.buffer.byteLength / 2 ** 20} MB)`;
  if (started.call("uses_gpl")) {
    const { pluginSources } = buildSettings;
    const plugin = pluginSources ? `has GPL plugin. See ${pluginSources}` : "has GPL plugin";
    console.log(`++++ ${codeFormat} code loaded ${date}${memory}, (${plugin})`);
  } else {
    console.log(`++++ ${codeFormat} code ${date}${memory}`);
  }
  return started;
}

/** Starts the library. Further calls return the same promise, even if the start fails. */
function initialize(pack?: LibraryPack | null): Promise<LibraryModule> {
  pendingStart ||= start(pack);
  return pendingStart;
}

/** Starts the library again, with new memory. */
function reinitialize(): Promise<LibraryModule> {
  if (library) {
    library.call("delete_all_memory");
    library = 0;
    pendingStart = 0;
  }
  return initialize();
}

/** The library; 0 if it has not started. */
function get_module(): LibraryModule | 0 {
  return library;
}

/** The version that is noted in results. */
function get_date(): string {
  return "03/20/2019";
}

/** The range of intensities that `normalizeImageWASM` would use for the whole series. */
function findRange(library: LibraryModule, series: QivWebImage, parameters: unknown): object {
  const signature = ["String", "qivImage", "ParamObj", "debug"] as const;
  const inputs = [series, parameters];
  return JSON.parse(callEntry(library, "findRangeWASM", signature, inputs) as string) as object;
}

/** Gives an optional mask as an image, even if the caller has passed the address of a block. */
function readMask(library: LibraryModule, mask: QivWebImage | number): QivWebImage | 0 {
  if (typeof mask !== "number" || mask === 0) return mask;
  const image = new QivWebImage();
  if (!image.deserializeWasm(library, mask)) throw new Error("The mask is not an image.");
  return image;
}

/**
 * Calls an entry for parts of a series, as the whole series would fill the library's memory. Null
 * if the entry can't work on parts.
 */
function callInParts(
  library: LibraryModule,
  name: string,
  { series: treatment, signature }: Entry,
  series: QivWebImage,
  others: unknown[],
): unknown {
  const callWith = (...given: unknown[]) => callEntry(library, name, signature, given);
  const callOn = (address: number) => callWith(address, ...others);
  /** Calls the entry and returns the address of the result's block. */
  const callForBlock = (...given: unknown[]) => {
    const [, ...inputs] = signature;
    return callEntry(library, name, ["Block", ...inputs], given) as number;
  };
  switch (treatment) {
    case "volumewise":
      return callInGroups(library, series, (address) => callForBlock(address, ...others));
    case "ranged": {
      const [parameters, debug] = others;
      const range = findRange(library, series, parameters);
      return callInGroups(library, series, (address) =>
        callForBlock(address, { ...(parameters ?? {}), ...range }, debug),
      );
    }
    case "cropped": {
      const [parameters, debug] = others;
      const crop = (address: number, part: object) => callWith(address, part, debug) as QivWebImage;
      return cropEachVolume(library, series, parameters ?? {}, crop);
    }
    case "framewise":
      return callForRows(library, series, callOn as (address: number) => QivWebMatrix);
    case "voxelwise": {
      const [mask, ...model] = others as [QivWebImage | number, ...unknown[]];
      const fit = (...parts: [number, number]) => callWith(...parts, ...model) as QivWebImage;
      return callOnSomeVoxels(library, series, readMask(library, mask), fit);
    }
    default:
      return null;
  }
}

function call(name: string, entry: Entry, inputs: unknown[]): unknown {
  const result = callWithinMemory(name, entry, inputs);
  const [input] = inputs;
  if (entry.makesGrid && result instanceof QivWebImage && input instanceof QivWebImage) {
    // The library got the rounded voxel size, so the result's size is corrected.
    refineSpacing(result.internal, input.internal);
  }
  return result;
}

/** Calls an entry. A series that would fill the library's memory is passed in parts. */
function callWithinMemory(name: string, entry: Entry, inputs: unknown[]): unknown {
  if (!library) throw new Error(`${name} needs the processing library, which has not started.`);
  const started = library;
  const callWith = (...given: unknown[]) => callEntry(started, name, entry.signature, given);
  const [series, ...others] = inputs;
  if (series instanceof QivWebImage && isSeries(series)) {
    if (entry.series === "oneVolume")
      return callOnOneVolume(
        started,
        series,
        others[0] ?? {},
        (address) => callWith(address, ...others) as QivWebImage,
      );
    const joined = isTooLongForOneCall(series)
      ? callInParts(started, name, entry, series, others)
      : null;
    if (joined !== null) return joined;
  }
  return callWith(...inputs);
}

type EntryFunctions = {
  [Name in keyof typeof entries]: EntryFunction<(typeof entries)[Name]["signature"]>;
};

const entryFunctions = Object.fromEntries(
  Object.entries(entries).map(([name, entry]) => [
    name,
    (...inputs: unknown[]) => call(name, entry, inputs),
  ]),
) as EntryFunctions;

export const dovozavadi_wrapper = {
  initialize,
  reinitialize,
  get_module,
  get_date,
  ...entryFunctions,
};
