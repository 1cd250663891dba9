/** One viewer's content for all pages of the system. */
import { reasonText } from "../../core/reasontext.js";
import * as clipboard from "../../coreweb/qivweb_clipboard.js";
import { readImages, writeImages } from "../../coreweb/stateimages.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { replaceWork } from "../../coreweb/unsavedwork.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

export async function copyViewer(viewer: BaseViewerElement): Promise<void> {
  try {
    await webutil.withProgress("Copying the viewer", async () => {
      const state = viewer.getElementState("objects");
      const texts = await writeImages(state);
      const textOf = (image: unknown) => texts.get(image)?.join("") ?? "";
      const { image, overlay } = state;
      await clipboard.setItem("viewer", {
        ...state,
        image: textOf(image),
        overlay: textOf(overlay),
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
      const state = await readImages(stored);
      await replaceWork(
        () => [viewer.getimage(), viewer.getobjectmap()],
        () => viewer.setElementState(state),
      );
    });
  } catch (error) {
    webutil.createAlert(`Failed to paste a viewer (${reasonText(error)})`, true);
  }
}
