import * as dbase from "../qivweb_dbase.js";
import type { Bytes } from "../types.js";
import { streamingCodec } from "./codec.js";
import type { CodecAnswer, CodecJob } from "./codecworker.js";
import { localMachine } from "./localmachine.js";
import { publicAddress } from "./publicaddress.js";
import { describeBrowser } from "./useragent.js";
import type { DesktopBridge, GzipCodec, Platform } from "./types.js";

/** Below this, starting a worker takes longer than the work. */
const smallData = 2 ** 20;

async function* runInWorker(job: CodecJob): AsyncGenerator<Bytes> {
  const worker = new Worker(new URL("./codecworker.ts", import.meta.url), { type: "module" });
  const { port1: port, port2 } = new MessageChannel();
  const ask = () => {
    const answer = new Promise<Bytes[]>((resolve, reject) => {
      port.onmessage = ({ data }: MessageEvent<CodecAnswer>) =>
        "error" in data ? reject(data.error) : resolve(data.pieces);
      worker.onerror = () => reject(new Error("The worker for packed files failed."));
      port.postMessage("more");
    });
    // Nobody waits for the last answer when reading stops early.
    answer.catch(() => {});
    return answer;
  };
  try {
    worker.postMessage(job, [port2]);
    let next = ask();
    for (;;) {
      const pieces = await next;
      if (pieces.length === 0) return;
      // The worker goes on while these are used.
      next = ask();
      yield* pieces;
    }
  } finally {
    worker.terminate();
    port.close();
  }
}

/** Keeps the page alive while large files are packed or unpacked. */
const besideThePage: GzipCodec = {
  gzip: (data) =>
    data.size < smallData ? streamingCodec.gzip(data) : runInWorker({ task: "gzip", data }),
  gunzip: (data) =>
    data.size < smallData ? streamingCodec.gunzip(data) : runInWorker({ task: "gunzip", data }),
};

function download(data: Blob, filename: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(data);
  // Browsers would make the folder that an image came from part of its name.
  link.download = filename.split("/").at(-1)!;
  link.click();
  // The browser may still be asking where to put it.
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
    if (!pathname.split("/").includes("external")) return new URL("images", location.href).href;
    // Pages that others build beside our sources take the images from there.
    const folder = new URL("../src/images", location.href).href;
    console.log("external=", folder);
    return folder;
  },
  systeminfo: () => describeBrowser(navigator.userAgent),
  caller: () => publicAddress(location.href),
};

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
  const { path, os, qivpath } = bridge;
  const onWindows = os.platform() === "win32";
  const locate = (name: string) => {
    const cleaned = onWindows ? name.trim().replaceAll("%20", " ") : name;
    return path.isAbsolute(cleaned) ? cleaned : path.resolve(qivpath, cleaned);
  };
  return {
    ...browserPage,
    environment: "desktop",
    local: localMachine(bridge, locate),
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
    loadnn: bridge.loadnn,
    imagepath() {
      const folder = decodeURIComponent(new URL("images", location.href).pathname);
      return path.resolve(onWindows ? folder.slice(1) : folder);
    },
  };
}

function findPlatform(): Platform {
  if (typeof document === "undefined") return backgroundWorker;
  if (globalThis.QIVDESKTOP) return desktopPage(globalThis.QIVDESKTOP);
  console.log("++++ In Browser");
  return browserPage;
}

export const platform = findPlatform();
