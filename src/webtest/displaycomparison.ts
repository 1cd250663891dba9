/** Compares pictures of viewers with stored ones. */
import type { ComparisonResult } from "../core/types.js";
import type { SnapshotElement } from "../webcomponents/snapshot/qivweb_snapshotelement.js";

export interface PictureComparison extends ComparisonResult {
  /** The stored picture's width and height, with a note when the other had to be scaled to it. */
  dim: string;
}

/** Least correlation of two pictures that count as the same. A scaled picture may differ more. */
const likeness = { same: 0.94, scaled: 0.9 };

function scaleTo(picture: CanvasImageSource, width: number, height: number): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d")!.drawImage(picture, 0, 0, width, height);
  return canvas;
}

/** Compares a picture of a viewer with the PNG file at an address. */
export async function comparePictures(
  snapshots: SnapshotElement,
  picture: HTMLCanvasElement,
  address: string,
): Promise<PictureComparison> {
  const stored = await snapshots.createQivWebImageFromURL(address);
  const [width, height] = stored.getDimensions();
  const dim = `${width},${height}`;
  if (picture.width === width && picture.height === height) {
    const image = snapshots.createQivWebImageFromCanvas(picture);
    return { ...image.compareWithOther(stored, "cc", likeness.same), dim };
  }
  const compare = () => {
    const scaled = snapshots.createQivWebImageFromCanvas(scaleTo(picture, width, height));
    return scaled.compareWithOther(stored, "cc", likeness.scaled);
  };
  // A viewer of size 0 draws nothing that could be scaled.
  const isEmpty = picture.width === 0 || picture.height === 0;
  const comparison = isEmpty ? { testresult: false, value: -1 } : compare();
  return { ...comparison, dim: `(resized) ${dim}` };
}
