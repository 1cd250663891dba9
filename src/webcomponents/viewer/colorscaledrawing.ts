/*
 * Paints the colour scale of a functional overlay on the viewer's part of a shared canvas. The
 * viewer's share is first turned into pixels and a font size, from which the layout function
 * places bars, cells and labels. Painting then goes from back to front: a grey block, the coloured
 * cells, and last the ticks and numbers.
 */
import * as util from "../../core/qiv_util.js";
import type { ColorMapperFunction } from "../../core/qiv_util.js";
import { getfontsize } from "../../core/fontsize.js";
import type { SurfaceSize } from "../../coreweb/viewgeometry.js";
import { isStripWide } from "./bottomstrip.js";
import { baseline, layOutColorScale, tickEnd } from "./colorscale.js";
import type { ShownImages } from "./shownimages.js";

/** The smallest readable size of numbers, in pixels. */
const smallestFont = 10;

/**
 * The fourth byte of the buffer goes unused, so the colour is opaque.
 */
function colorOf(mapper: ColorMapperFunction, value: number): string {
  const color = new Uint8ClampedArray(4);
  mapper([value], 0, color);
  return util.rgbToHex(color[0], color[1], color[2]);
}

/** The place and the background of a viewer's colour scale. */
export interface ScalePlace {
  /** The viewer's part of the canvas, from its `cleararea`. */
  area: readonly [start: number, width: number];
  ismosaic: boolean;
  isDark: boolean;
}

/** Shows the colours of a functional overlay with their values. */
export function paintColorScale(
  context: CanvasRenderingContext2D,
  size: SurfaceSize,
  { overlay, overlayStyle, overlayColors }: ShownImages,
  { area: [start, share], ismosaic, isDark }: ScalePlace,
): void {
  const width = share * size.width;
  if (!overlay || !overlayStyle.isfunctional || !isStripWide(width)) return;
  // Below 1700 pixels the font shrinks with the width: 24 becomes 12 at 850.
  const usualFont = Math.min(width / 1700, 1) * getfontsize(size);
  const fontsize = Math.max(Math.round(usualFont), smallestFont);
  const { bars, top, cellWidth, height } = layOutColorScale(overlayStyle, {
    left: start * size.width,
    width,
    canvasHeight: size.height,
    ismosaic,
    fontsize,
  });
  // The overlay's own mapping comes first; the shared colours serve only if it has none.
  const mapper = overlayStyle.mapfunction ?? overlayColors;
  const grey = isDark ? "#888888" : "#555555";
  context.font = `${fontsize}px Arial`;
  context.textBaseline = "alphabetic";
  context.strokeStyle = grey;
  context.lineWidth = 3;

  for (const { left, values, labels } of bars) {
    context.fillStyle = grey;
    // Must come before the cells, which leave parts of it visible as a frame and as lines of 2
    // pixels between them.
    context.fillRect(left - 2, top - 2, cellWidth * values.length + 3, height + 4);
    values.forEach((value, i) => {
      context.fillStyle = colorOf(mapper, value);
      context.fillRect(left + i * cellWidth + 1, top, cellWidth - 2, height);
    });
    context.fillStyle = grey;
    for (const { cell, text, x, align } of labels) {
      // Ticks stand in the middle of their cell, whereas `x` of the outer labels is shifted
      // towards an edge.
      const middle = left + cell * cellWidth + 0.5 * (cellWidth - 1);
      // Without a new path, each stroke would draw the bar's earlier ticks again.
      context.beginPath();
      context.moveTo(middle, top + 0.9 * height);
      context.lineTo(middle, top + tickEnd * height);
      context.stroke();
      context.textAlign = align;
      context.fillText(text, x, size.height - baseline);
    }
  }
}
