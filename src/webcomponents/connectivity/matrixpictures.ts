import type { ConnMatrix } from "../../algorithms/connectivity/qiv_connmatrix.js";
import type { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";

/** Pictures as something that can be drawn at once at any size. */
const canvases = new WeakMap<ImageData, HTMLCanvasElement>();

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
  context.fillStyle = "#ffffff";
  context.fillRect(left, top, size, size);
  if (!picture) return;
  context.fillStyle = "#000000";
  context.font = `${fontsize}px Arial`;
  context.textAlign = "center";
  context.fillText(ispositive ? "Positive" : "Negative", left + size / 2, top - 10);
  context.strokeStyle = "#000000";
  context.lineWidth = 1;
  context.strokeRect(left - 2, top - 2, size + 4, size + 4);
  context.fillStyle = "#ffeedd";
  context.fillRect(left, top, size, size);
  context.drawImage(canvasOf(picture), left, top, size, size);
}
