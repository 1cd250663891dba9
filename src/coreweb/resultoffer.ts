import { html } from "lit-html";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import * as apputilities from "./qivweb_apputilities.js";
import * as webfileutil from "./qiv_webfileutil.js";
import { showDialog } from "./toolkit/modals.js";
import { holdWork, isUnsaved, markAsSaved, markAsUnsaved } from "./unsavedwork.js";

/**
 * Asks the user what to do with a result that can't simply be shown: its viewer may show another
 * person by now, or hold work that would be lost. `objection` gives the reason, after the words "…
 * is ready, but". If `show` gives false, the result could not be shown and the question stays open.
 */
export function offerResult(
  result: QivWebImage,
  objection: string,
  show: () => Promise<boolean>,
): void {
  const name = result.getFilename();
  const save = () => {
    webfileutil.askWhereToSave(
      {
        title: "Save Image",
        filters: "NII",
        initialCallback: () => apputilities.getImageSaveName(result),
      },
      (file) => apputilities.saveImage(result, file, "Image"),
    );
    return false;
  };
  const showSaved = async () => {
    const isSaved = !isUnsaved(result);
    const isShown = await show();
    if (isSaved) markAsSaved(result);
    return isShown;
  };
  const waiting = new AbortController();
  markAsUnsaved(result);
  holdWork(() => [result], waiting.signal);
  showDialog({
    title: "Where should the result go?",
    message: html`
      <p><strong>${name}</strong> is ready, but ${objection}.</p>
      <p class="mb-0">Earlier work stays unless you choose “Show anyway”.</p>
    `,
    buttons: [
      // The dialog stays open, in case the user cancels the choice of a file.
      { name: "Save", type: "primary", callback: save },
      { name: "Show anyway", type: "warning", callback: showSaved },
      { name: "Discard", type: "default" },
    ],
    closeButton: false,
  }).on("hidden", () => waiting.abort());
}
