interface Definition {
  element: CustomElementConstructor;
  partners: string[];
}

const waiting = new Map<string, Definition>();
let started = false;

function register(tag: string, element: CustomElementConstructor): void {
  try {
    customElements.define(tag, element);
  } catch (error) {
    console.log("error defining", tag, error);
  }
}

/**
 * Defines an element of the system. Until `registerElements` runs it is only noted, afterwards it
 * is registered at once. `partners` are the tags of the elements that it calls while it is being
 * connected.
 */
export function defineElement(
  tag: string,
  element: CustomElementConstructor,
  partners: (keyof HTMLElementTagNameMap)[] = [],
): void {
  if (started) register(tag, element);
  else if (waiting.has(tag)) console.log("error defining", tag, "it is defined already");
  else waiting.set(tag, { element, partners });
}

function registerAfterPartners(tag: string): void {
  const definition = waiting.get(tag);
  if (!definition) return;
  waiting.delete(tag);
  definition.partners.forEach(registerAfterPartners);
  register(tag, definition.element);
}

/**
 * Registers all elements, each after its partners, and reports those that no file defines. Call
 * this once, when every module has loaded.
 */
export function registerElements(): void {
  started = true;
  [...waiting.keys()].forEach(registerAfterPartners);
  for (const { localName } of document.querySelectorAll(":not(:defined)")) {
    if (!localName.startsWith("qivweb-")) continue;
    console.error(`No file defines <${localName}>, or src/export/elements.ts has no line for it.`);
  }
}

/**
 * Makes a dialog that floats over the page; see `QivWebDialogElement`.
 * @public
 */
export function createdialog(
  name: string,
  w?: number,
  h?: number,
  x?: number,
  y?: number,
  zindex?: number,
  closecallback: (() => unknown) | null = null,
): HTMLElementTagNameMap["qivweb-dialogelement"] {
  const dialog = document.createElement("qivweb-dialogelement");
  dialog.create(name, w, h, x, y, zindex, true, closecallback);
  return dialog;
}

/** Hands files that are dropped anywhere on the page to the callback. */
export function createDragAndCropController(
  callback: (files: FileList, event: DragEvent) => unknown,
): HTMLElementTagNameMap["qivweb-draganddropelement"] {
  const controller = document.createElement("qivweb-draganddropelement");
  document.body.append(controller);
  controller.setCallback(callback);
  return controller;
}
