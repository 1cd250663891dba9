/**
 * Below its views each viewer has a strip of the canvas: at the left for the read-out of the cursor
 * and the buttons above it, at the right for the colour scale.
 */

/** The part of the canvas's height that views leave free. */
export const stripPart = 0.09;

/** A little below the views, as a part of the canvas's height from its top. */
export const stripTop = 0.92;

/** Likewise the line on which the read-out is written. */
export const readoutBase = 0.99;

/** Likewise the lowest place for a letter below a view. */
export const lowestLetter = 0.9;

/** In pixels. */
const narrowestWithScale = 500;

/** Whether the strip has room for more than the read-out: a colour scale and buttons. */
export function isStripWide(viewerwidth: number): boolean {
  return viewerwidth >= narrowestWithScale;
}

/** What the read-out may fill of its viewer's width, in pixels. */
export function readoutWidth(viewerwidth: number): number {
  return isStripWide(viewerwidth) ? 0.5 * viewerwidth : viewerwidth;
}
