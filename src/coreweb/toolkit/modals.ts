import { Modal } from "bootstrap";
import { html } from "lit-html";
import { contentNode, type Content } from "./content.js";
import { getTemplates, instantiate } from "./templates.js";
import { createbutton, createbuttonbar, type WidgetStyle } from "./widgets.js";

/** A dialog that blocks the page while it is open. */
export interface ModalDialog {
  dialog: HTMLElement;
  body: HTMLElement;
  footer: HTMLElement;
  header: HTMLElement;
  titlediv: HTMLElement;
  /** The footer's "Close" button. */
  close: HTMLButtonElement;
  show(): void;
  hide(): void;
  /** Calls back whenever the dialog is about to show, or has hidden. */
  on(event: "show" | "hidden", callback: () => void): void;
}

export interface DialogButton {
  name: Content;
  type?: WidgetStyle;
  /**
   * Called when the button is pressed. The dialog then closes, unless the answer is false or a
   * promise of false.
   */
  callback?: () => unknown;
}

export interface DialogOptions {
  title?: Content;
  message: Content;
  buttons: DialogButton[];
  /** Whether the cross in the header and Escape close the dialog; true by default. */
  closeButton?: boolean;
  /** A size class of Bootstrap, such as "modal-lg". */
  size?: string;
}

/** The lowest z-index of these dialogs, above those that float over the page. */
const lowestLayer = 10_000;

/** Puts a dialog and its shade above the dialogs that are open already. */
function raise(dialog: HTMLElement): void {
  const layer = lowestLayer + 10 * document.querySelectorAll(".modal.show").length;
  dialog.style.zIndex = String(layer + 1);
  const shade = [...document.querySelectorAll<HTMLElement>(".modal-backdrop")].at(-1);
  if (shade) shade.style.zIndex = String(layer);
}

/**
 * Gives the focus back to an element. If it is an entry of a menu, that menu has closed, and its
 * button gets the focus.
 */
function focusAgain(element: Element | null): void {
  const menu = element?.closest(".dropdown-menu")?.closest(".dropdown");
  const target = menu ? menu.querySelector("[data-bs-toggle=dropdown]") : element;
  if (target instanceof HTMLElement) target.focus();
}

/** Waits until no dialog is open. Use this for messages that the user hasn't asked for. */
export async function waitForOpenDialogs(): Promise<void> {
  for (;;) {
    const dialog = document.querySelector(".modal.show");
    if (!dialog) return;
    await new Promise((resolve) => {
      dialog.addEventListener("hidden.bs.modal", resolve, { once: true });
    });
  }
}

/** Makes a hidden dialog at the end of the page; `extra` is a size class such as "modal-lg". */
export function createmodal(title: Content, extra = ""): ModalDialog {
  const wrapper = instantiate(getTemplates().qivmodal, document.body);
  const part = <Kind extends HTMLElement>(selector: string) =>
    wrapper.querySelector<Kind>(selector)!;
  const dialog = part(".modal");
  if (extra) part(".modal-dialog").classList.add(...extra.split(" "));
  const titlediv = part(".modal-title");
  titlediv.append(contentNode(title));

  const modal = new Modal(dialog);
  let focused: Element | null = null;
  dialog.addEventListener("show.bs.modal", () => (focused = document.activeElement));
  dialog.addEventListener("shown.bs.modal", () => raise(dialog));
  dialog.addEventListener("hidden.bs.modal", () => focusAgain(focused));

  return {
    dialog,
    titlediv,
    body: part(".modal-body"),
    footer: part(".modal-footer"),
    header: part(".modal-header"),
    close: part<HTMLButtonElement>(".modal-footer button"),
    show: () => modal.show(),
    hide: () => modal.hide(),
    on: (event, callback) => dialog.addEventListener(`${event}.bs.modal`, callback),
  };
}

function removeWhenHidden(modal: ModalDialog): void {
  modal.on("hidden", () => {
    Modal.getInstance(modal.dialog)?.dispose();
    modal.dialog.parentElement?.remove();
  });
}

export function showErrorModal(
  title: Content = "An error occured",
  errorMessage: Content = "Click close or anywhere outside the modal to continue",
): { modal: ModalDialog; confirmButton: HTMLButtonElement } {
  const modal = createmodal(title, "modal-sm");
  removeWhenHidden(modal);
  modal.body.append(contentNode(html`<p>${errorMessage}</p>`));
  modal.footer.remove();
  const confirmButton = createbutton({
    name: "Continue",
    type: "success",
    parent: modal.body,
    callback: modal.hide,
  });
  modal.show();
  return { modal, confirmButton };
}

/** Makes a hidden dialog with two buttons that do nothing yet. When it closes, it is removed. */
export function createPopupModal(
  modalTitle: Content,
  modalText: Content = "",
  confirmButtonName: Content = "Confirm",
  cancelButtonName: Content = "Cancel",
): { modal: ModalDialog; cancelButton: HTMLButtonElement; confirmButton: HTMLButtonElement } {
  const modal = createmodal(modalTitle);
  removeWhenHidden(modal);
  if (modalText !== "") modal.body.append(contentNode(html`<p>${modalText}</p>`));
  modal.close.remove();
  const parent = createbuttonbar({ parent: modal.footer });
  return {
    modal,
    confirmButton: createbutton({ name: confirmButtonName, type: "success", large: true, parent }),
    cancelButton: createbutton({ name: cancelButtonName, type: "warning", large: true, parent }),
  };
}

/**
 * Shows a dialog with the given buttons, the first of which has the focus. When it closes, it is
 * removed.
 */
export function showDialog(options: DialogOptions): ModalDialog {
  const modal = createmodal(options.title ?? "", options.size);
  removeWhenHidden(modal);
  modal.close.remove();
  let closable = options.closeButton ?? true;
  if (!closable) {
    modal.header.querySelector(".btn-close")!.remove();
    // Escape and a click beside the dialog must not count as an answer.
    modal.dialog.addEventListener("hide.bs.modal", (event) => {
      if (!closable) event.preventDefault();
    });
  }
  modal.body.append(contentNode(options.message));
  if (options.buttons.length === 0) modal.footer.remove();
  for (const { name, type = "default", callback } of options.buttons) {
    createbutton({
      name,
      type,
      large: true,
      parent: modal.footer,
      callback: async () => {
        if ((await callback?.()) === false) return;
        closable = true;
        modal.hide();
      },
    });
  }
  modal.show();
  modal.footer.querySelector("button")?.focus();
  return modal;
}
