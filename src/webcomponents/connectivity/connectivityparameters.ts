/** The user's choice of connections, and of how they look. */
import { gui_Lobes_Values, gui_Networks_Values } from "./vocabulary.js";

export const gui_Modes = ["All", "Single Node", "Single Lobe", "Single Network"];
export const gui_Lines = ["Positive", "Negative", "Both"];

export interface ConnectivityParameters {
  lobe: string;
  mode: string;
  network: string;
  /** The number of the node, counted from 1 in the order of the node file. */
  node: number;
  linestodraw: string;
  /**
   * The smallest sum of connections with which a node is chosen in the modes for all nodes, a lobe
   * or a network.
   */
  degreethreshold: number;
  /** How far the curves in the circle bend inwards. */
  length: number;
  /** The width of the curves in pixels. */
  thickness: number;
  poscolor: string;
  negcolor: string;
  /** The radius of the smallest spheres in the 3D view, in millimetres. */
  radius: number;
  /** Connections weaker than this have no line. */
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

/** Takes over the valid parameters of a stored record. The others stay as they are in `current`. */
export function mergeParameters(
  current: ConnectivityParameters,
  stored: unknown,
): ConnectivityParameters {
  const record = (stored ?? {}) as Record<string, unknown>;
  const keys = Object.keys(defaultParameters) as (keyof ConnectivityParameters)[];
  const known = keys.filter((key) => isUsable(key, record[key])).map((key) => [key, record[key]]);
  return { ...current, ...(Object.fromEntries(known) as Partial<ConnectivityParameters>) };
}
