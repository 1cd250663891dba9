/*
 * Renders up to two lines, for image and overlay, into one element that is kept between calls.
 * Each line shows the base name, with the full name as its tooltip.
 */
import { html, nothing, render } from "lit-html";
import * as genericio from "../../core/qiv_genericio.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

function lineOf(image: QivWebImage, kind = "") {
  const name = image.getFilename();
  return html`<div title=${name}>${kind}${genericio.getBaseName(name)}</div>`;
}

/** Names a viewer's files above its controls, as scans of different people can look alike. */
export class ShownFiles {
  private readonly lines = document.createElement("div");

  show(controls: HTMLElement, image: QivWebImage | null, overlay: QivWebImage | null): void {
    const { lines } = this;
    lines.className = "qivshownfiles";
    // Later calls find the element in the page and only update its text.
    if (!lines.isConnected) controls.prepend(lines);
    render(
      [image ? lineOf(image) : nothing, overlay ? lineOf(overlay, "Overlay: ") : nothing],
      lines,
    );
  }
}
