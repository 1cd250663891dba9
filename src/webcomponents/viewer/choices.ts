/** Shows what the user chooses in the viewers: files, and images from tools. */
import { findIntensityRanges } from "../../algorithms/filters/intensityrange.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { markAsIrreplaceable, replaceWork } from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { hasRegions } from "./regionplaces.js";
import type { Viewer } from "./viewer.js";

/**
 * Thrown if an image isn't shown and no further message is needed: a later choice is already shown,
 * the user wants to keep the present image, or the viewer has said what is wrong.
 */
export class Declined extends Error {}

/**
 * For each place of the page, the time at which the user asked for the image that is there now, in
 * milliseconds. The place of a viewer's image is the viewer itself.
 */
const askedAt = new WeakMap<object, number>();
/** The objects that stand for the places of the viewers' overlays. */
const overlayPlaces = new WeakMap<Viewer, object>();
/** For each viewer the image or state that the user asked for last. It may still be loading. */
const arrivals = new WeakMap<Viewer, Promise<unknown>>();

/** The places of a viewer's image and of its overlay, for `showChoice`. */
export function placesIn(viewer: Viewer): [image: object, overlay: object] {
  const overlay = overlayPlaces.get(viewer) ?? {};
  overlayPlaces.set(viewer, overlay);
  return [viewer, overlay];
}

/** Loads an image or state that the user asks for now. Overlays chosen later wait until it is there. */
export function awaitChoice<Result>(
  viewers: Viewer[],
  read: (asked: number) => Promise<Result>,
): Promise<Result> {
  const arrival = read(performance.now());
  for (const viewer of viewers) arrivals.set(viewer, arrival);
  return arrival;
}

/**
 * Shows what the user asked for at the time `asked`. Throws `Declined` if there is already a later
 * choice at one of the places, or if the user wants to keep the work that would be lost.
 */
export async function showChoice(
  asked: number,
  places: object[],
  getWork: Parameters<typeof replaceWork>[0],
  show: () => void,
): Promise<void> {
  const failIfOutdated = () => {
    if (places.some((place) => asked < (askedAt.get(place) ?? 0))) {
      throw new Declined("A later choice is on show.");
    }
  };
  failIfOutdated();
  const isShown = await replaceWork(getWork, () => {
    failIfOutdated();
    show();
    for (const place of places) askedAt.set(place, asked);
  });
  if (!isShown) throw new Declined("The user kept the present image.");
}

export async function showImage(
  viewer: Viewer,
  image: QivWebImage,
  asked = performance.now(),
): Promise<void> {
  let rest = "";
  await showChoice(
    asked,
    [viewer],
    () => viewer.getImagesReplacedBy(image),
    () => {
      const overlay = viewer.getobjectmap();
      // The overlay may stay, but without its image no module can make it again.
      if (overlay) markAsIrreplaceable(overlay);
      // A tool that owns the overlay brings it to the new image a moment later.
      const stays = overlay && !viewer.getImagesReplacedBy(image).includes(overlay);
      if (stays && hasRegions(overlay))
        rest = `. The overlay ${overlay.getFilename()} is still shown on it.`;
      viewer.setimage(image);
    },
  );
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

/** Loads an image and passes it to `show`. Tells the user if either fails. */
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
