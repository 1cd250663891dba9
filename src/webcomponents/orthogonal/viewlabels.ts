import type { Plane, Vec3 } from "../../core/types.js";
import type { SurfaceSize } from "../../coreweb/viewgeometry.js";
import { anatomy, axesInPlane } from "../viewer/anatomy.js";
import type { PlacedViewport } from "./displaymodes.js";

/** Where letters, name and arrow buttons stand around a view, in pixels of the canvas. */
export interface LabelPlaces {
  xmin: number;
  xmid: number;
  xmax: number;
  ymin: number;
  ymid: number;
  ymax: number;
  /** How far letters and buttons stand outside the view. */
  outside: number;
}

/** Narrower views, in pixels, have no labels. */
const narrowestLabelled = 200;

export function hasLabels({ x0, x1 }: PlacedViewport, canvas: SurfaceSize): boolean {
  return (x1 - x0) * canvas.width > narrowestLabelled;
}

export function placeLabels(
  { x0, y0, x1, y1, shiftx, shifty, old }: PlacedViewport,
  { width, height }: SurfaceSize,
  fontsize: number,
): LabelPlaces {
  // Beyond its place a view has neighbours.
  const dx = Math.min(0.25 * shiftx * width, 120, (x0 - old.x0) * width);
  const dy = Math.min(0.25 * shifty * height, 50);
  return {
    xmin: Math.max(2, x0 * width - (2 + dx)),
    xmid: Math.round(width * (0.25 * x0 + 0.75 * x1) - 6),
    xmax: Math.min(width - 2, x1 * width + dx + 2),
    ymin: Math.max(fontsize + 2, Math.round((1 - y1) * height) - dy),
    ymid: Math.round(height * (1 - (y0 + y1) / 2) + 6),
    ymax: Math.min(0.9 * height, Math.round((1 - y0) * height) + dy),
    outside: dx,
  };
}

/** Writes the name of a view and what lies at its four sides, whichever way the image is stored. */
export function drawViewLabels(
  context: CanvasRenderingContext2D,
  plane: Plane,
  invaxis: Vec3,
  places: LabelPlaces,
): void {
  const { xmin, xmid, xmax, ymin, ymid, ymax } = places;
  const { name, letters } = anatomy[invaxis[plane]];
  const write = (
    text: string,
    x: number,
    y: number,
    align: CanvasTextAlign,
    base: CanvasTextBaseline,
  ) => {
    context.textAlign = align;
    context.textBaseline = base;
    context.fillText(text, x, y);
  };
  write(letters[0], xmin, ymid, "left", "middle");
  write(letters[1], xmax, ymid, "right", "middle");
  write(letters[2], xmid, ymin, "center", "top");
  write(letters[3], xmid, ymax, "center", "alphabetic");
  write(name + axesInPlane[plane], xmin, ymin, "left", "alphabetic");
}
