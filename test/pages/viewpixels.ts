import { Vector3, type WebGLRenderer } from "three";
import type { Vec3 } from "../../src/core/types.js";
import type { Qiv_SubViewer } from "../../src/coreweb/qiv_3dorthogonalslice.js";

export type Pixel = [fromLeft: number, fromTop: number];

/** Where a place of the scene, in millimetres, appears on the drawing surface. */
export function pixelOf({ scene, camera, controls }: Qiv_SubViewer, placeInMm: Vec3): Pixel {
  const { width, height } = controls.screen;
  camera.updateMatrixWorld();
  const { x, y } = scene.localToWorld(new Vector3(...placeInMm)).project(camera);
  const { x0, y0, x1, y1 } = controls.normViewport;
  const across = x0 + ((x + 1) / 2) * (x1 - x0);
  const up = y0 + ((y + 1) / 2) * (y1 - y0);
  return [1 + across * width, height - (1 + up * height)];
}

/** Red, green, blue and alpha of what was just drawn. */
export function colorsAt(renderer: WebGLRenderer, pixels: readonly Pixel[]): number[][] {
  const context = renderer.getContext();
  const { height } = renderer.domElement;
  return pixels.map(([x, y]) => {
    const color = new Uint8Array(4);
    const row = Math.floor(height - y);
    context.readPixels(Math.floor(x), row, 1, 1, context.RGBA, context.UNSIGNED_BYTE, color);
    return [...color];
  });
}

/** How many pixels a millimetre of the scene takes. */
export function pixelsPerMm({ camera, controls }: Qiv_SubViewer): number {
  const { normViewport, screen } = controls;
  return ((normViewport.x1 - normViewport.x0) * screen.width) / (camera.right - camera.left);
}

/**
 * Distance of the red spot near a pixel from that pixel, in millimetres; null if there is none
 * within 16 mm.
 */
export function distanceToSpot(
  renderer: WebGLRenderer,
  view: Qiv_SubViewer,
  [x, y]: Pixel,
): number | null {
  const scale = pixelsPerMm(view);
  const reach = Math.ceil(16 * scale);
  const size = 2 * reach + 1;
  const [column, row] = [Math.floor(x) - reach, Math.floor(renderer.domElement.height - y) - reach];
  const context = renderer.getContext();
  const colors = new Uint8Array(4 * size * size);
  context.readPixels(column, row, size, size, context.RGBA, context.UNSIGNED_BYTE, colors);
  const spot = { count: 0, across: 0, up: 0 };
  for (let i = 0; i < size * size; i++) {
    if (colors[4 * i] < colors[4 * i + 1] + 40) continue;
    spot.count++;
    spot.across += (i % size) - reach;
    spot.up += Math.floor(i / size) - reach;
  }
  if (spot.count < 20) return null;
  return Math.hypot(spot.across, spot.up) / spot.count / scale;
}
