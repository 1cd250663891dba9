import * as genericio from "../core/qiv_genericio.js";
import type { FileCallback } from "./filesources.js";
import { createmodal, type ModalDialog } from "./toolkit/modals.js";

let input: HTMLInputElement | null = null;
let touchDialog: ModalDialog | null = null;

/** Shows the file input in a dialog. On iOS it opens only when the user touches it. */
function showInput(chooser: HTMLInputElement, title: string): void {
  touchDialog ??= createmodal("Select Input File");
  touchDialog.titlediv.textContent = title || "Select File";
  touchDialog.body.replaceChildren(chooser);
  touchDialog.show();
}

/** Lets the user pick a file from the local disk, by the browser's own dialog. */
export function pickLocalFile(title: string, suffix: string, callback: FileCallback): void {
  input?.remove();
  const chooser = document.createElement("input");
  input = chooser;
  chooser.type = "file";
  chooser.accept = suffix;
  const touch = genericio.inIOS();
  chooser.addEventListener("change", () => {
    const file = chooser.files?.[0];
    if (!file) return;
    if (!touch) return callback(file);
    touchDialog?.hide();
    setTimeout(() => callback(file), 50);
  });
  if (touch) return showInput(chooser, title);
  chooser.hidden = true;
  document.body.append(chooser);
  chooser.click();
}
