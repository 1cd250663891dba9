/** Shared functions of the transformations that consist of others. */
import { get_array_view } from "../core/qiv_wasmutils.js";
import type { ComparisonResult, JsonRecord, LibraryModule } from "../core/types.js";
import type { QivWebBaseTransformation } from "./qivweb_basetransformation.js";

/**
 * The head before the parts holds their kind, 16, 4, the size of everything, and the number of
 * parts.
 */
export const compoundHeadBytes = 20;

export function compoundBytes(parts: readonly QivWebBaseTransformation[]): number {
  return parts.reduce((sum, part) => sum + part.getWASMNumberOfBytes(), compoundHeadBytes);
}

/**
 * Writes the head and the parts. `count` is the number in the head, if it is not that of all parts.
 */
export function writeCompoundBlock(
  library: LibraryModule,
  address: number,
  kind: number,
  parts: readonly QivWebBaseTransformation[],
  count = parts.length,
): number {
  const bytes = compoundBytes(parts);
  get_array_view(library, Int32Array, address, 5).set([kind, 16, 4, bytes, count]);
  let next = address + compoundHeadBytes;
  for (const part of parts) next += part.serializeWasmInPlace(library, next);
  return bytes;
}

export function readCompoundHead(
  library: LibraryModule,
  address: number,
): { kind: number; count: number } {
  const [kind, , , , count] = get_array_view(library, Int32Array, address, 5);
  return { kind, count };
}

/**
 * Reads the documents of the parts from the list under `listKey`. `countKey` holds their number.
 */
export function readPartRecords(
  record: JsonRecord,
  countKey: string,
  listKey: string,
): JsonRecord[] {
  const count = record[countKey];
  const list = record[listKey];
  if (typeof count !== "number" || !Array.isArray(list) || count > list.length) {
    throw new Error(`The file holds fewer ${listKey} than it says.`);
  }
  return list.slice(0, Math.max(count, 0)).map(readRecord);
}

export function readRecord(value: unknown): JsonRecord {
  if (typeof value !== "object" || value === null) {
    throw new Error("A part of the transformation is missing in the file.");
  }
  return value as JsonRecord;
}

/** Adds up the differences of the parts. If one part can't be compared, the comparison fails. */
export function addComparisons(
  results: readonly ComparisonResult[],
  threshold: number,
): ComparisonResult {
  const metric = results.at(-1)?.metric ?? "maxabs";
  if (results.length === 0) return { testresult: true, value: null, metric };
  let sum = 0;
  for (const { value } of results) {
    if (typeof value !== "number") return { testresult: false, value: null, metric };
    sum += value;
  }
  return { testresult: sum < threshold, value: sum, metric };
}
