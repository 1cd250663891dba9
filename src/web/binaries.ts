/** Tells how to get the editions that run outside of a browser. */
import { html, render } from "lit-html";
import { buildSettings } from "../core/buildsettings.js";
import * as colormode from "../coreweb/qivweb_css.js";
import { refuseFiles } from "../coreweb/toolkit/page.js";
import { qivdate } from "../wasm/qivdate.js";
import "../coreweb/qivweb.css";
import "./index.css";

/** The installers in the folder of downloads. */
const installers = [
  ["Microsoft Windows (installer)", "qivaraweb-windows.exe"],
  ["macOS (zipped application)", "qivaraweb-macos.zip"],
  ["Linux (zip file)", "qivaraweb-linux.zip"],
];

/**
 * Each of these is tested for truth below, so an empty one leaves out its part of the page.
 */
const { downloads, funding, sources, pluginSources } = buildSettings;

/**
 * With noopener the opened page gets no reference back to this window.
 */
const link = (address: string, text: string) =>
  html`<li><a href=${address} target="_blank" rel="noopener">${text}</a></li>`;

/**
 * This is only a value until render places it below. It depends on no setting, so it is shown even
 * when no downloads or repositories are configured.
 */
const fromSources = html`
  <p>
    From the sources, <code>npm run desktop</code> starts the desktop program, and
    <code>npm run build</code> makes the library for scripts.
  </p>
`;

refuseFiles();
colormode.setAutoColorMode();
// new URL resolves each file name against the downloads address, which therefore has to end with a
// slash. From a base path /files/v2/ comes /files/v2/qivaraweb-linux.zip, but from /files/v2 comes
// /files/qivaraweb-linux.zip.
render(
  html`
    <nav class="navbar qivlauncherbar">
      <a href="./index.html" target="_blank" rel="noopener">
        <img src="./images/qivara.png" height="80" alt="Qivara Web" />
      </a>
    </nav>
    <main>
      <h1>Download Page.</h1>
      <p>
        Qivara Web also runs as a desktop program, which can read and write your disk, and in
        scripts.
        <a href="./index.html">In your browser</a> it needs no installation.
      </p>
      ${funding ? html`<p>${funding}</p>` : ""}
      <h2>Current Version</h2>
      <p>Version ${qivdate.version}, ${qivdate.date}</p>
      ${
        downloads
          ? html`<ul>
              ${installers.map(([name, file]) => link(new URL(file, downloads).href, name))}
            </ul>`
          : ""
      }
      ${fromSources}
      <ul>
        ${sources ? link(sources, "Main Repository") : ""}
        ${pluginSources ? link(pluginSources, "Plugin Repository") : ""}
      </ul>
    </main>
  `,
  document.body,
);
