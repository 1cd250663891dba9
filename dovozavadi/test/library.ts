/**
 * The processing library for tests, without the rest of the system. The environment variable
 * DOVOZAVADI_BUILD names another folder to build into than build/wasm.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import {
  packStructure,
  release_memory,
  unpackStructureAndDelete,
} from "../../src/core/qiv_wasmutils.js";
import type { VoxelArray } from "../../src/core/types.js";
import { instantiate, type LoadedLibrary } from "../loader.js";

/** A vector, or with two dimensions a matrix, or with more an image. */
export interface Values {
  data: VoxelArray;
  dimensions?: number[];
  spacing?: number[];
}

/** Packed values, a text, a number (also a block's address), or the record of parameters. */
export type Input = Values | string | number | Record<string, unknown>;

const here = import.meta.dirname;

/** Reads one of the files that the build makes. Builds first when a source is newer. */
export function readBuiltFile(name: string): Buffer<ArrayBuffer> {
  const folder = resolve(process.env.DOVOZAVADI_BUILD ?? join(here, "../../build/wasm"));
  execFileSync(process.execPath, [join(here, "../build.mjs"), folder], { stdio: "inherit" });
  return readFileSync(join(folder, name));
}

export function startLibrary(): Promise<LoadedLibrary> {
  return instantiate(readBuiltFile("dovozavadi.wasm"));
}

function isValues(input: object): input is Values {
  return "data" in input && ArrayBuffer.isView(input.data);
}

/** Calls an entry that gives a number. */
export function callForNumber(library: LoadedLibrary, entry: string, ...inputs: Input[]): number {
  const blocks: number[] = [];
  const packed = inputs.map((input) => {
    if (typeof input !== "object") return input;
    if (!isValues(input)) return JSON.stringify(input);
    blocks.push(packStructure(library, input.data, input.dimensions, input.spacing));
    return blocks[blocks.length - 1];
  });
  const result = library.call(entry, ...packed);
  const { failure } = library;
  for (const block of blocks) release_memory(library, block);
  // Releasing is a call, too, and has cleared the failure.
  library.failure = failure;
  return result;
}

/** Calls an entry that gives a block, and reads it; throws the library's reason when it fails. */
export function call(library: LoadedLibrary, entry: string, ...inputs: Input[]): Required<Values> {
  const address = callForNumber(library, entry, ...inputs);
  if (address === 0) throw new Error(library.failure || `${entry} gave nothing`);
  const { data_array, dimensions = [], spacing = [] } = unpackStructureAndDelete(library, address);
  if (data_array === 0) throw new Error(`${entry} gave no block`);
  return { data: data_array, dimensions, spacing };
}

/** Calls an entry that gives a text. */
export function callForText(library: LoadedLibrary, entry: string, ...inputs: Input[]): string {
  return String.fromCharCode(...call(library, entry, ...inputs).data);
}
