/** A store in the browser by which one page of the system hands things to another. */
import { createStore, get, set } from "idb-keyval";

const clipboard = createStore("QivaraWebClipboard", "qivwebclipboard");

/** A copied viewer, and the state of an application that another page is to open. */
export type ClipboardKey = "viewer" | "lastappstate";

/** Gives undefined if the key was never set. */
export function getItem(key: ClipboardKey): Promise<unknown> {
  return get(key, clipboard);
}

export function setItem(key: ClipboardKey, value: unknown): Promise<void> {
  return set(key, value, clipboard);
}
