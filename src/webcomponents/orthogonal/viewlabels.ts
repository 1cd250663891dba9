import type { SurfaceSize } from "../../coreweb/viewgeometry.js";
import type { SliceNames } from "../viewer/anatomy.js";
import { lowestLetter } from "../viewer/bottomstrip.js";
import type { ViewLabel } from "../viewer/viewlabel.js";
import type { PlacedViewport } from "./displaymodes.js";

/** Only views that are wider than this have room for a name and letters on all sides, in pixels. */
const narrowestNamed = 200;
/** The smallest width of a visible view, in pixels. Display modes make hidden views narrower. */
const narrowestShown = 30;

function widthOf({ x0, x1 }: PlacedViewport, canvas: SurfaceSize): number {
  return (x1 - x0) * canvas.width;
}

/** Whether a view can be seen at all. */
export function isVisible(view: PlacedViewport, canvas: SurfaceSize): boolean {
  return widthOf(view, canvas) >= narrowestShown;
}

/** Whether a view has room for its name, letters on all sides and buttons. */
export function hasAllLabels(view: PlacedViewport, canvas: SurfaceSize): boolean {
  return widthOf(view, canvas) > narrowestNamed;
}

/** How far letters and buttons stand beside a view, in pixels. They never reach its neighbours. */
function marginBeside({ x0, shiftx, old }: PlacedViewport, { width }: SurfaceSize): number {
  return Math.min(0.25 * shiftx * width, 120, (x0 - old.x0) * width);
}

/**
 * The labels around a view: the letters for left and right, then those for top and bottom, and the
 * view's name.
 */
function labelSlice(
  view: PlacedViewport,
  canvas: SurfaceSize,
  { name, letters, half }: SliceNames,
  fontsize: number,
  lowest: number,
): ViewLabel[] {
  const { x0, y0, x1, y1, shifty } = view;
  const { width, height } = canvas;
  const dx = marginBeside(view, canvas);
  const dy = Math.min(0.25 * shifty * height, 50);
  const left = Math.max(2, x0 * width - (2 + dx));
  const right = Math.min(width - 2, x1 * width + dx + 2);
  const top = Math.max(fontsize + 2, Math.round((1 - y1) * height) - dy);
  const bottom = Math.min(lowest, Math.round((1 - y0) * height) + dy);
  const x = Math.round(width * (0.25 * x0 + 0.75 * x1) - 6);
  const y = Math.round(height * (1 - (y0 + y1) / 2) + 6);
  const title = half ? `${name} (${half})` : name;
  return [
    { text: letters[0], x: left, y, align: "left", baseline: "middle" },
    { text: letters[1], x: right, y, align: "right", baseline: "middle" },
    { text: letters[2], x, y: top, align: "center", baseline: "top" },
    { text: letters[3], x, y: bottom, align: "center", baseline: "alphabetic" },
    { text: title, x: left, y: top, align: "left", baseline: "alphabetic" },
  ];
}

/** The half of the head, within a sagittal view that is too small for its name. */
function labelHalf(
  { x0, y1 }: PlacedViewport,
  canvas: SurfaceSize,
  { half }: SliceNames,
): ViewLabel[] {
  const [x, y] = [x0 * canvas.width + 4, (1 - y1) * canvas.height + 4];
  return half ? [{ text: `(${half})`, x, y, align: "left", baseline: "top" }] : [];
}

/**
 * The labels around the views of planes 0, 1 and 2. Even small views have their letters for left and
 * right. No letter stands below `lowest`, in pixels from the top.
 */
export function labelSlices(
  views: readonly PlacedViewport[],
  canvas: SurfaceSize,
  slices: readonly SliceNames[],
  fontsize: number,
  lowest = lowestLetter * canvas.height,
): ViewLabel[] {
  return slices.flatMap((slice, plane) => {
    const view = views[plane];
    if (!isVisible(view, canvas)) return [];
    const labels = labelSlice(view, canvas, slice, fontsize, lowest);
    if (hasAllLabels(view, canvas)) return labels;
    return [...labels.slice(0, 2), ...labelHalf(view, canvas, slice)];
  });
}

/** The places of a view's arrow buttons, in pixels from the top left corner of the canvas. */
export function placeArrows(
  view: PlacedViewport,
  canvas: SurfaceSize,
  iconSize: number,
): { left: number; right: number; top: number } {
  const margin = marginBeside(view, canvas);
  const upperQuarter = 1 - (0.75 * view.y1 + 0.25 * view.y0);
  return {
    left: Math.max(0, Math.round(view.x0 * canvas.width - (2 + margin))),
    right: Math.round(view.x1 * canvas.width + margin - (iconSize + 1)),
    top: Math.round(upperQuarter * canvas.height),
  };
}
