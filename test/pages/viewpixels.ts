import { Vector3, type WebGLRenderer } from "three";
import type { Vec3 } from "../../src/core/types.js";
import type { Qiv_SubViewer } from "../../src/coreweb/qiv_3dorthogonalslice.js";

type Pixel = [fromLeft: number, fromTop: number];

/** Where a place of the scene, in millimetres, appears on the drawing surface. */
export function pixelOf({ camera, controls }: Qiv_SubViewer, placeInMm: Vec3): Pixel {
  const { width, height } = controls.screen;
  camera.updateMatrixWorld();
  const { x, y } = new Vector3(...placeInMm).project(camera);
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
