import { findIntensityRanges } from "../../algorithms/qiv_imagesmoothreslice.js";
import { reasonText } from "../../core/reasontext.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as apputilities from "../../coreweb/qivweb_apputilities.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { replaceWork } from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ViewerApplicationElement } from "./qivweb_mainviewerapplication.js";

/** The user needs no word about it: a later choice is on show, or the present one was to stay. */
class Declined extends Error {}

/** Reads an image for `show`, and tells the user when one of the two fails. */
async function openImage(file: FileHandle, show: (image: QivWebImage) => unknown): Promise<void> {
  const name = genericio.getFixedLoadFileName(file);
  try {
    await webutil.withProgress(`Loading image from ${name}`, async () => {
      const image = new QivWebImage();
      await image.load(file);
      await findIntensityRanges(image);
      await show(image);
    });
  } catch (error) {
    console.log("---- Failed to load an image", error);
    if (!(error instanceof Declined)) webutil.createAlert(reasonText(error), true);
    throw error;
  }
}

/** Brings images and overlays into the viewers of an application and out again, by files. */
export class ImageFiles {
  /** For each viewer the image that it was asked for last, which may still be on its way. */
  private readonly arrivals: Promise<void>[] = [];
  /** For each viewer when the image that it shows was asked for. */
  private readonly askedAt: number[] = [];

  constructor(private readonly app: ViewerApplicationElement) {}

  loadImage(file: FileHandle, viewerno: number): Promise<void> {
    const asked = performance.now();
    const arrival = openImage(file, async (image) => {
      const viewer = this.app.VIEWERS[viewerno];
      const giveWayToLater = () => {
        if (asked < this.askedAt[viewerno]) throw new Declined("A later choice is on show.");
      };
      giveWayToLater();
      const isShown = await replaceWork(
        () => viewer.getImagesReplacedBy(image),
        () => {
          giveWayToLater();
          viewer.setimage(image);
        },
      );
      if (!isShown) throw new Declined("The image on show was to stay.");
      this.askedAt[viewerno] = asked;
      const kept = viewer.getobjectmap()?.getFilename();
      const rest = kept === undefined ? "" : `. The overlay ${kept} is still shown on it.`;
      webutil.createAlert(`Image loaded from ${image.getDescription()}${rest}`);
    });
    this.arrivals[viewerno] = arrival;
    return arrival;
  }

  loadOverlay(file: FileHandle, viewerno: number): Promise<void> {
    return openImage(file, async (image) => {
      await Promise.allSettled([this.arrivals[viewerno]]);
      const viewer = this.app.VIEWERS[viewerno];
      const isFree = await replaceWork(
        () => [viewer.getobjectmap()],
        () => viewer.setobjectmap(image, false),
      );
      if (!isFree) throw new Declined("The overlay on show was to stay.");
      // A viewer that refuses an overlay says why.
      if (viewer.getobjectmap() !== image) return;
      webutil.createAlert(`Objectmap loaded from ${image.getDescription()}`);
    });
  }

  private labelOf(kind: string, viewerno: number): string {
    return this.app.num_independent_viewers > 1 ? `${kind} ${viewerno + 1}` : kind;
  }

  saveImage(file: FileHandle | object | null | undefined, viewerno: number): Promise<void> {
    const image = this.app.VIEWERS[viewerno].getimage();
    return apputilities.saveImage(image, file, this.labelOf("Image", viewerno));
  }

  saveOverlay(file: FileHandle | object | null | undefined, viewerno: number): Promise<void> {
    const overlay = this.app.VIEWERS[viewerno].getobjectmap();
    return apputilities.saveImage(overlay, file, this.labelOf("Overlay", viewerno));
  }
}
