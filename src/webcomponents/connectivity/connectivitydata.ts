import type { JsonRecord } from "../../core/types.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import { ConnMatrix, type NodePair } from "../../algorithms/connectivity/qiv_connmatrix.js";
import { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";
import { LineSets, readLineSets, type LineSet } from "./linesets.js";

/** The name of a matrix file, and the number of its rows. */
type FileInfo = [name: string, rows: number];

const noFile: FileInfo = ["NONE", 0];

/** 0 stands for positive connections, 1 for negative ones. */
export type Sign = 0 | 1;

export interface TextFile {
  text: string;
  filename: string;
}

interface StoredMatrix {
  matrix: string;
  info: FileInfo;
}

export interface StoredConnectivityData {
  posmatrix?: StoredMatrix;
  negmatrix?: StoredMatrix;
  linestack?: readonly LineSet[];
  parcellation: TextFile | null;
}

/** A line set and the pairs of nodes that it joins. */
export interface Connections {
  set: LineSet;
  positive: NodePair[];
  negative: NodePair[];
}

/**
 * Holds the regions of the brain (nodes), the matrices with the strength of their connections, and
 * the lines on show.
 */
export class ConnectivityData {
  nodes: QivParcellation | null = null;
  private nodeFile: TextFile | null = null;
  readonly matrices = new ConnMatrix();
  /** The files of the positive and the negative matrix. */
  files: readonly [FileInfo, FileInfo] = [noFile, noFile];
  readonly lines = new LineSets();

  /**
   * Takes new nodes, and drops matrices and lines. If the file is invalid, this fails and changes
   * nothing.
   */
  takeNodes(file: TextFile): QivParcellation {
    const nodes = readNodes(file);
    this.nodes = nodes;
    this.nodeFile = file;
    this.forgetMatrices();
    this.lines.restart();
    return nodes;
  }

  /**
   * Takes a matrix, and drops the lines. If the matrix doesn't fit, this fails and changes nothing.
   * Gives further messages for the user.
   */
  takeMatrix(sign: Sign, { text, filename }: TextFile): string[] {
    if (!this.nodes) throw new Error("Load parcellation before loading connectivity matrix");
    const { posMatrix, negMatrix, hasnegMatrix } = this.matrices;
    const next = new ConnMatrix();
    if (posMatrix) next.setMatrices(posMatrix, hasnegMatrix ? negMatrix : null);
    const messages: string[] = [];
    const rows = next.parsematrix(text, sign, filename, (message) => messages.push(message));
    if (rows === 0) throw new Error(messages.join(" "));
    this.checkRows(rows);
    this.matrices.setMatrices(next.posMatrix!, next.hasnegMatrix ? next.negMatrix : null);
    const file: FileInfo = [filename, rows];
    this.files = sign === 0 ? [file, noFile] : [this.files[0], file];
    this.lines.forget();
    return messages;
  }

  private checkRows(rows: number): void {
    const count = this.nodes?.rois.length ?? 0;
    if (rows === count) return;
    throw new Error(
      `Matrix has ${rows} rows, while parcellation has ${count} nodes. This is a problem!`,
    );
  }

  /** Fails if `takeMatrix` would refuse the matrix. */
  checkMatrix({ text, filename }: TextFile): void {
    const messages: string[] = [];
    const rows = new ConnMatrix().parsematrix(text, 0, filename, (message) =>
      messages.push(message),
    );
    if (rows === 0) throw new Error(messages.join(" "));
    this.checkRows(rows);
  }

  /** The sign of the matrix that is still missing, or else of the positive one. */
  getNextSign(): Sign {
    return this.matrices.posMatrix && !this.matrices.hasnegMatrix ? 1 : 0;
  }

  forgetMatrices(): void {
    this.matrices.cleanup();
    this.files = [noFile, noFile];
    this.lines.forget();
  }

  hasMatrices(): boolean {
    return this.matrices.posMatrix !== null;
  }

  /** The connections of each line set, in the order in which they are drawn. */
  getConnections(): Connections[] {
    const { nodes, matrices } = this;
    if (!nodes) return [];
    return this.lines.getAll().map((set) => {
      const { mode, singlevalue, attribcomponent, degreethreshold, filter } = set;
      const value = Number(singlevalue);
      matrices.createFlagMatrix(nodes, mode, value, attribcomponent, degreethreshold, filter);
      const find = (sign: Sign) => matrices.createLinePairs(sign, set.matrixthreshold);
      return {
        set,
        positive: set.linestodraw === "Negative" ? [] : find(0),
        negative: set.linestodraw === "Positive" ? [] : find(1),
      };
    });
  }

  // Files of states

  getState(): StoredConnectivityData {
    const { posMatrix, negMatrix } = this.matrices;
    const store = (rows: number[][], info: FileInfo): StoredMatrix => ({
      matrix: toMatrix(rows).serializeToJSON(false),
      info,
    });
    return {
      ...(posMatrix && { posmatrix: store(posMatrix, this.files[0]) }),
      ...(negMatrix && { negmatrix: store(negMatrix, this.files[1]) }),
      ...(posMatrix && { linestack: structuredClone(this.lines.getAll()) }),
      parcellation: this.nodeFile,
    };
  }

  /**
   * Restores the content of a state file. Without nodes in it, the present ones stay. If the file
   * is invalid, this fails and changes nothing.
   */
  restore(state: Partial<Record<keyof StoredConnectivityData, unknown>>): void {
    const { text, filename } = (state.parcellation ?? {}) as Record<string, unknown>;
    const bringsNodes = typeof text === "string" && typeof filename === "string";
    const nodes = bringsNodes ? readNodes({ text, filename }) : this.nodes;
    if (!nodes) return;
    const positive = readStoredMatrix(state.posmatrix, nodes);
    const negative = readStoredMatrix(state.negmatrix, nodes);

    this.nodes = nodes;
    if (bringsNodes) this.nodeFile = { text, filename };
    this.forgetMatrices();
    if (positive) {
      this.matrices.setMatrices(positive.rows, negative?.rows);
      this.files = [positive.info, negative?.info ?? noFile];
    }
    this.lines.restart(positive ? readLineSets(state.linestack) : []);
  }
}

/** Reads a node file. Fails if it holds no nodes. */
export function readNodes({ text, filename }: TextFile): QivParcellation {
  const nodes = new QivParcellation();
  nodes.loadrois(text, filename, (message) => {
    throw new Error(message);
  });
  return nodes;
}

/** Turns rows of numbers into a matrix. Keeps every row, even if its first value is no number. */
function toMatrix(rows: number[][]): QivWebMatrix {
  const matrix = new QivWebMatrix();
  matrix.allocate(rows.length, rows[0].length);
  rows.forEach((row, i) => row.forEach((value, j) => matrix.setElement(i, j, value)));
  return matrix;
}

function readStoredMatrix(
  stored: unknown,
  { rois }: QivParcellation,
): { rows: number[][]; info: FileInfo } | null {
  if (typeof stored !== "object" || stored === null) return null;
  const { matrix: text, info } = stored as Record<string, unknown>;
  const record = JSON.parse(String(text)) as JsonRecord | null;
  // Check the size before unpacking: a few packed bytes can hold gigabytes.
  if (String(record?.dimensions) !== [rois.length, rois.length].join()) {
    throw new Error(`A stored matrix does not fit the ${rois.length} nodes.`);
  }
  const matrix = new QivWebMatrix();
  matrix.parseFromDictionary(record!);
  const [name, count] = Array.isArray(info) ? info : noFile;
  return { rows: matrix.getNumericMatrix(), info: [String(name), Number(count) || 0] };
}
