/** Makes the remote places for files known to everything that loads and saves. */
import { html } from "lit-html";
import { registerFileSource } from "../coreweb/qiv_webfileutil.js";
import { inDesktopApp } from "../coreweb/qiv_webutil.js";
import { QivWebFileServerClient } from "./fileserver/qivweb_fileserverclient.js";

/** A choice that ends without a file has told the user why, if there was more to it than that. */
function logFailure(error: unknown): void {
  console.log("No file was chosen:", error);
}

if (!inDesktopApp()) {
  const fileserver = new QivWebFileServerClient();
  registerFileSource({
    value: "server",
    text: "Qivara Web File Server Helper",
    kind: "server",
    isAvailable: () => true,
    open: (request) => void fileserver.choose(request).catch(logFailure),
    getClient: () => fileserver,
    help: html`
      The Qivara Web File Server Helper is a program on your own machine. It comes in the package of
      command-line tools, <code>qivwebnode</code>, whose folder
      <code>qivwebnode/serverconfig</code> holds the instructions. It needs version 10.x of
      <a href="https://nodejs.org/en/download/" target="_blank" rel="noopener">Node.js</a>. Use it
      with care: whoever knows its password can read and change your files.
    `,
  });
}
