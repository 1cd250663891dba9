/**
 * Each viewer has a strip of the canvas below its views. At the left it shows the read-out of the
 * cursor, with buttons above it, and at the right the colour scale.
 */

/** Height of the strip, as a part of the canvas's height. */
export const stripPart = 0.09;

/** Where the content of the strip begins, as a part of the canvas's height from its top. */
export const stripTop = 0.92;

/** Baseline of the read-out, as a part of the canvas's height from its top. */
export const readoutBase = 0.99;

/** The lowest place for a letter below a view, as a part of the canvas's height from its top. */
export const lowestLetter = 0.9;

/** The smallest width in pixels of a viewer with a colour scale and buttons. */
const narrowestWithScale = 500;

/** Whether the strip has room for the colour scale and the buttons, not only for the read-out. */
export function isStripWide(viewerwidth: number): boolean {
  return viewerwidth >= narrowestWithScale;
}

/** The width available for the read-out, in pixels. */
export function readoutWidth(viewerwidth: number): number {
  return isStripWide(viewerwidth) ? 0.5 * viewerwidth : viewerwidth;
}
