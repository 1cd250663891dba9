import type { UpdateOptions } from "../../coreweb/algorithmcontroller.js";
import { copyMarks, isHandwork } from "../../coreweb/unsavedwork.js";
import { packImage, unpackImage, type PackedImage } from "../../dataobjects/packedimage.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** An image, and where in the viewers it belongs. */
export interface PlacedImage {
  /** Null for an overlay where there was none. */
  image: QivWebImage | null;
  options: UpdateOptions;
}

interface KeptImage extends PlacedImage {
  /** In place of an overlay that is large as it is; objectmaps pack to almost nothing. */
  packed?: PackedImage;
}

/** Bytes of voxels; the history leaves out images of this size. */
const largestKept = 50 * 1024 * 1024;

export const isTooLarge = (image: QivWebImage | null): boolean =>
  image !== null && image.getMemorySize() >= largestKept;

/** What the history keeps of an image, or null when that would be too much: never of hand work. */
function keepImage({ image, options }: PlacedImage): KeptImage | null {
  if (!image || !isTooLarge(image)) return { image, options };
  const packed = options.viewersource === "overlay" ? packImage(image, largestKept) : null;
  if (!packed) return isHandwork(image) ? { image, options } : null;
  copyMarks(image, packed);
  return { image: null, options, packed };
}

function takeOut({ image, options, packed }: KeptImage): PlacedImage {
  if (!packed) return { image, options };
  const unpacked = unpackImage(packed);
  copyMarks(packed, unpacked);
  return { image: unpacked, options };
}

/**
 * The images that modules have replaced in the viewers. Each step holds what one module replaced in
 * one viewer: the image first, if it is among them.
 */
export class ImageHistory {
  private readonly steps = new UndoStack<KeptImage[]>(5, 1, 0);

  /**
   * Keeps a step, and gives the images that were too large for that. Without the first one the step
   * can't be undone, and neither can those before it.
   */
  keep(images: PlacedImage[]): QivWebImage[] {
    const kept = images.map(keepImage);
    if (kept[0]) this.steps.addOperation(kept.filter((image) => image !== null));
    else this.forget(images[0].options.viewername);
    return images.filter((_, i) => !kept[i]).map(({ image }) => image!);
  }

  /** The places whose images the next step back, or forward, would exchange. */
  nextPlaces(undo: boolean): UpdateOptions[] {
    return (this.steps.peek(undo) ?? []).map(({ options }) => options);
  }

  /** The images of the next step back, or of the next one forward; null when there is none. */
  walk(undo: boolean): PlacedImage[] | null {
    const step = undo ? this.steps.getUndo() : this.steps.getRedo();
    return step && step.map(takeOut);
  }

  /** What the images of the last walk have replaced: walking the other way brings it back. */
  exchange(images: PlacedImage[]): void {
    this.steps.replaceLastWalked(images);
  }

  /** Drops the steps of a viewer, or those which only concern its overlay. */
  forget(viewername = "viewer1", onlyOverlays = false): void {
    this.steps.remove((step) => {
      const isoverlay = step.every(({ options }) => options.viewersource === "overlay");
      const owner = step[0].options.viewername ?? "viewer1";
      return owner === viewername && (isoverlay || !onlyOverlays);
    });
  }
}
