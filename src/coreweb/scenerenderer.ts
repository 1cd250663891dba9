import {
  ColorManagement,
  LinearSRGBColorSpace,
  Vector4,
  WebGLRenderer,
  type Camera,
  type Object3D,
} from "three";

// Colours reach the screen unchanged: grey 128 of a transfer function must arrive as 128.
ColorManagement.enabled = false;

/** Makes a renderer for the viewers' scenes, on a new canvas with a transparent background. */
export function createRenderer(): WebGLRenderer {
  const renderer = new WebGLRenderer({ alpha: true, antialias: true });
  renderer.outputColorSpace = LinearSRGBColorSpace;
  const clearToTransparent = () => renderer.setClearColor(0x000000, 0);
  clearToTransparent();
  // After a reset the graphics processor would clear to black.
  renderer.domElement.addEventListener("webglcontextrestored", clearToTransparent);
  renderer.autoClear = false;
  return renderer;
}

const lineLayer = 1;

/** Keeps lines one pixel of the page wide, also in pictures that are drawn more finely. */
export function keepWide<Lines extends Object3D>(lines: Lines): Lines {
  lines.layers.enable(lineLayer);
  return lines;
}

/**
 * Draws a scene in the renderer's viewport. The graphics processor draws all lines one pixel wide.
 * In a finely drawn picture they would be too thin, so they are drawn several times, side by side.
 */
export function drawScene(renderer: WebGLRenderer, scene: Object3D, camera: Camera): void {
  renderer.render(scene, camera);
  const ratio = renderer.getPixelRatio();
  const width = Math.round(ratio);
  if (width < 2) return;
  const { x, y, z, w } = renderer.getViewport(new Vector4());
  camera.layers.set(lineLayer);
  for (let pixel = 1; pixel < width; pixel++) {
    const shift = pixel / ratio;
    renderer.setViewport(x + shift, y, z, w);
    renderer.render(scene, camera);
    renderer.setViewport(x, y + shift, z, w);
    renderer.render(scene, camera);
  }
  camera.layers.set(0);
}
