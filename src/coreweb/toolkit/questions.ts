import { html } from "lit-html";
import { contentNode, type Content } from "./content.js";
import { createPopupModal, showDialog } from "./modals.js";
import { getuniqueid } from "./templates.js";

/** Tells the user something; settles when the dialog has closed. */
export function alertDialog(message: Content): Promise<void> {
  return new Promise((resolve) => {
    showDialog({ message, buttons: [{ name: "OK", type: "primary" }] }).on("hidden", resolve);
  });
}

/**
 * Asks a question, and gives true if the user agrees. Set `unasked` for questions that come by
 * surprise: then no button has the focus, so that a second press of Enter doesn't answer them.
 */
export function confirmDialog(message: Content, { unasked = false } = {}): Promise<boolean> {
  return new Promise((resolve) => {
    let agreed = false;
    const modal = showDialog({
      message,
      buttons: [
        { name: "OK", type: "primary", callback: () => (agreed = true) },
        { name: "Cancel" },
      ],
    });
    if (unasked) modal.dialog.focus();
    modal.on("hidden", () => resolve(agreed));
  });
}

/** Makes Enter in a dialog's only field press the button that accepts the input. */
function pressByEnter(input: HTMLInputElement, button: HTMLButtonElement): void {
  input.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    // Otherwise Enter also presses the button that opened the dialog, which gets the focus back.
    event.preventDefault();
    button.click();
  });
}

/** Asks for a line of text; null when the user cancels. */
export function promptDialog(title: Content, value = ""): Promise<string | null> {
  return new Promise((resolve) => {
    let answer: string | null = null;
    const id = getuniqueid();
    const modal = showDialog({
      title,
      message: html`<input class="form-control" type="text" id=${id} .value=${value} />`,
      buttons: [
        { name: "OK", type: "primary", callback: () => (answer = input.value) },
        { name: "Cancel" },
      ],
    });
    const input = modal.body.querySelector("input")!;
    input.setAttribute("aria-labelledby", modal.titlediv.id);
    pressByEnter(input, modal.footer.querySelector("button")!);
    modal.on("hidden", () => resolve(answer));
    input.select();
  });
}

/**
 * Asks for a file name. Closing the dialog by its cross doesn't call back.
 * @public
 */
export function createRenameInputModal(
  callback: (answer: { name: string } | "Save canceled") => unknown,
): void {
  const { modal, confirmButton, cancelButton } = createPopupModal("Enter a name", "", "Save");
  const settle = (answer: { name: string } | "Save canceled") => {
    modal.hide();
    Promise.resolve(answer)
      .then(callback)
      .catch((error: unknown) => console.log("---- Failed to use the file name", error));
  };
  modal.body.append(
    contentNode(html`
      <label class="form-label" for="saveNameBox">Enter your filename</label>
      <input class="form-control" type="text" id="saveNameBox" />
    `),
  );
  const input = modal.body.querySelector("input")!;
  confirmButton.addEventListener("click", () => settle({ name: input.value }));
  cancelButton.addEventListener("click", () => settle("Save canceled"));
  pressByEnter(input, confirmButton);
  modal.show();
  input.focus();
}

/** Offers a choice. The only button accepts it and closes the dialog. */
export function createRadioSelectModalPromise(
  title: Content,
  buttonName: Content,
  value: string,
  options: { value: string; text: Content }[],
  extra: Content = "",
): Promise<string> {
  const group = getuniqueid();
  const choices = options.map((option) => {
    const id = getuniqueid();
    return html`
      <div class="form-check">
        <input
          class="form-check-input"
          type="radio"
          name=${group}
          id=${id}
          value=${option.value}
          ?checked=${option.value === value}
        />
        <label class="form-check-label" for=${id}>${option.text}</label>
      </div>
    `;
  });
  return new Promise((resolve, reject) => {
    const answer = () => {
      const chosen = modal.body.querySelector<HTMLInputElement>("input:checked");
      if (chosen) resolve(chosen.value);
      else reject(new Error("Failed to find anything"));
    };
    const modal = showDialog({
      message: html`${title}${choices}${extra}`,
      buttons: [{ name: buttonName, type: "info", callback: answer }],
      closeButton: false,
    });
  });
}
