import type { FunctionalParameters } from "../../coreweb/colormappayload.js";
import { stripTop } from "./bottomstrip.js";

/** The layout of a colour scale, in pixels from the top left corner of the layout's canvas. */
export interface ColorScale {
  bars: {
    /** Left edge of the bar's first cell. */
    left: number;
    /** The value of each cell. */
    values: number[];
    labels: { cell: number; text: string; x: number; align: CanvasTextAlign }[];
  }[];
  top: number;
  cellWidth: number;
  height: number;
}

/** The viewer's part of the canvas, in pixels. */
export interface ScaleSpace {
  left: number;
  width: number;
  canvasHeight: number;
  ismosaic: boolean;
  fontsize: number;
}

/** Baseline of the numbers below the bars, in pixels from the bottom of the canvas. */
export const baseline = 4;
/** How far down the ticks reach from the top of the bars, as a multiple of the bars' height. */
export const tickEnd = 1.4;

/** Writes a value with enough digits to tell the labels of a small range apart. */
function labelOf(value: number, range: number): string {
  let precision = 10;
  if (range > 100) precision = 1;
  else if (range < 0.01) precision = 10 ** (1 + Math.ceil(-Math.log10(range)));
  else if (range < 0.1) precision = 100;
  // Halves are rounded away from zero, so that both signs get the same digits.
  return String((Math.sign(value) * Math.round(Math.abs(value) * precision)) / precision);
}

/** Lays out one bar of colours, or two if both signs are shown. */
export function layOutColorScale(
  { minth = 0, maxth = 0, overlay = false, cmode }: FunctionalParameters,
  { left, width, canvasHeight, ismosaic, fontsize }: ScaleSpace,
): ColorScale {
  const hasBothSigns = overlay && cmode === 3;
  const low = minth;
  const high = maxth > minth ? maxth : minth + 1;
  const range = high - low;
  const last = hasBothSigns ? 8 : 14;
  const cellWidth = (0.45 * width) / (hasBothSigns ? 2 * (last + 1) + 1 : last + 1);
  const top = stripTop * canvasHeight + 2;

  const positive = Array.from({ length: last + 1 }, (_, i) => low + (i * range) / last);
  const negative = positive.map((value) => -value).reverse();
  let sides = [positive];
  if (hasBothSigns) sides = [negative, positive];
  else if (overlay && cmode === 2) sides = [negative];

  const start = (ismosaic ? 0.275 : 0.52) * width + left;
  const bars = sides.map((values, side): ColorScale["bars"][number] => {
    const barLeft = start + side * (last + 2) * cellWidth;
    const isBeforeOther = side === 0 && hasBothSigns;
    const labels: [cell: number, place: number, align: CanvasTextAlign][] = [
      [0, 0.1, side === 1 ? "left" : "center"],
      [last / 2, 0.5, "center"],
      [last, 0.9, isBeforeOther ? "right" : "center"],
    ];
    return {
      left: barLeft,
      values,
      labels: labels.map(([cell, place, align]) => ({
        cell,
        text: labelOf(values[cell], range),
        x: barLeft + cell * cellWidth + place * (cellWidth - 1),
        align,
      })),
    };
  });
  const room = canvasHeight - top;
  // On a low canvas the bars leave room for ticks and numbers. Digits fill 3/4 of a line's height.
  const aboveFigures = (room - baseline - 0.75 * fontsize) / tickEnd;
  const height = Math.min(0.5 * room, Math.max(aboveFigures, 0.2 * room), cellWidth);
  return { bars, top, cellWidth, height };
}
