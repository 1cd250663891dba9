/*
 * Builds one dialog from the descriptions that the image and the overlay give of themselves, with
 * a placeholder for either that is null.
 */
import { html } from "lit-html";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

const look =
  "padding: 5px; max-height: 60vh; overflow-y: auto; color: #fefefe; background: #000000";

/**
 * `name` serves as the description's title or, in lower case, in the placeholder: "Overlay" gives
 * "No overlay loaded".
 */
function describe(image: QivWebImage | null, name: string) {
  return image
    ? webutil.markup(image.getDetailedDescription(name))
    : html`No ${name.toLowerCase()} loaded`;
}

/** Shows a dialog about an image and its overlay. */
export function showInformation(image: QivWebImage | null, overlay: QivWebImage | null): void {
  webutil.showDialog({
    title: "Viewer Information",
    message: html`<div .style=${look}>
      ${describe(image, "Image")}<br /><br />${describe(overlay, "Overlay")}
    </div>`,
    buttons: [],
  });
}
