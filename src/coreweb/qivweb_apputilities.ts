import type { FileHandle } from "../core/qiv_genericio.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";

/** Loads the image at the address into the viewer of that number. */
export type ImageLoader = (address: string, viewerno: number) => unknown;

export function createMNIImageLoadMenuEntries(
  _fmenu: HTMLElement,
  _callback: ImageLoader,
  _viewerno = 0,
): void {
  throw new Error("not built yet");
}
export function createBroadmannAtlasLoadMenuEntries(
  _fmenu: HTMLElement,
  _callback: ImageLoader,
  _viewerno = 0,
): void {
  throw new Error("not built yet");
}
/** Saves an image and tells the user how it went; `name` is what the messages call it. */
export function saveImage(
  _img: QivWebImage | null,
  _fname: FileHandle | object | null | undefined,
  _name: string,
): Promise<void> {
  throw new Error("not built yet");
}
