/** What a person asks to see of the connections, and how. */
import { gui_Lobes_Values, gui_Networks_Values } from "./vocabulary.js";

export const gui_Modes = ["All", "Single Node", "Single Lobe", "Single Network"];
export const gui_Lines = ["Positive", "Negative", "Both"];

export interface ConnectivityParameters {
  lobe: string;
  mode: string;
  network: string;
  /** Counted from 1, in the order of the node file. */
  node: number;
  linestodraw: string;
  /** The smallest sum of connections that makes a node part of a lobe, a network or the whole. */
  degreethreshold: number;
  /** How far curves bend inwards, and their width in pixels. */
  length: number;
  thickness: number;
  poscolor: string;
  negcolor: string;
  /** Of the spheres, in millimetres. */
  radius: number;
  /** The weakest connection that gives a line. */
  matrixthreshold: number;
}

export const defaultParameters: Readonly<ConnectivityParameters> = {
  lobe: "L-Subcortical",
  mode: "Single Node",
  network: "Subcortical",
  node: 200,
  linestodraw: "Both",
  degreethreshold: 10,
  length: 50,
  thickness: 2,
  poscolor: "#ff0000",
  negcolor: "#00dddd",
  radius: 1,
  matrixthreshold: 0.1,
};

const choices: Partial<Record<keyof ConnectivityParameters, readonly string[]>> = {
  lobe: gui_Lobes_Values,
  mode: gui_Modes,
  network: gui_Networks_Values,
  linestodraw: gui_Lines,
};

function isUsable(key: keyof ConnectivityParameters, value: unknown): boolean {
  if (typeof defaultParameters[key] === "number") return Number.isFinite(value);
  if (typeof value !== "string") return false;
  return choices[key]?.includes(value) ?? /^#[0-9a-f]{6}$/i.test(value);
}

/** `current`, with what a record from elsewhere holds of it and makes sense. */
export function mergeParameters(
  current: ConnectivityParameters,
  stored: unknown,
): ConnectivityParameters {
  const record = (stored ?? {}) as Record<string, unknown>;
  const keys = Object.keys(defaultParameters) as (keyof ConnectivityParameters)[];
  const known = keys.filter((key) => isUsable(key, record[key])).map((key) => [key, record[key]]);
  return { ...current, ...(Object.fromEntries(known) as Partial<ConnectivityParameters>) };
}
