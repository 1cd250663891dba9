import { ColorManagement, LinearSRGBColorSpace, WebGLRenderer } from "three";

// Colours are those of the transfer functions, byte for byte: grey 128 must arrive as 128.
ColorManagement.enabled = false;

/** A renderer for the viewers' scenes, on a new canvas that shows what lies beneath it. */
export function createRenderer(): WebGLRenderer {
  const renderer = new WebGLRenderer({ alpha: true, antialias: true });
  renderer.outputColorSpace = LinearSRGBColorSpace;
  renderer.setClearColor(0x000000, 0);
  renderer.autoClear = false;
  return renderer;
}
