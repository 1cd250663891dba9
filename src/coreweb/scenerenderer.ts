import { ColorManagement, LinearSRGBColorSpace, WebGLRenderer } from "three";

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
