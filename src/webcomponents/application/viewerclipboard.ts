/** One viewer's content for all pages of the system. */
import { reasonText } from "../../core/reasontext.js";
import * as clipboard from "../../coreweb/qivweb_clipboard.js";
import { copyOverlay, readImages, writeImages } from "../../coreweb/stateimages.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { isUnsaved, markAsUnsaved, replaceWork } from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

const imagesOf = (viewer: BaseViewerElement) => [viewer.getimage(), viewer.getobjectmap()];

export async function copyViewer(viewer: BaseViewerElement): Promise<void> {
  try {
    await webutil.withProgress("Copying the viewer", async () => {
      const state = copyOverlay(viewer.getElementState("objects"));
      const unsaved = imagesOf(viewer).map(isUnsaved);
      const texts = await writeImages(state);
      const textOf = (image: unknown) => texts.get(image)?.join("") ?? "";
      const { image, overlay } = state;
      await clipboard.setItem("viewer", {
        ...state,
        image: textOf(image),
        overlay: textOf(overlay),
        unsaved,
      });
    });
    console.log("copied viewer", viewer.getName());
    webutil.createAlert("Viewer copied");
  } catch (error) {
    webutil.createAlert(`Failed to copy the viewer (${reasonText(error)})`, true);
  }
}

export async function pasteViewer(viewer: BaseViewerElement): Promise<void> {
  try {
    const stored = await clipboard.getItem("viewer");
    if (!stored) return webutil.createAlert("No viewer was copied yet");
    await webutil.withProgress("Pasting the viewer", async () => {
      const state: { image?: unknown; overlay?: unknown; unsaved?: unknown } =
        await readImages(stored);
      const pasted = [state.image, state.overlay];
      pasted.forEach((image, i) => {
        if (image instanceof QivWebImage && [state.unsaved].flat()[i]) markAsUnsaved(image);
      });
      await replaceWork(
        () => (state.image ? imagesOf(viewer) : []),
        // How the page is divided belongs to this page.
        () => viewer.setElementState({ ...state, viewerleft: undefined }),
      );
    });
  } catch (error) {
    webutil.createAlert(`Failed to paste a viewer (${reasonText(error)})`, true);
  }
}
