import { drawingSize } from "../../core/drawingsize.js";
import { getfontsize } from "../../core/fontsize.js";
import * as util from "../../core/qiv_util.js";
import { reasonText } from "../../core/reasontext.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  angleBetween,
  angleOf,
  arcOf,
  fitCircle,
  noCircle,
  type CanvasArea,
  type CircleScale,
  type HalfCircle,
} from "./circlelayout.js";
import { createNodesFromImage, createNodesFromText } from "./nodecreation.js";
import {
  formatNodeJson,
  parseNodeJson,
  parseNodeMap,
  type NodeDefinitions,
  type NodeEntry,
} from "./nodedefinitions.js";

/** A region of the brain, with the position of its dot when the circle was last drawn. */
export interface ParcellationNode extends NodeEntry {
  /** The node's index in the file, from 0. It is also its row in the matrices. */
  index: number;
  /** The dot's position in canvas pixels. */
  cx: number;
  cy: number;
  /** The direction from the centre of the half circle to the dot, with length 1. */
  nx: number;
  ny: number;
  /** The dot's angle in degrees, counterclockwise from the left. */
  angle: number;
}

/**
 * For the nodes of a lobe: the first and the last position on the circle, and their number. −1 if
 * there are none.
 */
export type LobeRow = [first: number, last: number, count: number];

/** Left, top, width and height, in the canvas's units. */
export type CanvasRectangle = [number, number, number, number];

type ErrorCallback = (message: string) => unknown;

/**
 * How many lobes each half of the brain has. The code of a lobe on the left is that of its
 * counterpart on the right plus this number.
 */
const lobesInHalf = 10;

const brightLobes = [1, 5, 8, 10];

/** The code of a lobe without its side. Both halves of the brain have the same ten colours. */
function unsidedLobe(lobe: number): number {
  return lobe > lobesInHalf ? lobe - lobesInHalf : lobe;
}

function circleOrder({ attr, index }: ParcellationNode): number {
  return attr.reduce((key, code, i) => key + code * 1000 ** (attr.length - i), 0.001 * index);
}

/** The regions of the brain, and the circle diagram that shows them. */
export class QivParcellation {
  /** The nodes in the order of the circle: sorted by lobe, and so by half of the brain. */
  rois: ParcellationNode[] = [];
  /** For each node's index in the file, its position on the circle. */
  indexmap: number[] = [];
  lobeStats: LobeRow[] = [];
  readonly midlobe = lobesInHalf + 1;
  /**
   * The circle positions of the last node in the right half of the brain, and of the very last
   * node.
   */
  midpoint = -1;
  maxpoint = -1;
  description = "";

  viewport: CanvasArea = { x0: 0, y0: 0, x1: 0.99, y1: 0.71 };
  box: CircleScale["box"] = [0, 0, 100, 100];
  radius = 1;
  offset = 80;
  thickness = 20;
  scalefactor = 1;
  /** The radius of a node's dot, in pixels. */
  actualnoderadius = 1;
  normallength = 70;
  linethickness = 1;

  // Files

  /**
   * Reads a node file, whose name tells its form. Returns the number of nodes, or 0 if the text
   * can't be read.
   */
  loadrois(text: string, filename: string, doerror: ErrorCallback): number {
    const isMap = util.fileExtension(filename) === "txt";
    const count = isMap
      ? this.parsetext(text, filename, doerror)
      : this.parsejson(text, filename, doerror);
    if (count > 0) this.createLobeStats();
    return count;
  }

  parsejson(text: string, filename: string, doerror: ErrorCallback): number {
    return this.take(() => parseNodeJson(text, filename), filename, doerror);
  }

  parsetext(text: string, filename: string, doerror: ErrorCallback): number {
    return this.take(() => parseNodeMap(text, filename), filename, doerror);
  }

  private take(read: () => NodeDefinitions, filename: string, doerror: ErrorCallback): number {
    try {
      const { nodes, description } = read();
      const undrawn = { cx: 0, cy: 0, nx: 0, ny: 1, angle: 0 };
      this.rois = nodes.map((node, index) => ({ ...node, index, ...undrawn }));
      this.description = description;
      console.log("++++ Node definitions from", filename, nodes.length, description);
      return nodes.length;
    } catch (error) {
      doerror(reasonText(error));
      return 0;
    }
  }

  createLobeStats(): void {
    if (this.rois.length < 2) {
      console.log("--- bad rois cannot createLobeStats");
      return;
    }
    this.rois.sort((a, b) => circleOrder(a) - circleOrder(b));
    this.indexmap = new Array<number>(this.rois.length);
    const last = Math.max(...this.rois.map(({ attr }) => attr[0]));
    this.lobeStats = Array.from({ length: last + 1 }, () => [-1, -1, -1]);
    this.rois.forEach(({ index, attr }, position) => {
      this.indexmap[index] = position;
      const row = this.lobeStats[attr[0]];
      if (row[0] < 0) row[0] = position;
      row[1] = position;
      row[2] = position - row[0] + 1;
    });
    this.maxpoint = this.rois.length - 1;
    const rightLobes = this.lobeStats.slice(1, this.midlobe);
    this.midpoint = Math.max(-1, ...rightLobes.map(([, end]) => end));
  }

  /** The nodes in the order of their file. */
  getNodesInFileOrder(): ParcellationNode[] {
    return [...this.rois].sort((a, b) => a.index - b.index);
  }

  serialize(): string {
    return formatNodeJson({ nodes: this.getNodesInFileOrder(), description: this.description });
  }

  /**
   * A matrix with a row for each node: its position and its codes.
   * @public
   */
  creatematrix(): number[][] {
    return this.getNodesInFileOrder().map(({ x, y, z, attr }) => [x, y, z, ...attr]);
  }

  createParcellationFromImage(
    parcimage: QivWebImage,
    atlas: QivWebImage,
    description: string,
  ): string {
    return formatNodeJson(createNodesFromImage(parcimage, atlas, description));
  }

  createParcellationFromText(
    text: string,
    filename: string,
    atlas: QivWebImage,
    description: string,
  ): string {
    return formatNodeJson(createNodesFromText(text, filename, atlas, description));
  }

  /**
   * The file index of the nearest node within 10 mm of a point in MNI space; −1 if there is none.
   */
  findMNIPoint(x: number, y: number, z: number, _context?: unknown): number {
    let nearest = { index: -1 };
    let distance = 10;
    for (const node of this.rois) {
      const between = Math.hypot(node.x - x, node.y - y, node.z - z);
      if (between > distance) continue;
      [nearest, distance] = [node, between];
    }
    return nearest.index;
  }

  /** The node with this index in the file. */
  getNode(index: number): ParcellationNode {
    return this.rois[this.indexmap[index]];
  }

  // The circle

  setViewport(x0: number, y0: number, x1: number, y1: number): void {
    this.viewport = { x0, y0, x1, y1 };
  }

  private hasCircle(): boolean {
    return this.box[0] < this.box[2];
  }

  private isOnLeft(position: number): boolean {
    return position <= this.midpoint;
  }

  private halfOf(position: number): HalfCircle {
    return this.isOnLeft(position) ? [0, this.midpoint] : [this.midpoint + 1, this.maxpoint];
  }

  getCanvasBounds(context: CanvasRenderingContext2D): CanvasRectangle {
    const { width, height } = drawingSize(context);
    const circle = fitCircle(this.viewport, { width, height });
    Object.assign(this, circle ?? noCircle);
    if (!circle) {
      console.log("height is too small");
      return [0, 0, 0, 0];
    }
    const { x0, y0, x1, y1 } = this.viewport;
    return [x0 * width, y0 * height, (x1 - x0) * width, (y1 - y0) * height];
  }

  clearCanvas(context: CanvasRenderingContext2D): CanvasRectangle {
    const bounds = this.getCanvasBounds(context);
    context.fillStyle = "#ffffff";
    context.fillRect(...bounds);
    return bounds;
  }

  getCenterLocation(position: number): { x: number; y: number } {
    const [left, top, right, bottom] = this.box;
    const aside = this.isOnLeft(position) ? -this.offset / 2 : this.offset / 2;
    return { x: (left + right) / 2 + aside, y: (top + bottom) / 2 };
  }

  getPointLocationAndNormal(
    position: number,
  ): Pick<ParcellationNode, "nx" | "ny" | "angle"> & { x: number; y: number } {
    const angle = angleOf(position, this.halfOf(position), this.isOnLeft(position));
    const radians = (angle * Math.PI) / 180;
    const [nx, ny] = [-Math.cos(radians), Math.sin(radians)];
    const center = this.getCenterLocation(position);
    return { x: center.x + this.radius * nx, y: center.y + this.radius * ny, nx, ny, angle };
  }

  getNonSidedLobeColor(lobe: number): string {
    const [red, green, blue] = util.objectmapcolormap[unsidedLobe(lobe)] ?? [0, 0, 0];
    return `rgb(${red},${green},${blue})`;
  }

  /** The colour for text on the colour of a lobe. */
  getInverseNonSidedLobeColor(lobe: number): string {
    return brightLobes.includes(unsidedLobe(lobe)) ? "#ffffff" : "#000000";
  }

  drawCircles(context: CanvasRenderingContext2D): void {
    if (!this.hasCircle()) {
      console.log("draw circles, bad box", this.box[0], this.box[2]);
      return;
    }
    const bounds = this.clearCanvas(context);
    this.drawLobes(context);
    const { rois, radius, maxpoint } = this;
    this.actualnoderadius = (radius * 3.1415) / (0.75 * (maxpoint + 1)) / 2;
    rois.forEach((node, position) => {
      const { x, y, nx, ny, angle } = this.getPointLocationAndNormal(position);
      Object.assign(node, { cx: x, cy: y, nx, ny, angle });
      context.fillStyle = this.getNonSidedLobeColor(node.attr[0]);
      context.beginPath();
      context.arc(x, y, this.actualnoderadius, 0, 2 * Math.PI);
      context.fill();
    });
    this.drawNumbers(context);
    context.strokeStyle = "#cccccc";
    context.lineWidth = 1;
    context.strokeRect(...bounds);
  }

  private drawLobes(context: CanvasRenderingContext2D): void {
    context.lineWidth = this.thickness;
    this.lobeStats.forEach(([first, last], lobe) => {
      if (lobe === 0 || first < 0) return;
      const { x, y } = this.getCenterLocation(first);
      const arc = arcOf(first, last, this.halfOf(first), this.isOnLeft(first));
      context.strokeStyle = this.getNonSidedLobeColor(lobe);
      context.beginPath();
      context.arc(x, y, this.radius + 1.5 * this.thickness, ...arc);
      context.stroke();
    });
  }

  /** Draws a tick at every tenth node, and the names of the halves of the brain. */
  drawNumbers(context: CanvasRenderingContext2D): void {
    if (!this.hasCircle()) return;
    context.lineWidth = 2 * this.linethickness;
    for (let position = 9; position <= this.maxpoint; position += 10) {
      const { cx, cy, nx, ny } = this.rois[position];
      const [from, to] = [3 * this.actualnoderadius, 2 * this.thickness];
      context.strokeStyle = position % 20 === 9 ? "rgb(64,64,64)" : "rgb(32,32,32)";
      context.beginPath();
      context.moveTo(cx + from * nx, cy + from * ny);
      context.lineTo(cx + to * nx, cy + to * ny);
      context.stroke();
    }
    const [left, top, right, bottom] = this.box;
    const { x0, x1 } = this.viewport;
    const { width } = drawingSize(context);
    const size = getfontsize({ width: (x1 - x0) * width || width });
    if (right - left <= 10 * size || bottom - top <= 10 * size) return;
    context.fillStyle = "rgb(32,32,32)";
    context.font = `${size}px Arial`;
    context.textBaseline = "alphabetic";
    context.textAlign = "left";
    context.fillText("Right", left + 10, top + 20);
    context.textAlign = "right";
    context.fillText("Left", right - 10, top + 20);
  }

  /** Draws a pointer from the middle of the circle to a node, given by its index in the file. */
  drawPoint(node: number, context: CanvasRenderingContext2D): void {
    if (!this.hasCircle() || this.viewport.x0 === this.viewport.x1) return;
    const [left, top, right, bottom] = this.box;
    context.clearRect(left, top, right - left, bottom - top);
    if (node < 0) return;
    const { cx, cy, nx, ny } = this.getNode(node);
    const half = this.getCenterLocation(this.indexmap[node]);
    const [x, y] = [(left + right) / 2, (top + bottom) / 2];
    const reach = 2 * this.thickness;
    context.strokeStyle = "#000000";
    context.lineWidth = 2;
    context.beginPath();
    context.moveTo(x, y);
    context.bezierCurveTo(
      ...([(half.x + cx) / 2, (half.y + cy) / 2] as const),
      ...([cx, cy, cx + reach * nx, cy + reach * ny] as const),
    );
    context.stroke();
    context.beginPath();
    context.arc(x, y, 3, 0, 2 * Math.PI);
    context.stroke();
  }

  /** The file index of the node at a place on the canvas; −1 if there is none. */
  findPoint(x: number, y: number, context: CanvasRenderingContext2D): number {
    const [left, top, right, bottom] = this.box;
    if (x < left || x > right || y < top || y > bottom) return -1;
    const middle = ((this.viewport.x0 + this.viewport.x1) / 2) * drawingSize(context).width;
    const isLeft = x < middle;
    const center = this.getCenterLocation(isLeft ? 0 : this.maxpoint);
    const across = (isLeft ? Math.min(x, center.x) : Math.max(x, center.x)) - center.x;
    const angle = (Math.atan2(y - center.y, -across) * 180) / Math.PI;
    const tolerance = 180 / this.rois.length;
    let nearest = -1;
    let distance = middle / 2;
    this.rois.forEach((node, position) => {
      if (this.isOnLeft(position) !== isLeft) return;
      if (angleBetween(node.angle, angle) >= tolerance) return;
      const between = Math.abs((node.cx - x) * node.nx + (node.cy - y) * node.ny);
      if (between < distance) [nearest, distance] = [node.index, between];
    });
    return nearest;
  }

  /**
   * Draws lines from the first lobe to all others, to check the layout.
   * @public
   */
  drawLines(context: CanvasRenderingContext2D): void {
    const [first, last] = this.lobeStats[1] ?? [-1, -1];
    if (first < 0) return;
    const from = this.rois[Math.floor((last - first) / 2)];
    const inwards = ({ cx, cy, nx, ny }: ParcellationNode) =>
      [cx - this.normallength * nx, cy - this.normallength * ny] as const;
    context.lineWidth = this.linethickness;
    this.lobeStats.forEach(([position], lobe) => {
      if (lobe < 2 || position < 0) return;
      const to = this.rois[position];
      context.strokeStyle = lobe % 2 === 0 ? "rgb(255,0,0)" : "rgb(0,0,255)";
      context.beginPath();
      context.moveTo(from.cx, from.cy);
      context.bezierCurveTo(...inwards(from), ...inwards(to), to.cx, to.cy);
      context.stroke();
    });
  }
}
