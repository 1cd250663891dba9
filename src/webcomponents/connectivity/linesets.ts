/** Which connections are on show: sets of lines, each made by one press of "Create Lines". */
import { lineModes } from "../../algorithms/connectivity/qiv_connmatrix.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import {
  defaultParameters,
  mergeParameters,
  type ConnectivityParameters,
} from "./connectivityparameters.js";
import { codeOf, gui_Lobes, gui_Networks } from "./vocabulary.js";

/** One answer to "Create Lines"; a list of them is drawn one upon the other. */
export interface LineSet extends Omit<ConnectivityParameters, "mode"> {
  /** One of `lineModes`. */
  mode: number;
  guimode: string;
  /** A node by its place in the file, or the code of a lobe or network as a text. */
  singlevalue: number | string;
  attribcomponent: number;
  filter: 2;
}

/** What the mode is about: a node, or all nodes with a code. */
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

/** What a line set shows, as a text. Its node, lobe and network may be those of other modes. */
const pictureOf = (set: LineSet) => JSON.stringify({ ...set, node: 0, lobe: "", network: "" });

/** Whether one press of "Create Lines" gives all of the picture. */
export function isOneClick(sets: readonly LineSet[], parameters: ConnectivityParameters): boolean {
  const next = pictureOf(createLineSet(parameters));
  return sets.every((set) => pictureOf(set) === next);
}

/** The line sets on show, in the order in which they were made, and what was on show before. */
export class LineSets {
  private readonly history = new UndoStack<readonly LineSet[]>(50);
  private sets: readonly LineSet[] = [];
  /** Undoing ends at the first set; only "Clear Lines" leads to none. */
  private hasBegun = false;

  /** Starts over, with the sets of a state if there are any. */
  restart(sets: readonly LineSet[] = []): void {
    this.history.initialize();
    this.sets = sets;
    this.hasBegun = sets.length > 0;
  }

  /** The list is never changed, but replaced by another one. */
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

  /** Gives whether there was something to undo. */
  undo(): boolean {
    return this.exchange(this.history.getUndo());
  }

  redo(): boolean {
    return this.exchange(this.history.getRedo());
  }

  /** Leaves in the history what was on show, so that the way leads back too. */
  private exchange(sets: readonly LineSet[] | null): boolean {
    if (!sets) return false;
    this.history.replaceLastWalked(this.sets);
    this.sets = sets;
    return true;
  }

  /** Lines tell of matrices that are gone. */
  forget(): void {
    this.history.initialize();
    this.sets = [];
  }
}
