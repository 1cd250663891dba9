import { html } from "lit-html";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import * as apputilities from "./qivweb_apputilities.js";
import * as webfileutil from "./qiv_webfileutil.js";
import { showDialog } from "./toolkit/modals.js";
import { holdWork, isUnsaved, markAsSaved, markAsUnsaved } from "./unsavedwork.js";

/**
 * Asks what becomes of a result that can't simply take its place: its viewer may show another person
 * by now, or hold work that would be lost. `objection` says why, after "… is ready, but". When `show`
 * gives false, the result is not on show and stays on offer.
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
    title: "Where shall the result go?",
    message: html` <p><strong>${name}</strong> is ready, but ${objection}.</p> `,
    buttons: [
      // The dialog stays, for those who then don't find a place.
      { name: "Save", type: "primary", callback: save },
      { name: "Show all the same", type: "warning", callback: showSaved },
      { name: "Discard", type: "default" },
    ],
    closeButton: false,
  }).on("hidden", () => waiting.abort());
}
