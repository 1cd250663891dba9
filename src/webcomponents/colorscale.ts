import type { BaseViewerElement } from "./qivweb_baseviewerelement.js";

/** Clears the strip at the bottom of the viewer's part of the layout. */
export function clearColorScale(_viewer: BaseViewerElement): void {
  throw new Error("not built yet");
}

export function drawColorScale(_viewer: BaseViewerElement): void {
  throw new Error("not built yet");
}
