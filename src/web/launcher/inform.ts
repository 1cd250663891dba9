import type { Content } from "../../coreweb/toolkit/content.js";
import { createAlert } from "../../coreweb/toolkit/alerts.js";

/** Shows a message in place of all earlier ones, also of failures, since those may be outdated. */
export function inform(text: Content, isFailure = false): void {
  for (const alert of document.querySelectorAll(".qivalert")) alert.remove();
  createAlert(text, isFailure);
}
