import {
  ColorManagement,
  LinearSRGBColorSpace,
  Vector4,
  WebGLRenderer,
  type Camera,
  type Object3D,
} from "three";

// Colours are those of the transfer functions, byte for byte: grey 128 must arrive as 128.
ColorManagement.enabled = false;

/** A renderer for the viewers' scenes, on a new canvas that shows what lies beneath it. */
export function createRenderer(): WebGLRenderer {
  const renderer = new WebGLRenderer({ alpha: true, antialias: true });
  renderer.outputColorSpace = LinearSRGBColorSpace;
  const clearToTransparent = () => renderer.setClearColor(0x000000, 0);
  clearToTransparent();
  // A graphics processor that was reset clears to black.
  renderer.domElement.addEventListener("webglcontextrestored", clearToTransparent);
  renderer.autoClear = false;
  return renderer;
}

const lineLayer = 1;

/** Keeps lines as wide as a pixel of the page where the renderer draws finer ones. */
export function keepWide<Lines extends Object3D>(lines: Lines): Lines {
  lines.layers.enable(lineLayer);
  return lines;
}

/**
 * Draws a scene in the renderer's viewport. Graphics processors draw lines one pixel wide, which would
 * be lost in a large picture, and so they are drawn once for each pixel of their width.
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
