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
    // `npm run desktop` sets this to the packages of the working copy.
    load: packageLoader(process.env.QIVARA_PACKAGES ?? path.join(__dirname, "node_modules")),
  });
  // Dropped files get their path, so that they are read directly from the disk.
  Object.defineProperty(File.prototype, "path", {
    get(this: File) {
      return webUtils.getPathForFile(this);
    },
  });
}
