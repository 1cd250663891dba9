/** Keeps the connections on show: sets of lines, each made by one press of "Create Lines". */
import { lineModes } from "../../algorithms/connectivity/qiv_connmatrix.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import {
  defaultParameters,
  mergeParameters,
  type ConnectivityParameters,
} from "./connectivityparameters.js";
import { codeOf, gui_Lobes, gui_Networks } from "./vocabulary.js";

/** The lines from one press of "Create Lines". Later sets are drawn over earlier ones. */
export interface LineSet extends Omit<ConnectivityParameters, "mode"> {
  /** One of `lineModes`. */
  mode: number;
  guimode: string;
  /** The index of a node, or the code of a lobe or network as a text. */
  singlevalue: number | string;
  attribcomponent: number;
  filter: 2;
}

/** The nodes that the mode chooses: all, one, or those with the code of a lobe or network. */
function subjectOf(
  parameters: ConnectivityParameters,
): Pick<LineSet, "mode" | "singlevalue" | "attribcomponent"> {
  const { mode, node, lobe, network } = parameters;
  switch (mode) {
    case "All":
      return { mode: lineModes.all, singlevalue: -1, attribcomponent: 0 };
    case "Single Node":
      return { mode: lineModes.node, singlevalue: Math.round(node) - 1, attribcomponent: 0 };
    case "Single Network": {
      const code = codeOf(gui_Networks, network);
      return { mode: lineModes.code, singlevalue: String(code ?? 1), attribcomponent: 2 };
    }
    default: {
      const code = codeOf(gui_Lobes, lobe);
      return { mode: lineModes.code, singlevalue: String(code ?? 1), attribcomponent: 0 };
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

/** The parameters from which a line set was made. */
export function parametersOf(
  set: LineSet,
  current: ConnectivityParameters,
): ConnectivityParameters {
  return mergeParameters(current, { ...set, mode: set.guimode });
}

/** Reads line sets from a state file. Only their parameters are read; the rest is derived again. */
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

/**
 * Describes as a text what a line set shows. Node, lobe and network are left out, since
 * `singlevalue` has the one that counts.
 */
const pictureOf = (set: LineSet) => JSON.stringify({ ...set, node: 0, lobe: "", network: "" });

/** Whether one press of "Create Lines" would draw the whole picture again. */
export function isOneClick(sets: readonly LineSet[], parameters: ConnectivityParameters): boolean {
  const next = pictureOf(createLineSet(parameters));
  return sets.every((set) => pictureOf(set) === next);
}

/** The line sets on show, in the order in which they were made, with a history. */
export class LineSets {
  private readonly history = new UndoStack<readonly LineSet[]>(50);
  private sets: readonly LineSet[] = [];
  /** Whether there has been a set. Undo stops at the first one; only "Clear Lines" leaves none. */
  private hasBegun = false;

  /** Starts over, with the sets of a state if there are any. */
  restart(sets: readonly LineSet[] = []): void {
    this.history.initialize();
    this.sets = sets;
    this.hasBegun = sets.length > 0;
  }

  /** All sets on show. Each change makes a new list. */
  getAll(): readonly LineSet[] {
    return this.sets;
  }

  add(set: LineSet): void {
    if (this.hasBegun) this.history.addOperation(this.sets);
    this.hasBegun = true;
    this.sets = [...this.sets, set];
  }

  clear(): void {
    this.history.addOperation(this.sets);
    this.sets = [];
  }

  /** Gives false if there was nothing to undo. */
  undo(): boolean {
    return this.exchange(this.history.getUndo());
  }

  redo(): boolean {
    return this.exchange(this.history.getRedo());
  }

  /** Shows other sets, and keeps the present ones in the history for the way back. */
  private exchange(sets: readonly LineSet[] | null): boolean {
    if (!sets) return false;
    this.history.replaceLastWalked(this.sets);
    this.sets = sets;
    return true;
  }

  /** Removes all sets and their history, because their matrices are gone. */
  forget(): void {
    this.history.initialize();
    this.sets = [];
  }
}
