/**
 * Shared by the example pages, which use the library as any other page can, through `qivaraweb`.
 */
import { refuseFiles } from "../../coreweb/toolkit/page.js";
import "./examples.css";

/** Data for the examples. */
export const exampleData = {
  image: "images/MNI_T1_2mm_stripped_ras.nii.gz",
  /** Folder with a neural network and images to run it on. */
  model: "test/examplemodel",
};

/**
 * Prepares the page. The desktop program opens the console itself, so the hint about it is removed
 * there.
 */
export function prepareExample(): void {
  refuseFiles();
  qivaraweb.setDarkMode(false);
  if (qivaraweb.getEnvironment() !== "desktop") return;
  globalThis.QIVDESKTOP!.remote.toggleDevTools();
  document.querySelector("#hint")!.remove();
}

/** The viewer of the page; null if it has none. */
export function findViewer() {
  return document.querySelector("qivweb-orthogonalviewer");
}

export function findButton(name: string): HTMLButtonElement {
  const buttons = [...document.querySelectorAll("button")];
  return buttons.find((button) => button.textContent.trim() === name)!;
}
