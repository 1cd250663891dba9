/*
 * Paints the connection matrices as framed, named squares, either into a given drawing or side by
 * side on a canvas of their own. Both ways go through drawMatrixPicture, which gets the pixels
 * from the matrices and scales them by way of a canvas. That canvas is made once for each
 * ImageData and kept in a weak map, so it can be freed together with the picture.
 */
import type { ConnMatrix } from "../../algorithms/connectivity/qiv_connmatrix.js";
import type { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";

/** A canvas for each picture, since only a canvas can be drawn at any size. */
const canvases = new WeakMap<ImageData, HTMLCanvasElement>();

/**
 * The pixels are copied only at the first call. A changed picture must therefore come as a new
 * ImageData, or the old copy is drawn.
 */
function canvasOf(picture: ImageData): HTMLCanvasElement {
  let canvas = canvases.get(picture);
  if (!canvas) {
    const { width, height } = picture;
    canvas = Object.assign(document.createElement("canvas"), { width, height });
    canvas.getContext("2d")!.putImageData(picture, 0, 0);
    canvases.set(picture, canvas);
  }
  return canvas;
}

export interface PictureOptions {
  left: number;
  top: number;
  size: number;
  fontsize: number;
  /** Leaves a white square in place of the picture. */
  isEmpty?: boolean;
}

/** Draws the positive or negative matrix as a square with its name above it. */
export function drawMatrixPicture(
  context: CanvasRenderingContext2D,
  conndata: ConnMatrix,
  parcellation: QivParcellation,
  ispositive: boolean,
  { left, top, size, fontsize, isEmpty = false }: PictureOptions,
): void {
  const picture = isEmpty ? null : conndata.getImageData(ispositive, false, context, parcellation);
  // White comes first, so that a missing picture still covers what was there before.
  context.fillStyle = "#ffffff";
  context.fillRect(left, top, size, size);
  if (!picture) return;
  context.fillStyle = "#000000";
  context.font = `${fontsize}px Arial`;
  context.textAlign = "center";
  context.fillText(ispositive ? "Positive" : "Negative", left + size / 2, top - 10);
  context.strokeStyle = "#000000";
  context.lineWidth = 1;
  // The frame lies 2 pixels outside the square, so the picture doesn't cover it.
  context.strokeRect(left - 2, top - 2, size + 4, size + 4);
  // This colour shows wherever the picture is transparent.
  context.fillStyle = "#ffeedd";
  context.fillRect(left, top, size, size);
  context.drawImage(canvasOf(picture), left, top, size, size);
}

/** Draws both matrices side by side on a new canvas. */
export function createMatrixPictures(
  conndata: ConnMatrix,
  parcellation: QivParcellation,
  width: number,
): HTMLCanvasElement {
  const margin = 30;
  // Three margins: left, between and right. A width of 690 gives squares of 300 that start at 30
  // and 360, on a canvas 345 high.
  const size = (width - 3 * margin) / 2;
  const canvas = document.createElement("canvas");
  // The size must be set before drawing, since setting it clears a canvas.
  Object.assign(canvas, { width, height: size + 1.5 * margin });
  Object.assign(canvas.style, { display: "block", maxWidth: "100%", margin: "auto" });
  canvas.setAttribute("role", "img");
  canvas.setAttribute("aria-label", "The positive matrix, and the negative one beside it");
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#ffeedd";
  context.fillRect(0, 0, canvas.width, canvas.height);
  [true, false].forEach((ispositive, i) => {
    const left = margin + i * (size + margin);
    const place = { left, top: margin, size, fontsize: 24 };
    drawMatrixPicture(context, conndata, parcellation, ispositive, place);
  });
  return canvas;
}
