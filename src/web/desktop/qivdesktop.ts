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

debug({ isEnabled: true, showDevTools: false });
const pages = new PageFiles(pagesAddress, app.getAppPath());
const host = new ElectronHost(pages);
const shell = new Shell(host, pages, process.argv, process.cwd());
if (host.isDevelopment) {
  const { electron, node } = process.versions;
  host.print(`${shell.getTime()} Electron ${electron}, node.js ${node}`);
}
app.on("activate", () => shell.createOrShowMainWindow());
app.on("window-all-closed", () => {
  if (host.system !== "darwin") app.quit();
});
void app.whenReady().then(() => {
  host.servePages();
  shell.start();
});
