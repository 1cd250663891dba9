import type { UpdateOptions } from "../../coreweb/algorithmcontroller.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** An image, and where in the viewers it belongs. */
export interface PlacedImage {
  /** Null for an overlay where there was none. */
  image: QivWebImage | null;
  options: UpdateOptions;
}

/** Bytes of voxels; the history leaves out images of this size. */
const largestKept = 50 * 1024 * 1024;

const isTooLarge = ({ image }: PlacedImage) =>
  image !== null && image.getMemorySize() >= largestKept;

/**
 * The images that modules have replaced in the viewers. Each step holds what one module replaced in
 * one viewer: the image first, if it is among them.
 */
export class ImageHistory {
  private readonly steps = new UndoStack<PlacedImage[]>(5, 1, 0);

  /**
   * Keeps a step, and gives the images that were too large for that. Without the first one the step
   * can't be undone, and neither can those before it.
   */
  keep(images: PlacedImage[]): QivWebImage[] {
    if (isTooLarge(images[0])) this.forget(images[0].options.viewername);
    else this.steps.addOperation(images.filter((image) => !isTooLarge(image)));
    return images.filter(isTooLarge).map(({ image }) => image!);
  }

  /** The images of the next step back, or of the next one forward; null when there is none. */
  walk(undo: boolean): PlacedImage[] | null {
    return undo ? this.steps.getUndo() : this.steps.getRedo();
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
