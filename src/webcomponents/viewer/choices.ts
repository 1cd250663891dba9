/** Brings what people choose into the viewers: files, and images that a tool holds. */
import { findIntensityRanges } from "../../algorithms/filters/intensityrange.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { replaceWork } from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { Viewer } from "./viewer.js";

/** Needs no further word: a later choice is on show, what stood there was to stay, or the user knows. */
export class Declined extends Error {}

/** When people asked for what stands at a place of the page now. A viewer is the place of its image. */
const askedAt = new WeakMap<object, number>();
const overlayPlaces = new WeakMap<Viewer, object>();
/** For each viewer the image or state that it was asked for last, which may still be on its way. */
const arrivals = new WeakMap<Viewer, Promise<unknown>>();

/** The places of a viewer's image and of its overlay, for `showChoice`. */
export function placesIn(viewer: Viewer): [image: object, overlay: object] {
  const overlay = overlayPlaces.get(viewer) ?? {};
  overlayPlaces.set(viewer, overlay);
  return [viewer, overlay];
}

/** Reads for viewers what people ask for now. Overlays that they ask for later wait for it. */
export function awaitChoice<Result>(
  viewers: Viewer[],
  read: (asked: number) => Promise<Result>,
): Promise<Result> {
  const arrival = read(performance.now());
  for (const viewer of viewers) arrivals.set(viewer, arrival);
  return arrival;
}

/**
 * Shows at these places what people asked for at a time, unless a later choice stands there by now or
 * they want to keep the work that would be lost.
 */
export async function showChoice(
  asked: number,
  places: object[],
  getWork: Parameters<typeof replaceWork>[0],
  show: () => void,
): Promise<void> {
  const giveWayToLater = () => {
    if (places.some((place) => asked < (askedAt.get(place) ?? 0))) {
      throw new Declined("A later choice is on show.");
    }
  };
  giveWayToLater();
  const isShown = await replaceWork(getWork, () => {
    giveWayToLater();
    show();
    for (const place of places) askedAt.set(place, asked);
  });
  if (!isShown) throw new Declined("What is on show was to stay.");
}

export async function showImage(
  viewer: Viewer,
  image: QivWebImage,
  asked = performance.now(),
): Promise<void> {
  await showChoice(
    asked,
    [viewer],
    () => viewer.getImagesReplacedBy(image),
    () => viewer.setimage(image),
  );
  const kept = viewer.getobjectmap()?.getFilename();
  const rest = kept === undefined ? "" : `. The overlay ${kept} is still shown on it.`;
  webutil.createAlert(`Image loaded from ${image.getDescription()}${rest}`);
}

export async function showOverlay(
  viewer: Viewer,
  overlay: QivWebImage,
  asked = performance.now(),
): Promise<void> {
  const isRefused = () => viewer.objectionToOverlay(overlay) !== null;
  await showChoice(
    asked,
    placesIn(viewer).slice(1),
    () => (isRefused() ? [] : [viewer.getobjectmap()]),
    () => {
      const willFail = isRefused();
      viewer.setobjectmap(overlay);
      if (willFail) throw new Declined("The viewer has said why it can't show the overlay.");
    },
  );
  webutil.createAlert(`Objectmap loaded from ${overlay.getDescription()}`);
}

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

export function loadImage(viewer: Viewer, file: FileHandle): Promise<void> {
  return awaitChoice([viewer], (asked) =>
    openImage(file, (image) => showImage(viewer, image, asked)),
  );
}

export function loadOverlay(viewer: Viewer, file: FileHandle): Promise<void> {
  const asked = performance.now();
  return openImage(file, async (overlay) => {
    await Promise.allSettled([arrivals.get(viewer)]);
    await showOverlay(viewer, overlay, asked);
  });
}
