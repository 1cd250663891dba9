import { platform } from "#platform";
import { reasonText } from "../core/reasontext.js";
import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import { imageFileName } from "../dataobjects/imagefilename.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import { createAlert, withProgress } from "./toolkit/alerts.js";
import { createMenuItem } from "./toolkit/menus.js";
import { getWebPageImagePath } from "./toolkit/page.js";
import { saveWork } from "./unsavedwork.js";

/** Loads the image at the address into the viewer of that number. */
export type ImageLoader = (address: string, viewerno: number) => unknown;

const templates = {
  "Load MNI T1 (1mm)": "MNI_T1_1mm_stripped_ras.nii.gz",
  "Load MNI T1 (2mm)": "MNI_T1_2mm_stripped_ras.nii.gz",
};

const atlases = {
  "Load Velmor Brodmann Atlas (1mm)": "velmor_broadmann_ras.nii.gz",
  "Load Velmor Brodmann Atlas (2mm)": "velmor_broadmann_2mm_ras.nii.gz",
};

const defaultName = "outputimage.nii.gz";

function createEntries(
  menu: HTMLElement,
  files: Record<string, string>,
  load: ImageLoader,
  viewerno: number,
): void {
  for (const [name, file] of Object.entries(files)) {
    createMenuItem(menu, name, () => load(`${getWebPageImagePath()}/${file}`, viewerno));
  }
}

export function createMNIImageLoadMenuEntries(
  fmenu: HTMLElement,
  callback: ImageLoader,
  viewerno = 0,
): void {
  createEntries(fmenu, templates, callback, viewerno);
}

export function createBroadmannAtlasLoadMenuEntries(
  fmenu: HTMLElement,
  callback: ImageLoader,
  viewerno = 0,
): void {
  createEntries(fmenu, atlases, callback, viewerno);
}

/** The name that is proposed for saving an image. */
export function getImageSaveName(image: QivWebImage | null): string {
  if (!image) return "none.nii.gz";
  const name = image.getFilename();
  return name ? imageFileName(name) : defaultName;
}

/**
 * Where to save an image. `handle` may also be something else, such as the click event of a menu;
 * then the image's own name is used.
 */
function saveTarget(image: QivWebImage, handle?: FileHandle | object | null): FileHandle {
  if (!handle) return platform.environment === "desktop" ? defaultName : getImageSaveName(image);
  const isPlace = typeof handle === "string" || "responseFunction" in handle;
  return isPlace ? (handle as FileHandle) : getImageSaveName(image);
}

/**
 * Where a file was saved. `saved` is the answer of the function that saved it. For a download only
 * the file's name is known.
 */
export function savedPlace(saved: unknown, target: FileHandle): string {
  // The disk's answer starts with these words, and so does the end of our messages.
  const place = typeof saved === "string" ? saved.replace(/^saved in /, "") : "";
  return place || genericio.getFixedLoadFileName(target);
}

/** Saves an image and tells the user whether it worked. The messages call it `name`. */
export async function saveImage(
  img: QivWebImage | null,
  fname: FileHandle | object | null | undefined,
  name: string,
): Promise<void> {
  if (!img) return createAlert(`No ${name} in memory!`, true);
  const target = saveTarget(img, fname);
  const save = () => img.save(target);
  try {
    const saved = await withProgress(`Saving ${name}`, () => saveWork([img], save));
    if (!genericio.isSaveDownload()) createAlert(`${name} saved in ${savedPlace(saved, target)}`);
  } catch (error) {
    createAlert(`failed to save ${name} (${reasonText(error)})`, true);
  }
}
