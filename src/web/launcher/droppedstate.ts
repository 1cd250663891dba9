/** Opens the state of an application that was dropped on the launcher, in the application that wrote it. */
import { parsePieces } from "../../core/longjson.js";
import type { JsonRecord } from "../../core/types.js";
import { createAlert } from "../../coreweb/toolkit/alerts.js";
import * as clipboard from "../../coreweb/qivweb_clipboard.js";

/** The name becomes an address. */
const isPageName = (name: unknown): name is string =>
  typeof name === "string" && /^[\w-]+$/.test(name);

function readState(bytes: Uint8Array): JsonRecord | null {
  try {
    return parsePieces(bytes) as JsonRecord | null;
  } catch (error) {
    console.log("---- Not a state", error);
    return null;
  }
}

async function openState(file: File): Promise<void> {
  let bytes: Uint8Array;
  try {
    bytes = new Uint8Array(await file.arrayBuffer());
  } catch {
    return createAlert(`Failed to read file from ${file.name}`, true);
  }
  const state = readState(bytes);
  const app = state?.app;
  if (!isPageName(app)) return createAlert(`Bad application state file ${file.name}.`, true);
  const mark = new Date().toISOString();
  try {
    await clipboard.setItem("lastappstate", { ...state, mark });
  } catch (error) {
    console.log("---- The state can't be handed over", error);
    return createAlert(`Failed to hand ${file.name} over to ${app}.`, true);
  }
  const query = new URLSearchParams({ restorestate: file.name, handover: mark });
  location.assign(`./${app}.html?${query}`);
}

export function acceptStates(): void {
  const { body } = document;
  const handle = (type: string, act: (event: DragEvent) => unknown) =>
    body.addEventListener(type, (event) => {
      event.preventDefault();
      event.stopPropagation();
      act(event as DragEvent);
    });
  handle("dragover", () => body.classList.add("qivwebactive"));
  handle("dragleave", () => body.classList.remove("qivwebactive"));
  handle("drop", ({ dataTransfer }) => {
    body.classList.remove("qivwebactive");
    const file = dataTransfer?.files[0];
    if (file) void openState(file);
  });
}
