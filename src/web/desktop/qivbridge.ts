/** Runs in every window of the desktop program before its page, and gives the page `QIVDESKTOP`. */
import { ipcRenderer, webFrame, webUtils } from "electron";
import child_process from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import zlib from "node:zlib";
import type { FileDialogs } from "../../core/platform/types.js";
import { fileDialogChannel, pagesAddress, toggleToolsChannel } from "./channels.js";
import { packageLoader } from "./networkruntime.js";
import { createBridge, mayHaveBridge } from "./pagebridge.js";

const askForFile =
  (kind: keyof FileDialogs): FileDialogs["open"] =>
  (request) =>
    ipcRenderer.invoke(fileDialogChannel, kind, request);

if (mayHaveBridge(window, pagesAddress)) {
  globalThis.QIVDESKTOP = createBridge({
    qivpath: __dirname,
    modules: { fs, path, os, zlib, child_process, Buffer },
    shell: {
      dialog: { open: askForFile("open"), save: askForFile("save") },
      ipc: {
        send: (message, payload) => ipcRenderer.send(message, payload),
        on: (message, callback) => void ipcRenderer.on(message, callback),
      },
      desktopshell: webFrame,
      remote: { toggleDevTools: () => ipcRenderer.send(toggleToolsChannel) },
    },
    // `npm run desktop` names those of the checkout.
    load: packageLoader(process.env.QIVARA_PACKAGES ?? path.join(__dirname, "node_modules")),
  });
  // Files that the user drops are read where they lie.
  Object.defineProperty(File.prototype, "path", {
    get(this: File) {
      return webUtils.getPathForFile(this);
    },
  });
}
