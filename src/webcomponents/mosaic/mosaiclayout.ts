/** Places the views of a mosaic, and the labels in them. */
import * as util from "../../core/qiv_util.js";
import type { Plane } from "../../core/types.js";
import type { Qiv_Viewport, SurfaceSize } from "../../coreweb/viewgeometry.js";
import { smallestLabel } from "../viewer/anatomy.js";
import { stripPart } from "../viewer/bottomstrip.js";
import type { ViewLabel } from "../viewer/viewlabel.js";

export const MAXROWS = 8;
export const MAXCOLS = 8;
export const MAXVIEWERS = MAXROWS * MAXCOLS;

/** The part of its cell that a view fills. The rest separates it from the next view. */
const viewPart = 0.98;
const largestIncrement = 20;
/** Only views that are wider than this have labels, in pixels. */
const narrowestLabelled = 150;

export interface Grid {
  rows: number;
  columns: number;
}

/**
 * The place of a view in the grid. The first view is at the bottom left. The next ones follow to the
 * right, then in the row above. `start` and `share` are the viewer's part of the canvas. Views outside
 * the grid have no area.
 */
export function viewportInGrid(
  view: number,
  { rows, columns }: Grid,
  { width, height }: SurfaceSize,
  [start, share]: readonly [start: number, width: number],
): Qiv_Viewport {
  const index = Math.floor(util.range(view, 0, MAXVIEWERS - 1));
  if (index >= rows * columns) return { x0: 0, y0: 0, x1: 0, y1: 0 };
  const room = { width: share * width, height: (1 - stripPart) * height };
  // The added hundredth keeps the outer views away from the edges.
  const side = Math.min(room.width / (columns + 0.01), room.height / (rows + 0.01));
  const cell = { width: side / room.width, height: side / height };
  const column = index % columns;
  const row = (index - column) / columns;
  const x = cell.width * column + 0.5 * (1 - cell.width * columns);
  const y = cell.height * row + 0.5 * (1 + stripPart - cell.height * rows);
  return {
    x0: share * x + start,
    y0: y,
    x1: share * (x + viewPart * cell.width) + start,
    y1: y + viewPart * cell.height,
  };
}

export function limitGrid(rows: number, columns: number): Grid {
  return {
    rows: util.range(Math.round(rows || 0), 1, MAXROWS),
    columns: util.range(Math.round(columns || 0), 1, MAXCOLS),
  };
}

/** Limits the first slice to those of the image, and the step from view to view, which is never 0. */
export function limitSlices(
  first: number,
  increment: number,
  count: number,
): { first: number; increment: number } {
  return {
    first: util.range(Math.floor(first || 0), 0, count - 1),
    increment: util.range(Math.floor(increment || 1), -largestIncrement, largestIncrement),
  };
}

export function hasLabels({ x0, x1 }: Qiv_Viewport, { width }: SurfaceSize): boolean {
  return (x1 - x0) * width > narrowestLabelled;
}

/**
 * The labels inside a view: its name, and letters for the left, right, top and bottom. Small views have
 * a smaller font, and very small ones no labels.
 */
export function labelView(
  view: Qiv_Viewport,
  canvas: SurfaceSize,
  name: string,
  [left, right, top, bottom]: Iterable<string>,
  usualFont: number,
): { labels: ViewLabel[]; fontsize: number } {
  const { x0, y0, x1, y1 } = view;
  const { width, height } = canvas;
  const size = (x1 - x0) * width;
  const fontsize = Math.min(Math.max(usualFont, smallestLabel), Math.round(0.06 * size));
  if (!hasLabels(view, canvas)) return { labels: [], fontsize };
  const across = (part: number) => Math.round(((1 - part) * x0 + part * x1) * width);
  const down = (part: number) => Math.round((1 - ((1 - part) * y0 + part * y1)) * height);
  const labels: ViewLabel[] = [
    { text: left, x: across(0.02), y: down(0.5), align: "start", baseline: "middle" },
    { text: right, x: across(0.98), y: down(0.5), align: "end", baseline: "middle" },
    { text: bottom, x: across(0.7), y: down(0.02), align: "end", baseline: "bottom" },
    { text: top, x: across(0.7), y: down(0.98), align: "end", baseline: "top" },
    {
      text: name,
      x: across(0.2),
      y: down(0.02),
      room: 0.42 * size,
      align: "start",
      baseline: "bottom",
    },
  ];
  return { labels, fontsize };
}

/** The half of the head, within a sagittal view that has no room for other labels. */
export function labelHalf({ x0, y0 }: Qiv_Viewport, canvas: SurfaceSize, half: string): ViewLabel {
  const [x, y] = [x0 * canvas.width + 2, (1 - y0) * canvas.height - 2];
  return { text: half, x, y, align: "left", baseline: "bottom" };
}

/**
 * The letters for the left, right, top and bottom of a grid whose views are too small for labels. They
 * stand outside the grid if there is room, otherwise just inside its edges. The first argument is the
 * place of the whole grid.
 */
export function labelGrid(
  { x0, y0, x1, y1 }: Qiv_Viewport,
  { width, height }: SurfaceSize,
  [left, right, top, bottom]: Iterable<string>,
  fontsize: number,
): ViewLabel[] {
  const room = fontsize + 4;
  const [start, end] = [x0 * width, x1 * width];
  const [upper, lower] = [(1 - y1) * height, (1 - y0) * height];
  const isBeside = start > room && width - end > room;
  const isAbove = upper > room;
  const [across, down] = [0.5 * (start + end), 0.5 * (upper + lower)];
  return [
    { text: left, x: start + (isBeside ? -4 : 2), y: down, align: isBeside ? "right" : "left" },
    { text: right, x: end + (isBeside ? 4 : -2), y: down, align: isBeside ? "left" : "right" },
    { text: top, x: across, y: isAbove ? upper - 0.6 * room : upper + 0.6 * room },
    { text: bottom, x: across, y: isAbove ? lower + 0.6 * room : lower - 0.6 * room },
  ].map((label) => ({ align: "center", baseline: "middle", ...label }) as ViewLabel);
}

/** Half the width that a view must show to contain the whole slice, in millimetres. */
export function widthOfView(imagesize: readonly number[], plane: Plane): number {
  return 0.6 * Math.max(...imagesize.filter((_, axis) => axis !== plane));
}
