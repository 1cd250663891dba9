import { html } from "lit-html";
import { reasonText } from "../core/reasontext.js";
import * as genericio from "../core/qiv_genericio.js";
import * as webutil from "./qiv_webutil.js";

const lineEnds = /<\/(?:h\d|li|p|tr)>|<br ?\/?>/gi;

/**
 * Turns the line breaks and tabs of a report into markup, and three dashes on a line of their own
 * into a ruled line.
 */
function markupOf(text: string): string {
  return text
    .replaceAll("\\n", "\n")
    .replaceAll("\\t", "\t")
    .replaceAll("\n---\n", "<hr>")
    .replaceAll("\n", "<br>")
    .replaceAll("\t", "\u00a0".repeat(4));
}

function plainTextOf(text: string): string {
  const parsed = new DOMParser().parseFromString(text.replace(lineEnds, "$&\n"), "text/html");
  return parsed.body.textContent;
}

async function saveReport(text: string): Promise<void> {
  const request = {
    title: "Save the report",
    filename: "log.txt",
    filters: [{ name: "Text Files", extensions: ["txt"] }],
  };
  try {
    await genericio.write(request, plainTextOf(text));
  } catch (error) {
    webutil.createAlert(`Failed to save the report. ${reasonText(error)}`, true);
  }
}

/** Shows the report of a module, with its harmless markup. */
export function showReport(text: string, title: string): void {
  if (!text) return;
  webutil.dismissAlerts();
  console.log(text);
  webutil.showDialog({
    title,
    message: html`<div class="qivreport">${webutil.markup(markupOf(text))}</div>`,
    buttons: [
      {
        name: "Save To File",
        type: "success",
        callback: () => {
          void saveReport(text);
          return false;
        },
      },
      { name: "Close", type: "danger" },
    ],
  });
}
