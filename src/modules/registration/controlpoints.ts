import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** How far apart the control points of a grid may lie, in millimetres. */
export interface PointSpacing {
  default: number;
  low: number;
  high: number;
}

/**
 * Fits the usual spacing of human heads to an image. Small animals and the stacks of microscopes get
 * as many control points as a head. With the usual ones they could hardly be bent.
 */
export function fitPointSpacing(usual: PointSpacing, image: QivWebImage): PointSpacing {
  const spacing = image.getSpacing();
  const counts = image.getDimensions().slice(0, 3);
  const length = Math.max(...counts.map((count, axis) => count * spacing[axis]));
  if (length >= 100) return usual;
  const scale = Number((length / 200).toPrecision(2));
  return { default: usual.default * scale, low: usual.low * scale, high: usual.high * scale };
}
