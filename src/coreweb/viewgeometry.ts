import type { Vector3 } from "three";

/**
 * A part of the drawing surface. `x0` and `x1` are fractions of its width from the left, `y0` and
 * `y1` fractions of its height from below.
 */
export interface Qiv_Viewport {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** The size of the drawing surface, in pixels. */
export interface SurfaceSize {
  width: number;
  height: number;
}

interface Point {
  x: number;
  y: number;
  z: number;
}

/** A camera as viewer states keep it. */
export interface CameraRecord {
  position: Point;
  up: Point;
  target: Point;
  /** Values below 1 magnify. */
  zoomFactor: number;
  bottom: number;
  top: number;
  left: number;
  right: number;
}

/**
 * Where a pointer stands in a view: from −1 to 1, to the right and upwards. `x` and `y` are pixels
 * from the surface's top left corner. Null outside the view and on its border.
 */
export function positionInView(
  { x0, y0, x1, y1 }: Qiv_Viewport,
  { width, height }: SurfaceSize,
  x: number,
  y: number,
): [number, number] | null {
  const position: [number, number] = [
    (2 * (x - x0 * width)) / ((x1 - x0) * width) - 1,
    (2 * (height - (y + 1) - y0 * height)) / ((y1 - y0) * height) - 1,
  ];
  return position.every((value) => Math.abs(value) < 1) ? position : null;
}

/** The view in pixels from the surface's bottom left corner; null if it has no area to draw in. */
export function pixelsOfView(
  { x0, y0, x1, y1 }: Qiv_Viewport,
  { width, height }: SurfaceSize,
): [left: number, bottom: number, width: number, height: number] | null {
  // Without this shift by a pixel, views at the edge of the surface would fail the test below.
  const pixels: [number, number, number, number] = [
    1 + x0 * width,
    1 + y0 * height,
    (x1 - x0) * width,
    (y1 - y0) * height,
  ];
  return pixels.every((value) => value > 0) ? pixels : null;
}

/**
 * The point of a ball around the target that a pointer at `x` and `y` in its view touches. `eye`
 * leads from the target to the camera, and `up` down the screen, as the viewers' cameras have it.
 */
export function pointOnBall([x, y]: readonly number[], eye: Vector3, up: Vector3): Vector3 {
  const toRim = Math.max(Math.hypot(x, y), 1);
  const depth = Math.sqrt(Math.max(1 - x * x - y * y, 0));
  const sideways = up
    .clone()
    .cross(eye)
    .setLength(x / toRim);
  return up
    .clone()
    .setLength(-y / toRim)
    .add(sideways)
    .add(eye.clone().setLength(depth));
}

function isFinite(value: unknown): value is number {
  return Number.isFinite(value);
}

function readPoint(value: unknown): Point | null {
  const { x, y, z } = (value ?? {}) as Record<string, unknown>;
  return isFinite(x) && isFinite(y) && isFinite(z) ? { x, y, z } : null;
}

/** Checks a record from a file. Gives null if it is incomplete. */
export function readCameraRecord(value: unknown): CameraRecord | null {
  const record = (value ?? {}) as Record<string, unknown>;
  const [position, up, target] = [record.position, record.up, record.target].map(readPoint);
  const { zoomFactor = 1, bottom, top, left, right } = record;
  if (!position || !up || !target || !isFinite(zoomFactor)) return null;
  if (!isFinite(bottom) || !isFinite(top) || !isFinite(left) || !isFinite(right)) return null;
  return { position, up, target, zoomFactor, bottom, top, left, right };
}
