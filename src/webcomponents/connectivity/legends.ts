/**
 * Draws the legends around the circle: the colours of the lobes, the matrices, and the chosen node.
 */
import * as util from "../../core/qiv_util.js";
import { drawingSize } from "../../core/drawingsize.js";
import { getfontsize } from "../../core/fontsize.js";
import type { ConnMatrix } from "../../algorithms/connectivity/qiv_connmatrix.js";
import type { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";
import { drawMatrixPicture } from "./matrixpictures.js";
import { gui_BrodLabels, gui_Lobes, gui_Networks } from "./vocabulary.js";

/**
 * The codes 1 to 10. The same lobe in the other half has a code that is higher by 10.
 */
const lobePairs = Array.from({ length: 10 }, (_, i) => i + 1);

/**
 * The lobes that have nodes in at least one half of the brain, by their codes in the right half.
 */
function usedLobes({ lobeStats }: QivParcellation): number[] {
  // A lobe without statistics counts as 0. For code 3 the filter adds the counts of 3 and 13.
  const count = (lobe: number) => util.range(lobeStats[lobe]?.[2] ?? 0, 0, 10_000);
  return lobePairs.filter((lobe) => count(lobe) + count(lobe + 10) > 0);
}

/**
 * Puts the two matrix squares into the gap left of the circle, and the lobes near the right edge
 * with the title above. Where the space is too small it draws nothing at all, not even the
 * squares.
 */
export function drawLegends(
  context: CanvasRenderingContext2D,
  parcellation: QivParcellation,
  conndata: ConnMatrix,
  showlegend: boolean,
): void {
  const { viewport, box } = parcellation;
  // The box holds left, top, right and bottom in pixels, whereas the viewport holds fractions of
  // the canvas.
  const boxHeight = box[3] - box[1];
  if (parcellation.lobeStats.length === 0 || viewport.x0 === viewport.x1 || boxHeight < 100) return;
  const { width: canvasWidth } = drawingSize(context);
  const width = Math.floor((viewport.x1 - viewport.x0) * canvasWidth);
  const [size, largeSize] = [getfontsize({ width }), getfontsize({ width }, true)];
  const left = Math.floor(viewport.x0 * canvasWidth);
  const gap = box[0] - left;
  const side = 0.8 * gap;

  // One row for the heading and two for each of up to ten lobes, with some room to spare: the
  // tenth entry ends 21.5 rows down.
  const rows = 22;
  let pitch = Math.round(1.5 * size);
  // Squeezes the rows into a low box. Text of 12 pixels wants rows of 18, or 404 pixels in all; a
  // box of 300 gives rows of 13.3. A box of 200 would give 8.7, which is below the limit of 9 on
  // the next line, so nothing is drawn.
  if (rows * pitch + 8 > boxHeight) pitch = (boxHeight - 8) / rows;
  if (pitch < 0.75 * size || side < 50) return;

  context.textBaseline = "alphabetic";
  if (showlegend) {
    const legendWidth = Math.min(0.8 * gap, 8 * size);
    drawLobes(context, parcellation, {
      x: width - legendWidth - 8,
      y: box[1] + 4,
      width: legendWidth,
      height: rows * pitch + 8,
      pitch,
      size,
      largeSize,
    });
    // The title needs twice its text size above the circle.
    if (2 * largeSize < box[1]) drawTitle(context, parcellation, largeSize);
  }

  // The height of both squares with the space for their names. It centres them in the box: sides
  // of 100 need 288 pixels, so in a box of 400 they start 56 below its top. If they need more than
  // the box has, they start at its top.
  const needed = 2 * (side + 29) + 30;
  const top = box[1] + Math.max(0, (boxHeight - needed) / 2);
  // Shrinks the squares until both fit with their names: in a box of 400, a side of 200 becomes
  // 160, and the second square ends 389 pixels below the top.
  const square = Math.min(side, (boxHeight - 80) / 2);
  // With the legends hidden, the squares are still painted, but blank.
  const common = { left: left + 0.1 * gap, size: square, fontsize: size, isEmpty: !showlegend };
  drawMatrixPicture(context, conndata, parcellation, true, { ...common, top: top + 30 });
  drawMatrixPicture(context, conndata, parcellation, false, { ...common, top: top + square + 69 });
}

/**
 * The inner area of the lobe legend in pixels. Its grey background reaches 4 pixels further on
 * each side.
 */
interface LegendPlace {
  x: number;
  y: number;
  width: number;
  height: number;
  /** Half the distance between the entries of two lobes, in pixels. */
  pitch: number;
  size: number;
  largeSize: number;
}

function drawLobes(
  context: CanvasRenderingContext2D,
  parcellation: QivParcellation,
  { x, y, width, height, pitch, size, largeSize }: LegendPlace,
): void {
  context.fillStyle = "#cccccc";
  context.fillRect(x - 4, y - 4, width + 8, height);
  context.fillStyle = "#000000";
  context.font = `${largeSize}px Arial`;
  context.textAlign = "left";
  context.fillText("'Lobes'", x + 5, y + pitch);
  context.font = `${size}px Arial`;
  context.textAlign = "center";
  usedLobes(parcellation).forEach((lobe, i) => {
    const top = y + 2 * pitch * (i + 1);
    context.fillStyle = parcellation.getNonSidedLobeColor(lobe);
    context.fillRect(x, top, width, 1.5 * pitch);
    context.fillStyle = parcellation.getInverseNonSidedLobeColor(lobe);
    // An entry stands for both halves of the brain, so the mark of the right half is removed.
    const name = gui_Lobes[lobe].replace(/^R-/, "");
    // The last argument makes the canvas squeeze a name that is wider than the entry.
    context.fillText(name, x + width / 2, top + pitch, width);
  });
}

function drawTitle(
  context: CanvasRenderingContext2D,
  { box, description, rois }: QivParcellation,
  size: number,
): void {
  context.fillStyle = "#000000";
  context.font = `${size}px Arial`;
  context.textAlign = "center";
  const text = `Using node definitions from ${description} with ${rois.length} nodes.`;
  context.fillText(
    text,
    (box[0] + box[2]) / 2,
    box[1] - (box[1] - size) / 2,
    drawingSize(context).width,
  );
}

/** A point in MNI space, and the index of the node there, or −1. */
export type MniPoint = [x: number, y: number, z: number, node: number];

/**
 * Writes the sum of a node's connections. It is rounded, since sums of fractions such as 0.1 end in
 * meaningless digits.
 */
export function writeDegree(degree: number): string {
  // Number() drops the zeros that toPrecision adds: 0.30000000000000004 becomes "0.300000" and
  // then "0.3". From a million upwards, digits before the point are rounded too.
  return String(Number(degree.toPrecision(6)));
}

/** Describes a point and its node in two lines of text. */
export function describeNode(
  parcellation: QivParcellation,
  conndata: ConnMatrix,
  [x, y, z, node]: MniPoint,
): [string, string] {
  const place = [x, y, z].join();
  if (node < 0) return [`MNI=(${place})`, ""];
  const [lobe, , network, area] = parcellation.getNode(node).attr;
  const names = [
    gui_Lobes[lobe] ?? "unknown",
    gui_Networks[network] ?? "unknown",
    gui_BrodLabels[area] ?? "n/a",
  ];
  // Without statistics the text about the degree is left out.
  const degrees = conndata.statMatrix?.[node].map(writeDegree);
  const strength = degrees ? `, (Degree: p=${degrees[0]}, n=${degrees[1]}, s=${degrees[2]}) ` : "";
  return [
    `Node:${node + 1} ( ${names.join(", ")}).`,
    ` MNI=(${place})${strength} (sorted=${parcellation.indexmap[node] + 1})`,
  ];
}

/** Writes both lines below the circle, where there is room for them. */
export function drawNodeText(
  context: CanvasRenderingContext2D,
  { box, viewport }: QivParcellation,
  lines: readonly string[],
): void {
  if (box[0] >= box[2] || viewport.x0 === viewport.x1) return;
  const { width, height } = drawingSize(context);
  const size = getfontsize({ width: (viewport.x1 - viewport.x0) * width });
  // The two lines need 3.5 text sizes below the circle, or they aren't drawn.
  if (height - box[3] - 5 <= 3.5 * size) return;
  context.fillStyle = "#000000";
  context.font = `${size}px Arial`;
  context.textAlign = "center";
  context.textBaseline = "alphabetic";
  lines.forEach((line, i) => {
    // Counted up from the bottom of the viewport: with a size of 20 and a bottom at 800, the lines
    // stand at 760 and 790.
    const baseline = viewport.y1 * height - (i === 0 ? 2 : 0.5) * size;
    context.fillText(line, ((viewport.x0 + viewport.x1) / 2) * width, baseline);
  });
}
