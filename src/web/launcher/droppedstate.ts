/** Opens the state of an application that was dropped on the launcher, in the application that wrote it. */
import { parsePieces } from "../../core/longjson.js";
import { takeWithPauses } from "../../core/steps.js";
import { handOverState, whyNotThere } from "../../coreweb/statehandover.js";
import { readApplicationDocument } from "../../webcomponents/application/applicationdocument.js";
import { inform } from "./inform.js";

async function openState(file: File): Promise<void> {
  // Say this first: a large file or a slow server takes time.
  inform(`Opening ${file.name} ...`);
  let bytes: Uint8Array;
  try {
    bytes = new Uint8Array(await file.arrayBuffer());
  } catch {
    return inform(`Failed to read file from ${file.name}`, true);
  }
  let state;
  try {
    state = readApplicationDocument(await takeWithPauses(parsePieces(bytes)));
  } catch (error) {
    console.log("---- Not a state", error);
    return inform(`Bad application state file ${file.name}.`, true);
  }
  const obstacle = await whyNotThere(state.app);
  if (obstacle) return inform(obstacle, true);
  let address;
  try {
    address = await handOverState(state, file.name);
  } catch (error) {
    console.log("---- The state can't be handed over", error);
    return inform(`Failed to hand ${file.name} over to ${state.app}.`, true);
  }
  location.assign(address);
}

export function acceptStates(): void {
  const { body } = document;
  // Listen on the window, which may reach further down than the page.
  const handle = (type: "dragover" | "dragleave" | "drop", act: (event: DragEvent) => unknown) =>
    window.addEventListener(type, (event) => {
      event.preventDefault();
      act(event);
    });
  handle("dragover", () => body.classList.add("qivwebactive"));
  handle("dragleave", () => body.classList.remove("qivwebactive"));
  handle("drop", ({ dataTransfer }) => {
    body.classList.remove("qivwebactive");
    const file = dataTransfer?.files[0];
    if (file) void openState(file);
  });
}
