/** What the example pages share: they use the library as any other page can, through `qivaraweb`. */
import { refuseFiles } from "../../coreweb/toolkit/page.js";
import "./examples.css";

/** Where the examples take their data from; by default the program's own images. */
export const exampleData = {
  image: "images/MNI_T1_2mm_stripped_ras.nii.gz",
  /** The folder of a network, with images to run it on. */
  model: "test/examplemodel",
};

/** The desktop can show the console itself. */
export function prepareExample(): void {
  refuseFiles();
  qivaraweb.setDarkMode(false);
  if (qivaraweb.getEnvironment() !== "desktop") return;
  globalThis.QIVDESKTOP!.remote.toggleDevTools();
  document.querySelector("#hint")!.remove();
}

/** Null on a page without a viewer. */
export function findViewer() {
  return document.querySelector("qivweb-orthogonalviewer");
}

export function findButton(name: string): HTMLButtonElement {
  const buttons = [...document.querySelectorAll("button")];
  return buttons.find((button) => button.textContent.trim() === name)!;
}
