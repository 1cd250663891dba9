import * as util from "../../core/qiv_util.js";
import type { ColorMapperFunction } from "../../core/qiv_util.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { isStripWide, readoutWidth, stripTop } from "./bottomstrip.js";
import { baseline, layOutColorScale, tickEnd, type ScaleSpace } from "./colorscale.js";
import type { BaseViewerElement } from "./qivweb_baseviewerelement.js";

/** Smaller figures can't be read, in pixels. */
const smallestFont = 10;

function spaceOf(viewer: BaseViewerElement): ScaleSpace {
  const [start, share] = viewer.cleararea;
  const [width, canvasHeight] = viewer.getViewerDimensions();
  const { ismosaic, layoutcontroller } = viewer.internal;
  const ownWidth = share * width;
  const fontsize = Math.min(ownWidth / 1700, 1) * webutil.getfontsize(layoutcontroller!.canvas);
  return {
    left: start * width,
    width: ownWidth,
    canvasHeight,
    ismosaic,
    fontsize: Math.max(Math.round(fontsize), smallestFont),
  };
}

/** The viewers with a scale on show. */
const scaled = new WeakSet<BaseViewerElement>();

/** Clears the strip at the bottom of the viewer's part of the layout. */
export function clearColorScale(viewer: BaseViewerElement): void {
  // In simple mode views stand there, too.
  if (!scaled.delete(viewer) && viewer.internal.simplemode) return;
  const { left, width, canvasHeight, ismosaic } = spaceOf(viewer);
  if (!isStripWide(width)) return;
  const top = stripTop * canvasHeight - 5;
  const { overlaycontext } = viewer.internal.layoutcontroller!;
  // A mosaic has no read-out beside its colour scale.
  const start = ismosaic ? 0 : readoutWidth(width);
  overlaycontext.clearRect(left + start, top, width - start, canvasHeight - top);
}

function colorOf(mapper: ColorMapperFunction, value: number): string {
  const color = new Uint8ClampedArray(4);
  mapper([value], 0, color);
  return util.rgbToHex(color[0], color[1], color[2]);
}

/** Shows the colours of a functional overlay with their values. */
export function drawColorScale(viewer: BaseViewerElement): void {
  clearColorScale(viewer);
  const { objectmap, objectmaptransferinfo, objectmaptransferfunction } = viewer.internal;
  const space = spaceOf(viewer);
  if (!objectmap || !objectmaptransferinfo.isfunctional || !isStripWide(space.width)) return;

  scaled.add(viewer);
  const { bars, top, cellWidth, height } = layOutColorScale(objectmaptransferinfo, space);
  const mapper = objectmaptransferinfo.mapfunction ?? objectmaptransferfunction;
  const layout = viewer.internal.layoutcontroller!;
  const context = layout.overlaycontext;
  const grey = layout.isCanvasDark() ? "#888888" : "#555555";
  context.font = `${space.fontsize}px Arial`;
  context.textBaseline = "alphabetic";
  context.strokeStyle = grey;

  for (const { left, values, labels } of bars) {
    context.fillStyle = grey;
    context.fillRect(left - 2, top - 2, cellWidth * values.length + 3, height + 4);
    values.forEach((value, i) => {
      context.fillStyle = colorOf(mapper, value);
      context.fillRect(left + i * cellWidth + 1, top, cellWidth - 2, height);
    });
    context.fillStyle = grey;
    for (const { cell, text, x, align } of labels) {
      const middle = left + cell * cellWidth + 0.5 * (cellWidth - 1);
      context.lineWidth = 3;
      context.beginPath();
      context.moveTo(middle, top + 0.9 * height);
      context.lineTo(middle, top + tickEnd * height);
      context.stroke();
      context.textAlign = align;
      context.fillText(text, x, space.canvasHeight - baseline);
    }
  }
}
