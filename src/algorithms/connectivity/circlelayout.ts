/**
 * Computes where the nodes of a circle diagram stand. The right half of the brain is on the left,
 * as in a picture of a patient who faces the reader. All positions are in canvas pixels.
 */
import { getfontsize } from "../../core/fontsize.js";

/** An area of a canvas. The corners are fractions of its width and height, from the top left. */
export interface CanvasArea {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export interface CircleScale {
  /** The left, top, right and bottom edge. */
  box: [number, number, number, number];
  radius: number;
  /** The distance between the centres of the two half circles. */
  offset: number;
  /** The thickness of the arcs with the lobes' names. */
  thickness: number;
  scalefactor: number;
}

/** The measures of the diagram at scale 1. */
const design = { radius: 150, offset: 50, thickness: 20, margin: 130, width: 710, height: 400 };

const nothing: CircleScale["box"] = [0, 0, 0, 0];

/** Finds the largest diagram that fits into the area. Null if the area is too low for any. */
export function fitCircle(
  { x0, y0, x1, y1 }: CanvasArea,
  canvas: { width: number; height: number },
): CircleScale | null {
  const width = Math.trunc((x1 - x0) * canvas.width);
  const height = Math.trunc((y1 - y0) * canvas.height);
  const margin = 3 * getfontsize({ width });
  const inside = height - 2 * margin;
  if (inside < 0) return null;
  const scale = Math.min(width / design.width, inside / design.height);
  const left = x0 * canvas.width + design.margin * scale + (width - design.width * scale) / 2;
  const top = y0 * canvas.height + margin + (inside - design.height * scale) / 2;
  const [radius, offset, thickness] = [design.radius, design.offset, design.thickness].map(
    (length) => length * scale,
  );
  const across = 2 * radius + 5 * thickness;
  return {
    box: [left, top, left + across + offset, top + across],
    radius,
    offset,
    thickness,
    scalefactor: scale,
  };
}

export const noCircle: CircleScale = {
  box: nothing,
  radius: 0,
  offset: 0,
  thickness: 0,
  scalefactor: 0,
};

/**
 * The first and the last position on a half circle. If the last is smaller, the half circle is
 * empty.
 */
export type HalfCircle = [first: number, last: number];

/** How far down a half circle a position lies, from 0 to 1. A single node stands in the middle. */
function shareOf(position: number, [first, last]: HalfCircle): number {
  return last > first ? (position - first) / (last - first) : 0.5;
}

/** The angle of a position in degrees, 0 to 360, counterclockwise from the left. */
export function angleOf(position: number, half: HalfCircle, isLeft: boolean): number {
  const turn = 180 * shareOf(position, half);
  const angle = isLeft ? 270 + turn : 270 - turn;
  return angle > 360 ? angle - 360 : angle;
}

/** The smaller angle between two directions, in degrees. */
export function angleBetween(a: number, b: number): number {
  const difference = Math.abs(a - b) % 360;
  return Math.min(difference, 360 - difference);
}

/**
 * The angles between which an arc covers some positions, as the canvas takes them: clockwise, in
 * radians.
 */
export function arcOf(
  first: number,
  last: number,
  half: HalfCircle,
  isLeft: boolean,
): [from: number, to: number] {
  const share = (position: number) =>
    half[1] > half[0] ? (position - half[0]) / (half[1] - half[0]) : position < first ? 0 : 1;
  const degrees = isLeft
    ? [270 - 180 * share(last + 0.5), 270 - 180 * share(first - 0.5)]
    : [270 + 180 * share(first - 0.5), 270 + 180 * share(last + 0.5)];
  return degrees.map((angle) => (angle * Math.PI) / 180) as [number, number];
}
