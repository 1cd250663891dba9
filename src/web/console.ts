/** The desktop's console window, which shows what long jobs in other windows report. */
import { platform } from "#platform";
import * as genericio from "../core/qiv_genericio.js";
import { reasonText } from "../core/reasontext.js";
import { createAlert } from "../coreweb/toolkit/alerts.js";
import { refuseFiles } from "../coreweb/toolkit/page.js";
import "../coreweb/qivweb.css";
import "./index.css";

/**
 * The page must contain all three ids. The exclamation mark only quiets the type checker.
 */
const [lines, clear, save] = ["lines", "clear", "save"].map((id) => document.getElementById(id)!);

function addLine(line: unknown): void {
  // Scroll on only if the reader is at the end.
  const isAtEnd = lines.scrollHeight - lines.scrollTop - lines.clientHeight < 2;
  // A string is appended as a text node, so markup in a reported line shows up as plain
  // characters.
  lines.append(`${line}\n`);
  if (isAtEnd) lines.scrollTop = lines.scrollHeight;
}

async function saveLines(): Promise<void> {
  const request = {
    filename: "console.txt",
    title: "Select file to save console text in",
    filters: [{ name: "Log Files", extensions: ["txt", "log"] }],
  };
  // A failed write ends in an alert here, so callers need not handle a rejection.
  try {
    await genericio.write(request, lines.textContent);
  } catch (error) {
    createAlert(reasonText(error), true);
  }
}

refuseFiles();
const { shell } = platform;
shell?.listen("add-text", addLine);
shell?.listen("clear-text", () => lines.replaceChildren());
// Sent only after both listeners are in place, so that text sent in answer to it isn't missed.
shell?.send("console-ready", "");
clear.addEventListener("click", () => lines.replaceChildren());
save.addEventListener("click", () => void saveLines());
