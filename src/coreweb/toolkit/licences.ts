import { html, type TemplateResult } from "lit-html";
import { licencesFile } from "../../core/buildsettings.js";
import { showDialog } from "./modals.js";

async function showLicences(event: Event): Promise<void> {
  event.preventDefault();
  const answer = await fetch(`./${licencesFile}`).catch(() => null);
  const missing = `The notices can't be read. Each build has them in its file ${licencesFile}.`;
  showDialog({
    title: "Licences",
    message: html`<pre class="qivlicences">${answer?.ok ? await answer.text() : missing}</pre>`,
    buttons: [{ name: "Close" }],
    size: "modal-lg modal-dialog-scrollable",
  });
}

/** Leads to the notices of all software that a build holds. */
export const licencesNote = (): TemplateResult => html`
  <p>
    It holds software of others under
    <a href="./${licencesFile}" @click=${showLicences}>their licences</a>.
  </p>
`;
