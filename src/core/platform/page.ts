/*
 * Chooses the platform once, while the module loads: background worker, desktop page or browser
 * page. The first two start as copies of the browser's platform and replace what differs. A
 * desktop page gets its files, dialogs and shell from the global `QIVDESKTOP`, which must
 * therefore exist before this module is imported.
 */
import * as dbase from "../qivweb_dbase.js";
import { streamingCodec } from "./codec.js";
import { besideThePage, startCodecWorker } from "./pagecodec.js";
import { publicAddress } from "./publicaddress.js";
import { describeBrowser } from "./useragent.js";
import type { DesktopBridge, Platform } from "./types.js";

function download(data: Blob, filename: string): void {
  const link = document.createElement("a");
  // The address keeps the data in memory until it is revoked below.
  link.href = URL.createObjectURL(data);
  // Browsers would put the image's folder into the name.
  link.download = filename.split("/").at(-1)!;
  link.click();
  // The browser may still be asking the user where to save the file.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}

const browserPage: Platform = {
  environment: "browser",
  local: null,
  dialogs: null,
  shell: null,
  codec: besideThePage,
  filedownload: download,
  preferences: dbase,
  imagepath() {
    const { pathname } = location;
    // Whole parts of the path are compared, so a folder such as `my-external-disk` doesn't match.
    if (!pathname.split("/").includes("external")) return new URL("images", location.href).href;
    // Pages that others build beside our sources take the images from there.
    const folder = new URL("../src/images", location.href).href;
    console.log("external=", folder);
    return folder;
  },
  systeminfo: () => describeBrowser(navigator.userAgent),
  caller: () => publicAddress(location.href),
};

/**
 * The download needs `document` for its link, which a worker doesn't have.
 */
const backgroundWorker: Platform = {
  ...browserPage,
  codec: streamingCodec,
  filedownload: null,
  preferences: null,
  imagepath() {
    console.log("In Web Worker ...");
    console.log("Web Worker can not get path, or perform fetch");
    return "";
  },
  caller: () => ["browser worker"],
};

function desktopPage(bridge: DesktopBridge): Platform {
  const { fs, path, os, zlib, child_process, filematch, removetree, termcolors } = bridge;
  const onWindows = os.platform() === "win32";
  // Relative names start at the application's folder, not at the working folder of the process.
  // With `C:\app`, `images/a.nii` becomes `C:\app\images\a.nii`.
  const locate = (name: string) => {
    const cleaned = onWindows ? name.trim().replaceAll("%20", " ") : name;
    return path.isAbsolute(cleaned) ? cleaned : path.resolve(bridge.qivpath, cleaned);
  };
  // The spread must stay first, or the browser's entries would replace those of the desktop.
  return {
    ...browserPage,
    environment: "desktop",
    local: { fs, path, os, zlib, child_process, filematch, removetree, termcolors, locate },
    dialogs: bridge.dialog,
    shell: {
      send: (message, text) => bridge.ipc.send(message, text),
      listen: (message, callback) => bridge.ipc.on(message, (_event, payload) => callback(payload)),
      setZoomFactor: (factor) => bridge.desktopshell.setZoomFactor(factor),
      toggleDevTools: () => bridge.remote.toggleDevTools(),
    },
    codec: streamingCodec,
    filedownload: null,
    preferences: null,
    programFolder: bridge.qivpath,
    loadnn: bridge.loadnn,
    imagepath() {
      const folder = decodeURIComponent(new URL("images", location.href).pathname);
      // On Windows the path reads `/C:/my app/images`. Without its first slash it is a proper
      // drive path, and `resolve` turns the other slashes.
      return path.resolve(onWindows ? folder.slice(1) : folder);
    },
  };
}

function findPlatform(): Platform {
  // This check comes first, so a worker counts as one even if it has a `QIVDESKTOP`.
  if (typeof document === "undefined") return backgroundWorker;
  if (globalThis.QIVDESKTOP) return desktopPage(globalThis.QIVDESKTOP);
  console.log("++++ In Browser");
  if (globalThis.Worker) startCodecWorker();
  return browserPage;
}

export const platform = findPlatform();
