/*
 * Composes the About text from the build's settings and version, and shows it in a dialog. The
 * text can also be had without the dialog, in which case the caller must handle a failed start of
 * the library.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { buildSettings } from "../../core/buildsettings.js";
import { qivdate } from "../../wasm/qivdate.js";
import { dovozavadi_wrapper as dovozavadi } from "../../wasm/dovozavadi_wrapper.js";
import type { Content } from "./content.js";
import { licencesNote } from "./licences.js";
import { alertDialog } from "./questions.js";

/**
 * Without an address the words stay as plain text, so the sentence around them still reads well.
 */
function link(address: string, text: string): Content {
  return address ? html`<a href=${address} target="_blank" rel="noopener">${text}</a>` : text;
}

/** Says what the program is, which build of it runs, and who paid for it. */
export async function aboutText(extra: Content = ""): Promise<TemplateResult> {
  // Must come before uses_gpl, which asks the library itself.
  await dovozavadi.initialize();
  const { sources, pluginSources, funding } = buildSettings;
  const plugin =
    dovozavadi.uses_gpl() === 1 && pluginSources
      ? html` (See also ${link(pluginSources, "the plugin repository.")})`
      : nothing;
  return html`
    <p>This application is part of Qivara Web ${qivdate.version}.</p>
    <p>Qivara Web is an ${link(sources, "open source")} software package.${plugin}</p>
    ${licencesNote()} ${funding ? html`<p>${funding}</p>` : nothing}
    ${extra ? html`<p>${extra}</p>` : nothing}
  `;
}

/** Shows the About text, or nothing while the processing library can't start. */
export async function aboutDialog(extra: Content = ""): Promise<void> {
  // Both the making of the text and the dialog are awaited inside the try, so a failure of either
  // ends in the console.
  try {
    await alertDialog(await aboutText(extra));
  } catch (error) {
    console.log("---- Failed to describe the build", error);
  }
}
