/*
 * A click on the note's link fetches the notices file and shows its text in a dialog instead of
 * leaving the page.
 */
import { html, type TemplateResult } from "lit-html";
import { licencesFile } from "../../core/buildsettings.js";
import { showDialog } from "./modals.js";

async function showLicences(event: Event): Promise<void> {
  event.preventDefault();
  // A failed request becomes null and ends like an HTTP error status: `answer?.ok` is falsy, so
  // the dialog shows `missing`.
  const answer = await fetch(`./${licencesFile}`).catch(() => null);
  const missing = `The notices can't be read. Each build has them in its file ${licencesFile}.`;
  showDialog({
    title: "Licences",
    message: html`<pre class="qivlicences">${answer?.ok ? await answer.text() : missing}</pre>`,
    buttons: [{ name: "Close" }],
    size: "modal-lg modal-dialog-scrollable",
  });
}

/** A sentence with a link to the licences of all software in this build. */
export const licencesNote = (): TemplateResult => html`
  <p>
    It contains software by others, under
    <a href="./${licencesFile}" @click=${showLicences}>their licences</a>.
  </p>
`;
