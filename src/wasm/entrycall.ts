import { release_memory } from "../core/qiv_wasmutils.js";
import type { LibraryModule } from "../core/types.js";
import { joinGrids, QivWebBaseTransformation } from "../dataobjects/qivweb_basetransformation.js";
import type { QivWebComboTransformation } from "../dataobjects/qivweb_combotransformation.js";
import type { QivWebGridTransformation } from "../dataobjects/qivweb_gridtransformation.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../dataobjects/qivweb_lineartransformation.js";
import type { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
import {
  deserializeAndDeleteObject,
  LibraryError,
  serializeObject,
  type BlockInput,
  type NumberList,
} from "./qiv_wrapperutils.js";

/**
 * The address of a block, which can be passed instead of an object. The caller has packed the block
 * and frees it.
 */
type Address = number;
/** The number 0 stands for a missing optional input. */
type Absent = 0;
type Vector = QivWebMatrix | NumberList;

/** The types of inputs, by the tags in the entries' signatures. */
interface Inputs {
  qivImage: QivWebImage | Address;
  qivImage_opt: QivWebImage | Address | Absent;
  Matrix: QivWebMatrix | Address;
  Vector: Vector | Address;
  Vector_opt: Vector | Address | Absent;
  qivTransformation: QivWebBaseTransformation | Address;
  qivLinearTransformation: QivWebLinearTransformation | Address;
  /** Despite the tag's name, registration can start from any transformation. */
  qivLinearTransformation_opt: QivWebBaseTransformation | Address | Absent;
  qivGridTransformation: QivWebGridTransformation | Address;
  qivComboTransformation: QivWebComboTransformation | Address;
  String: string;
  Int: number;
}

/** The types of results, by the tags in the entries' signatures. */
interface Results {
  qivImage: QivWebImage;
  Matrix: QivWebMatrix;
  qivLinearTransformation: QivWebLinearTransformation;
  qivGridTransformation: QivWebGridTransformation;
  qivComboTransformation: QivWebComboTransformation;
  String: string;
  Int: number;
  Float: number;
  /** The address of a result that stays in the library's memory. The caller has to free it. */
  Block: number;
}

/** Parameters by name. Missing ones get the library's defaults. */
export type EntryParameters = object | null;
/** True or 1 makes the library log messages, 2 makes it log more. */
export type DebugFlag = unknown;

type InputTag = keyof Inputs | "ParamObj";

/** "debug" is passed to the library as the last input; "message" is only used by the wrapper. */
type DebugTag = "debug" | "message";

export type EntryDescription = readonly [
  result: keyof Results,
  ...inputs: InputTag[],
  debug: DebugTag,
];

type Given<Tags extends readonly InputTag[]> = {
  -readonly [Index in keyof Tags]: (Inputs & { ParamObj: EntryParameters })[Tags[Index]];
};

type Arguments<Tags extends readonly InputTag[]> = Tags extends readonly [
  ...infer Before extends InputTag[],
  "ParamObj",
]
  ? [...before: Given<Before>, parameters?: EntryParameters, debug?: DebugFlag]
  : [...inputs: Given<Tags>, debug?: DebugFlag];

export type EntryFunction<Description extends EntryDescription> = Description extends readonly [
  infer Result extends keyof Results,
  ...infer Tags extends InputTag[],
  DebugTag,
]
  ? (...inputs: Arguments<Tags>) => Results[Result]
  : never;

function debugLevel(flag: DebugFlag): 0 | 1 | 2 {
  if (flag === 2) return 2;
  return flag === true || flag === "true" || flag === 1 ? 1 : 0;
}

/**
 * Replaces infinity by the largest number. JSON has no infinity, so an infinite threshold would
 * become the default.
 */
function asFinite(value: unknown): unknown {
  if (value === Infinity) return Number.MAX_VALUE;
  return value === -Infinity ? -Number.MAX_VALUE : value;
}

/**
 * Packs the inputs, calls an entry and unpacks its result. The blocks made for the call are always
 * freed, even if it fails.
 */
export function callEntry(
  library: LibraryModule,
  name: string,
  [resultTag, ...tags]: EntryDescription,
  inputs: readonly unknown[],
): unknown {
  const blocks: number[] = [];
  const debug = debugLevel(inputs[tags.length - 1]);
  let parameters = "";

  function pass(tag: InputTag | DebugTag, input: unknown): number | string {
    switch (tag) {
      case "String":
        return typeof input === "string" ? input : 0;
      case "Int":
        return Number(input);
      case "ParamObj":
        parameters = JSON.stringify(input || {}, (_key, value: unknown) => asFinite(value));
        return parameters;
      case "debug":
      case "message":
        return debug;
      default: {
        if (typeof input === "number") return input;
        const kind = tag.replace("_opt", "");
        const address = serializeObject(library, input as BlockInput, kind);
        blocks.push(address);
        return address;
      }
    }
  }

  try {
    const passed = tags.map((tag, i) => pass(tag, inputs[i]));
    if (tags.at(-1) === "message") passed.pop();
    if (debug) {
      const given = parameters && ` with ${parameters}`;
      console.log(`++++\n++++ Calling WASM Function:${name}${given}\n++++`);
    }
    const output = library.call(name, ...passed);
    if (resultTag === "Int" || resultTag === "Float") return output;
    if (resultTag === "Block") {
      // The reason is read now, as later calls, such as those that free the inputs, clear it.
      if (output === 0) throw new LibraryError(library);
      return output;
    }
    const like = resultTag === "qivImage" && tags[0] === "qivImage" ? inputs[0] : 0;
    const object = deserializeAndDeleteObject(library, output, resultTag, like);
    const [reference, target] = inputs;
    // Blocks don't store the images between which a transformation was found.
    if (
      object instanceof QivWebBaseTransformation &&
      reference instanceof QivWebImage &&
      target instanceof QivWebImage
    )
      object.joinedGrids = joinGrids(reference, target);
    return object;
  } finally {
    for (const block of blocks) release_memory(library, block);
  }
}
