import type { Content } from "../../coreweb/toolkit/content.js";
import { createAlert } from "../../coreweb/toolkit/alerts.js";

/** Says one thing at a time: what the launcher has said before, also of a failure, may be over. */
export function inform(text: Content, isFailure = false): void {
  for (const alert of document.querySelectorAll(".qivalert")) alert.remove();
  createAlert(text, isFailure);
}
