/** Reads and writes files that list the regions of the brain in a connectivity matrix. */
import type { JsonRecord } from "../../core/types.js";

/** One region, as it is stored in files. */
export interface NodeEntry {
  /** The position in MNI millimetres; x grows towards the right. */
  x: number;
  y: number;
  z: number;
  /** The codes of the lobe, a second label, the network and the Brodmann area. */
  attr: number[];
}

export interface NodeDefinitions {
  description: string;
  nodes: NodeEntry[];
}

/**
 * The largest code. Codes are indices of small tables, and the order on the circle relies on this
 * limit.
 */
const largestCode = 999;

export const noDescription = "unknown";

function checkNodes(filename: string, nodes: NodeEntry[]): void {
  const bad = nodes.findIndex(
    ({ x, y, z, attr }) =>
      ![x, y, z].every(Number.isFinite) ||
      attr.length === 0 ||
      !attr.every((code) => Number.isInteger(code) && code >= 0 && code <= largestCode),
  );
  if (bad >= 0) throw new Error(`${filename} has no valid place and codes for node ${bad + 1}`);
  // A circle needs two ends.
  if (nodes.length < 2) throw new Error(`${filename} holds fewer than two nodes`);
}

function parseRecord(text: string, filename: string): JsonRecord {
  let record: unknown = null;
  try {
    record = JSON.parse(text);
  } catch {
    // The message below names the file.
  }
  if (typeof record === "object" && record !== null) return record as JsonRecord;
  throw new Error(`${filename} is not a valid JSON File --pick something with a .json extension`);
}

/**
 * Reads a number, which may also be written as a text. Anything else gives NaN, even `null`, which
 * JavaScript would convert to 0.
 */
function readNumber(value: unknown): number {
  if (typeof value === "string" && value.trim() !== "") return Number(value);
  return typeof value === "number" ? value : NaN;
}

function readCount(filename: string, value: unknown, available: number, what: string): number {
  const count = readNumber(value);
  if (Number.isInteger(count) && count >= 0 && count <= available) return count;
  throw new Error(`${filename} announces ${String(value)} ${what}, and holds ${available}`);
}

export function parseNodeJson(text: string, filename: string): NodeDefinitions {
  const record = parseRecord(text, filename);
  if (record.qivformat !== "Parcellation") {
    throw new Error(`Bad JSON File ${filename} element qivformat does not equal "Parcellation"`);
  }
  const entries: unknown[] = Array.isArray(record.rois) ? record.rois : [];
  const count = readCount(filename, record.numpoints, entries.length, "nodes");
  const nodes = entries.slice(0, count).map((entry) => {
    const { attr, ...place } = (entry ?? {}) as Record<string, unknown>;
    const codes: unknown[] = Array.isArray(attr) ? attr : [];
    const used = readCount(filename, record.numattr, codes.length, "codes a node");
    const [x, y, z] = [place.x, place.y, place.z].map(readNumber);
    return { x, y, z, attr: codes.slice(0, used).map(readNumber) };
  });
  checkNodes(filename, nodes);
  const { description } = record;
  return { nodes, description: typeof description === "string" ? description : noDescription };
}

/**
 * Reads the older form of node files. It has a line for each node, with one blank between the
 * numbers.
 */
export function parseNodeMap(text: string, filename: string): NodeDefinitions {
  const lines = text.split("\n");
  if (lines[0].trim() !== "#MapFile") {
    throw new Error(`${filename} is not a valid node definition file`);
  }
  const [count, codes] = [1, 2].map((line) => parseInt((lines[line] ?? "").trim(), 10));
  if (!(count >= 0 && codes >= 0))
    throw new Error(`${filename} is not a valid node definition file`);
  const first = 4;
  if (lines.length < first + count) throw new Error(`${filename} file is too short`);
  const nodes = lines.slice(first, first + count).map((line) => {
    // An empty field means 0.
    const [x, y, z, ...attr] = line.replace(/\r$/, "").split(" ").map(Number);
    return { x, y, z, attr: attr.slice(0, codes) };
  });
  if (nodes.some(({ attr }) => attr.length < codes))
    throw new Error(`${filename} file is too short`);
  checkNodes(filename, nodes);
  return { nodes, description: lines[first + count + 1] ?? noDescription };
}

export function formatNodeJson({ nodes, description }: NodeDefinitions): string {
  return JSON.stringify({
    qivformat: "Parcellation",
    numpoints: nodes.length,
    numattr: nodes[0]?.attr.length ?? 0,
    description,
    rois: nodes.map(({ x, y, z, attr }) => ({ x, y, z, attr })),
  });
}
