/** One viewer's content for all pages of the system. */
import { reasonText } from "../../core/reasontext.js";
import * as clipboard from "../../coreweb/qivweb_clipboard.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { replaceWork } from "../../coreweb/unsavedwork.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

export async function copyViewer(viewer: BaseViewerElement): Promise<void> {
  try {
    await webutil.withProgress("Copying the viewer", () =>
      clipboard.setItem("viewer", viewer.getElementState(true)),
    );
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
    await replaceWork(
      () => [viewer.getimage(), viewer.getobjectmap()],
      () => webutil.withProgress("Pasting the viewer", () => viewer.setElementState(stored)),
    );
  } catch (error) {
    webutil.createAlert(`Failed to paste a viewer (${reasonText(error)})`, true);
  }
}
