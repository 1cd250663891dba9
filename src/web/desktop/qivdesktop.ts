/** The main process of the desktop program. */
import { app } from "electron";
import debug from "electron-debug";
import { pagesAddress } from "./channels.js";
import { complaintAboutRuntime } from "./commandline.js";
import { ElectronHost } from "./electronhost.js";
import { PageFiles } from "./pagefiles.js";
import { Shell } from "./shell.js";

const complaint = complaintAboutRuntime(process.versions.node);
if (complaint.length > 0) {
  for (const line of complaint) console.log(line);
  process.exit(1);
}

/** What a second start of the program passes to the one that is running. */
interface Start {
  words: string[];
  folder: string;
}

function startProgram({ words, folder }: Start): void {
  debug({ isEnabled: true, showDevTools: false });
  const pages = new PageFiles(pagesAddress, app.getAppPath());
  const host = new ElectronHost(pages);
  const shell = new Shell(host, pages, words, folder);
  if (host.isDevelopment) {
    const { electron, node } = process.versions;
    host.print(`${shell.getTime()} Electron ${electron}, node.js ${node}`);
  }
  app.on("activate", () => shell.createOrShowMainWindow());
  app.on("second-instance", (_event, _words, _folder, start) => {
    const again = start as Start;
    shell.startAgain(again.words, again.folder);
  });
  app.on("window-all-closed", () => {
    if (host.system !== "darwin") app.quit();
  });
  void app.whenReady().then(() => {
    host.servePages();
    shell.start();
  });
}

// Only one program runs at a time, since two could not share the store of their pages. The command
// line is passed as data, because Electron may change the order of the words that it passes itself.
const start: Start = { words: process.argv, folder: process.cwd() };
if (app.requestSingleInstanceLock(start)) startProgram(start);
else app.quit();
