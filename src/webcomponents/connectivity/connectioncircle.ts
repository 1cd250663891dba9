import type { ConnMatrix, NodePair } from "../../algorithms/connectivity/qiv_connmatrix.js";
import type { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { Painter } from "../page/sharedcanvas.js";
import type { Connections } from "./connectivitydata.js";
import { describeNode, drawLegends, drawNodeText, type MniPoint } from "./legends.js";

interface CircleContent {
  nodes: QivParcellation;
  matrices: ConnMatrix;
  connections: readonly Connections[];
}

/** The marks and legends on the circle and beside it. */
export interface CircleMarks {
  nodes: QivParcellation;
  matrices: ConnMatrix;
  point: MniPoint;
  showlegend: boolean;
}

/** Draws the circle of all nodes, curves for their connections, and legends around it. */
export class ConnectionCircle {
  /**
   * The circle is drawn in memory first. On a visible canvas, tens of thousands of curves would
   * take seconds without a graphics card.
   */
  private readonly picture = document
    .createElement("canvas")
    .getContext("2d", { willReadFrequently: true })!;
  private content: CircleContent | null = null;
  private marks: CircleMarks | null = null;

  constructor(private readonly layout: ViewerLayoutElement) {}

  connect(signal: AbortSignal): void {
    this.layout.lowerCanvas.add(this.paintCircle, signal);
    this.layout.upperCanvas.add(this.paintMarks, signal);
  }

  /** Draws the circle again, if the viewport of the nodes has room for it. */
  draw(nodes: QivParcellation, matrices: ConnMatrix, connections: readonly Connections[]): void {
    this.content = { nodes, matrices, connections };
    this.drawPicture(this.content, window.devicePixelRatio);
    this.layout.lowerCanvas.requestPaint();
  }

  private drawPicture({ nodes, matrices, connections }: CircleContent, scale: number): void {
    const { picture } = this;
    const { width, height } = this.layout.getcanvas();
    // Setting the size also clears the canvas.
    Object.assign(picture.canvas, { width: scale * width, height: scale * height });
    picture.scale(scale, scale);
    const [, , room] = nodes.clearCanvas(picture);
    if (room <= 0) return;
    nodes.drawCircles(picture);
    for (const { set, positive, negative } of connections) {
      const bend = set.length * nodes.scalefactor;
      const draw = (pairs: NodePair[], color: string) =>
        matrices.drawLines(nodes, pairs, color, picture, bend, set.thickness);
      draw(positive, set.poscolor);
      draw(negative, set.negcolor);
    }
  }

  mark(marks: CircleMarks): void {
    this.marks = marks;
    this.layout.upperCanvas.requestPaint();
  }

  private readonly paintCircle: Painter = (context, { width, height }) => {
    const { picture, content } = this;
    if (!content) return;
    const scale = context.getTransform().a;
    if (scale !== picture.getTransform().a) this.drawPicture(content, scale);
    context.drawImage(picture.canvas, 0, 0, width, height);
  };

  private readonly paintMarks: Painter = (context) => {
    if (!this.marks) return;
    const { nodes, matrices, point, showlegend } = this.marks;
    if (showlegend) nodes.drawPoint(point[3], context);
    drawLegends(context, nodes, matrices, showlegend);
    if (showlegend) drawNodeText(context, nodes, describeNode(nodes, matrices, point));
  };

  /** The index of the node under the mouse, in the order of the node file, or −1. */
  findNode(nodes: QivParcellation, { clientX, clientY }: MouseEvent): number {
    const { left, top } = this.layout.getcanvas().getBoundingClientRect();
    return nodes.findPoint(clientX - left, clientY - top, this.picture);
  }
}
