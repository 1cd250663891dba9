/** What a person asks to see of a connectivity matrix, and what was asked for before. */
import { displayModes } from "../../algorithms/connectivity/qiv_connmatrix.js";
import {
  codeOf,
  gui_Lobes,
  gui_Lobes_Values,
  gui_Networks,
  gui_Networks_Values,
} from "./vocabulary.js";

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

/** One answer to "Create Lines"; a list of them is drawn one upon the other. */
export interface LineSet extends Omit<ConnectivityParameters, "mode"> {
  /** One of `displayModes`. */
  mode: number;
  guimode: string;
  /** A node by its place in the file, or the code of a lobe or network as a text. */
  singlevalue: number | string;
  attribcomponent: number;
  filter: 2;
}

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

/** What the mode is about: a node, or all nodes with a code. */
function subjectOf(
  parameters: ConnectivityParameters,
): Pick<LineSet, "mode" | "singlevalue" | "attribcomponent"> {
  const { mode, node, lobe, network } = parameters;
  switch (mode) {
    case "All":
      return { mode: displayModes.all, singlevalue: -1, attribcomponent: 0 };
    case "Single Node":
      return { mode: displayModes.node, singlevalue: Math.round(node) - 1, attribcomponent: 0 };
    case "Single Network": {
      const code = codeOf(gui_Networks, network);
      return { mode: displayModes.code, singlevalue: String(code ?? 1), attribcomponent: 2 };
    }
    default: {
      const code = codeOf(gui_Lobes, lobe);
      return { mode: displayModes.code, singlevalue: String(code ?? 1), attribcomponent: 0 };
    }
  }
}

export function createLineSet(parameters: ConnectivityParameters): LineSet {
  const { node, lobe, network, poscolor, negcolor, length, thickness } = parameters;
  const { linestodraw, radius, matrixthreshold } = parameters;
  const subject = subjectOf(parameters);
  return {
    mode: subject.mode,
    guimode: parameters.mode,
    ...{ node, lobe, network },
    degreethreshold: Math.round(parameters.degreethreshold),
    ...{ poscolor, negcolor, length, thickness, linestodraw },
    singlevalue: subject.singlevalue,
    attribcomponent: subject.attribcomponent,
    filter: 2,
    ...{ radius, matrixthreshold },
  };
}

/** The parameters that gave a line set. */
export function parametersOf(
  set: LineSet,
  current: ConnectivityParameters,
): ConnectivityParameters {
  return mergeParameters(current, { ...set, mode: set.guimode });
}

/** Line sets out of a state file, made anew from the parameters that they hold. */
export function readLineSets(stored: unknown): LineSet[] {
  if (!Array.isArray(stored)) return [];
  return stored
    .filter(
      (set: unknown): set is Record<string, unknown> => typeof set === "object" && set !== null,
    )
    .map((set) =>
      createLineSet(mergeParameters({ ...defaultParameters }, { ...set, mode: set.guimode })),
    );
}

export function showsPositive({ linestodraw }: LineSet): boolean {
  return linestodraw !== "Negative";
}

export function showsNegative({ linestodraw }: LineSet): boolean {
  return linestodraw !== "Positive";
}
