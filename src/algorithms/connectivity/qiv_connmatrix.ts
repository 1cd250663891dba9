import * as util from "../../core/qiv_util.js";
import { reasonText } from "../../core/reasontext.js";
import type { Vec3 } from "../../core/types.js";
import { expectContent } from "../../dataobjects/filecontent.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import { qiv_mni2tal } from "./qiv_mni2tal.js";
import type { ParcellationNode, QivParcellation } from "./qiv_parcellation.js";

/** Two nodes, by their indices in the file. The smaller index comes first. */
export type NodePair = [number, number];

/** Lines for the 3D view. Each has two ends of three numbers. */
export interface LineGeometry {
  vertices: Float32Array<ArrayBuffer>;
  indices: Uint16Array<ArrayBuffer> | Uint32Array<ArrayBuffer>;
}

export interface SphereGroup {
  /** Whether the nodes have mainly positive connections. */
  ispositive: boolean;
  isRight: boolean;
  positions: Vec3[];
  scales: number[];
}

export interface ConnectionGeometry {
  positive: LineGeometry | null;
  negative: LineGeometry | null;
  spheres: SphereGroup[];
}

/**
 * Which nodes a display is about: all with enough connections, a single node, or all with a certain
 * code.
 */
export const lineModes = { all: 0, node: 1, code: 2 };

/** Columns for each node's degrees and flags. */
const measures = 4;
const selected = 2;
const connected = 1;

/** Lobes with this code or a higher one are in the left half of the brain. */
const firstLeftLobe = 11;

const converter = qiv_mni2tal();

/** The strength of a connection; 0 for NaN. */
function strength(value: number): number {
  return Math.abs(value) || 0;
}

function degreeOf(row: readonly number[]): number {
  return row.reduce((sum, value) => sum + strength(value), 0);
}

/** The rows of a square matrix: of lines of numbers, or of a document that a module has saved. */
function readRows(text: string, filename: string): number[][] {
  if (!text.trimStart().startsWith("{")) {
    const rows = util.parseMatrix(text, filename, true);
    return rows.map((row, i) => util.numbersIn(row, `Row ${i + 1} of ${filename}`));
  }
  const matrix = new QivWebMatrix();
  expectContent(filename, "matrix", () => matrix.parseFromJSON(text));
  const [rows, columns] = matrix.getDimensions();
  if (rows !== columns)
    throw new Error(`Cannot parse matrix from ${filename} as it is not square ${rows}*${columns}`);
  return matrix.getNumericMatrix();
}

/** The positive and negative connections between the regions of the brain. */
export class ConnMatrix {
  /** The positive connections. Rows and columns have the order of the node file. */
  posMatrix: number[][] | null = null;
  /** The negative connections; all 0 if only positive ones were loaded. */
  negMatrix: number[][] | null = null;
  hasnegMatrix = false;
  /**
   * Four numbers for each node: its positive degree, its negative degree, their sum and their
   * difference.
   */
  statMatrix: number[][] | null = null;
  flagMatrix: number[][] | null = null;
  /** The largest sum of degrees, and its node. */
  maxsum = 0;
  maxsumnode = -1;
  /** How far the 3D view moves each half of the brain outwards, in millimetres. */
  offset = 50;
  /** Pictures of the matrix, first in the order of the file, then in that of the circle. */
  private posImageData: (ImageData | null)[] = [null, null];
  private negImageData: (ImageData | null)[] = [null, null];

  cleanup(): void {
    this.posMatrix = null;
    this.negMatrix = null;
    this.hasnegMatrix = false;
    this.statMatrix = null;
    this.flagMatrix = null;
    this.forgetPictures();
  }

  private forgetPictures(): void {
    this.posImageData = [null, null];
    this.negImageData = [null, null];
  }

  /**
   * Reads the positive matrix if `mode` is 0, else the negative one. Returns the number of its
   * rows.
   */
  parsematrix(
    text: string,
    mode: number,
    filename: string,
    doerror: (message: string) => unknown,
  ): number {
    if (mode !== 0 && !this.posMatrix) {
      doerror("Read Positive Matrix first before reading negative matrix");
      return 0;
    }
    let matrix: number[][];
    try {
      matrix = readRows(text, filename);
    } catch (error) {
      doerror(reasonText(error));
      return 0;
    }
    if (mode === 0) {
      if (matrix.some((row) => row.some((value) => value < 0)))
        doerror(`${filename} has negative values, which are drawn as positive connections.`);
      return this.takePositive(matrix, doerror);
    }

    const rows = matrix.length;
    const expected = this.posMatrix!.length;
    if (rows !== expected) {
      doerror(
        `Negative matrix read ${rows},${rows} has differnt dimensions from positive matrix ${expected},${expected}`,
      );
      return 0;
    }
    return this.setMatrices(this.posMatrix!, matrix);
  }

  private takePositive(matrix: number[][], doerror: (message: string) => unknown): number {
    if (this.hasnegMatrix) {
      doerror("Reading a new positive matrix clears the old negative matrix from memory");
    }
    return this.setMatrices(matrix);
  }

  setMatrices(pos: number[][], neg: number[][] | null = null): number {
    if (neg && neg.length !== pos.length) throw new Error("The two matrices differ in size");
    this.posMatrix = pos;
    this.negMatrix = neg;
    this.hasnegMatrix = neg !== null;
    this.forgetPictures();
    return this.createMeasureMatrix();
  }

  createMeasureMatrix(): number {
    const { posMatrix } = this;
    this.flagMatrix = null;
    if (!posMatrix) {
      console.log("Need pos matrix to be loaded");
      this.statMatrix = null;
      return 0;
    }
    const count = posMatrix.length;
    const negMatrix = (this.negMatrix ??= util.zero(count, count));
    this.maxsum = 0;
    this.maxsumnode = -1;
    this.statMatrix = posMatrix.map((row, node) => {
      const [positive, negative] = [degreeOf(row), degreeOf(negMatrix[node])];
      const sum = positive + negative;
      if (sum > this.maxsum) [this.maxsum, this.maxsumnode] = [sum, node];
      return [positive, negative, sum, positive - negative];
    });
    return count;
  }

  /** The nodes, sorted by their degree. The lowest comes first. */
  getSortedNodesByDegree(column = 2): { node: number; degree: number }[] {
    if (!this.statMatrix) {
      console.log("Stat Matrix is null");
      return [];
    }
    const measure = util.range(column, 0, measures - 1);
    return this.statMatrix
      .map((row, node) => ({ node, degree: row[measure] }))
      .sort((a, b) => a.degree - b.degree);
  }

  /** Marks the nodes that a display is about, and all nodes connected to them. */
  createFlagMatrix(
    parc: QivParcellation,
    mode: number,
    singlevalue: number,
    attribcomponent: number,
    degreethreshold: number,
    column = 2,
  ): 0 | 1 {
    const { statMatrix, posMatrix, negMatrix } = this;
    this.flagMatrix = null;
    if (!statMatrix || !posMatrix || !negMatrix) {
      console.log("Stat Matrix is null");
      return 0;
    }
    const count = statMatrix.length;
    if (count !== parc.rois.length) {
      console.log(`Different matrix size=${count} and parcellation numnodes=${parc.rois.length}`);
      return 0;
    }
    const measure = util.range(column, 0, measures - 1);
    const largest = Math.max(...statMatrix.map((row) => row[measure]));
    if (degreethreshold > largest) {
      console.log("+++++ Reducing degreethreshold to", largest);
    }
    const threshold = Math.min(degreethreshold, largest);
    // The second label is never searched for; its number means the area.
    const codes = parc.rois[0].attr.length;
    const asked = util.range(attribcomponent, 0, codes - 1);
    const attribute = asked === 1 ? 3 : asked;

    const isSelected = (node: number) => {
      if (mode === lineModes.node) return node === util.range(singlevalue, 0, count - 1);
      if (statMatrix[node][measure] < threshold) return false;
      if (mode !== lineModes.code) return true;
      return Math.floor(parc.getNode(node).attr[attribute]) === Math.floor(singlevalue);
    };
    const core = statMatrix.flatMap((_, node) => (isSelected(node) ? [node] : []));
    const flags = util.zero(count, measures);
    for (const node of core) flags[node].fill(selected);
    flags.forEach((row, node) => {
      if (row[0] === selected) return;
      for (const other of core) {
        const positive = strength(posMatrix[node][other]) > 0;
        const negative = strength(negMatrix[node][other]) > 0;
        if (positive) row[0] = connected;
        if (negative) row[1] = connected;
        if (positive || negative) row[2] = row[3] = connected;
      }
    });
    this.flagMatrix = flags;
    return 1;
  }

  /** The connections that a display shows. Only the upper triangle of the matrix is used. */
  createLinePairs(negative: number | boolean, matrixthreshold: number): NodePair[] {
    const matrix = negative ? this.negMatrix : this.posMatrix;
    const { flagMatrix } = this;
    if (!matrix || !this.statMatrix || !flagMatrix) {
      console.log("Bad Matrices");
      return [];
    }
    const column = negative ? 1 : 0;
    const pairs: NodePair[] = [];
    for (let row = 0; row < matrix.length; row++) {
      for (let other = row + 1; other < matrix.length; other++) {
        const isShown = flagMatrix[row][column] + flagMatrix[other][column] > selected;
        if (isShown && Math.abs(matrix[row][other]) >= matrixthreshold) pairs.push([row, other]);
      }
    }
    return pairs;
  }

  /** Draws the connections as curves between the dots on the circle. They bend inwards. */
  drawLines(
    parc: QivParcellation,
    pairs: readonly NodePair[],
    scolor: string,
    context: CanvasRenderingContext2D,
    normallength: number,
    thickness: number,
  ): void {
    const bend = ({ cx, cy, nx, ny }: ParcellationNode) =>
      [cx - normallength * nx, cy - normallength * ny] as const;
    context.strokeStyle = scolor;
    context.lineWidth = thickness;
    for (const pair of pairs) {
      const [from, to] = pair.map((node) => parc.getNode(node));
      context.beginPath();
      context.moveTo(from.cx, from.cy);
      context.bezierCurveTo(...bend(from), ...bend(to), to.cx, to.cy);
      context.stroke();
    }
  }

  /**
   * The position of a node in the 3D view. The template is mirrored there, and each half is moved
   * outwards.
   */
  private placeIn3D({ x, y, z, attr }: ParcellationNode): Vec3 {
    const [x0, y0, z0] = converter.getMMCoordinates([0, 0, 0]);
    const aside = attr[0] < firstLeftLobe ? -this.offset : this.offset;
    return [2 * x0 - (x + x0) + aside, y + y0, z + z0];
  }

  /**
   * Makes the lines between the nodes, and a sphere for each node. Nodes with more connections have
   * larger spheres.
   */
  draw3DLines(
    parc: QivParcellation,
    poslines: readonly NodePair[],
    neglines: readonly NodePair[],
    radius = 2,
    power = 1,
  ): ConnectionGeometry {
    const lines = (pairs: readonly NodePair[]): LineGeometry | null => {
      if (pairs.length === 0) return null;
      const vertices = pairs.flat().flatMap((node) => this.placeIn3D(parc.getNode(node)));
      const count = 2 * pairs.length;
      const indices = count > 65_536 ? new Uint32Array(count) : new Uint16Array(count);
      for (let i = 0; i < count; i++) indices[i] = i;
      return { vertices: Float32Array.from(vertices), indices };
    };
    const scaleOf = (node: number) => {
      const share = this.maxsum > 0 ? this.statMatrix![node][2] / (this.maxsum / 4) : 0;
      return Math.max(radius, radius * share ** power);
    };
    const groups = [true, false].flatMap((isRight) =>
      [true, false].map((ispositive): SphereGroup => ({
        ispositive,
        isRight,
        positions: [],
        scales: [],
      })),
    );
    for (const index of new Set([...poslines, ...neglines].flat())) {
      const node = parc.getNode(index);
      const [positive, negative] = this.statMatrix![index];
      const ispositive = positive >= negative && poslines.length > 0;
      const isRight = node.attr[0] < firstLeftLobe;
      const group = groups.find((one) => one.ispositive === ispositive && one.isRight === isRight)!;
      group.positions.push(this.placeIn3D(node));
      group.scales.push(scaleOf(index));
    }
    return { positive: lines(poslines), negative: lines(neglines), spheres: groups };
  }

  /**
   * Makes a small picture of a matrix, with a red pixel for each connection. Null if there is no
   * matrix.
   */
  getImageData(
    ispositive: boolean | number,
    isordered: boolean | number,
    context: CanvasRenderingContext2D,
    parc: QivParcellation,
  ): ImageData | null {
    const matrix = ispositive ? this.posMatrix : this.negMatrix;
    if (!matrix || !(ispositive || this.hasnegMatrix)) return null;
    const pictures = ispositive ? this.posImageData : this.negImageData;
    const slot = isordered ? 1 : 0;
    return (pictures[slot] ??= this.paint(matrix, context, (place) =>
      isordered ? parc.rois[place].index : place,
    ));
  }

  private paint(
    matrix: number[][],
    context: CanvasRenderingContext2D,
    nodeAt: (place: number) => number,
  ): ImageData {
    const count = matrix.length;
    const picture = context.createImageData(count, count);
    let byte = 0;
    for (let row = 0; row < count; row++) {
      for (let column = 0; column < count; column++, byte += 4) {
        const isJoined = matrix[nodeAt(column)][nodeAt(row)] > 0;
        picture.data.set(isJoined ? [255, 0, 0, 255] : [192, 224, 224, 224], byte);
      }
    }
    return picture;
  }
}
