/** Copies and pastes the content of a viewer, also from page to page. */
import { reasonText } from "../../core/reasontext.js";
import * as clipboard from "../../coreweb/qivweb_clipboard.js";
import { copyOverlay, readImages, writeImages } from "../../coreweb/stateimages.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { isUnsaved, markAsUnsaved, revisionOf, type Revision } from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { Declined, placesIn, showChoice } from "../viewer/choices.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

const imagesOf = (viewer: BaseViewerElement) => [viewer.getimage(), viewer.getobjectmap()];

/** For each copied or pasted image, the copy to which it belongs, and its revision at that time. */
const origins = new WeakMap<object, { part: string; revision: Revision }>();

/** Names the image (0) or the overlay (1) of a copy. */
const partOf = (copy: unknown, i: number) => `${String(copy)} ${i}`;

/** Notes to which copy an image and its overlay belong. */
function rememberOrigins(images: unknown[], copy: unknown): void {
  images.forEach((image, i) => {
    if (!(image instanceof QivWebImage)) return;
    origins.set(image, { part: partOf(copy, i), revision: revisionOf(image) });
  });
}

export async function copyViewer(viewer: BaseViewerElement): Promise<void> {
  try {
    await webutil.withProgress("Copying the viewer", async () => {
      const state = copyOverlay(viewer.getElementState("objects"));
      const unsaved = imagesOf(viewer).map(isUnsaved);
      const copy = `${Date.now()} ${Math.random()}`;
      rememberOrigins(imagesOf(viewer), copy);
      const texts = await writeImages(state);
      const textOf = (image: unknown) => texts.get(image)?.join("") ?? "";
      const { image, overlay } = state;
      await clipboard.setItem("viewer", {
        ...state,
        image: textOf(image),
        overlay: textOf(overlay),
        unsaved,
        copy,
      });
    });
    console.log("copied viewer", viewer.getName());
    webutil.createAlert("Viewer copied");
  } catch (error) {
    webutil.createAlert(`Failed to copy the viewer (${reasonText(error)})`, true);
  }
}

interface PastedState {
  image?: unknown;
  overlay?: unknown;
  unsaved?: unknown;
  copy?: unknown;
}

/**
 * Replaces the images of a pasted state by those on show, as far as these come from the same copy and
 * haven't changed since. So they keep everything that belongs to them.
 */
function keepShown(viewer: BaseViewerElement, state: PastedState): PastedState {
  const [image, overlay] = imagesOf(viewer).map((shown, i) => {
    const origin = shown && origins.get(shown);
    const isSame = origin?.part === partOf(state.copy, i) && origin.revision === revisionOf(shown!);
    return isSame ? shown : [state.image, state.overlay][i];
  });
  return { ...state, image, overlay };
}

export async function pasteViewer(viewer: BaseViewerElement): Promise<void> {
  const asked = performance.now();
  try {
    const stored = await clipboard.getItem("viewer");
    if (!stored) return webutil.createAlert("No viewer was copied yet");
    await webutil.withProgress("Pasting the viewer", async () => {
      const read: PastedState = await readImages(stored);
      [read.image, read.overlay].forEach((image, i) => {
        if (image instanceof QivWebImage && [read.unsaved].flat()[i]) markAsUnsaved(image);
      });
      const state = keepShown(viewer, read);
      const pasted = [state.image, state.overlay];
      rememberOrigins(pasted, state.copy);
      await showChoice(
        asked,
        placesIn(viewer),
        () => viewer.getImagesReplacedByState(state).filter((image) => !pasted.includes(image)),
        // The division between the page's viewers stays as it is.
        () => void viewer.setElementState({ ...state, viewerleft: undefined }),
      );
    });
  } catch (error) {
    if (error instanceof Declined) return;
    webutil.createAlert(`Failed to paste a viewer (${reasonText(error)})`, true);
  }
}
