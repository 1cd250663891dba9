/*
 * Runs the main process against a mock of Electron whose whole state sits in one hoisted record.
 * The mock writes down there what the program loads, sends with its lock request and builds menus
 * from; the tests read these notes, and set `folder` and `hasLock` to steer the program. Importing
 * `qivdesktop.js` starts the program, because it works at module level, so `process.argv` must be
 * set before the import.
 */
import type { EventEmitter } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

/**
 * Stands in for the part of Electron that the program needs to start, as its documentation
 * describes it.
 */
const electron = vi.hoisted(() => ({
  folder: "",
  hasLock: true,
  lockData: null as unknown,
  app: null as unknown as EventEmitter,
  quit: vi.fn(),
  addresses: [] as string[],
  navigate: null as unknown as (event: { url: string; preventDefault(): void }) => void,
  template: null as unknown,
}));

vi.mock("electron-debug", () => ({ default() {} }));
vi.mock("electron", async () => {
  const { EventEmitter } = await import("node:events");
  class Page extends EventEmitter {
    id = electron.addresses.length + 1;
    setWindowOpenHandler() {}
  }
  class BrowserWindow extends EventEmitter {
    webContents = new Page();
    setMenuBarVisibility() {}
    isMinimized() {}
    show() {}
    async loadURL(address: string) {
      electron.addresses.push(path.basename(address));
      // Emitting on the page runs the listeners that the program added, so a test can play a
      // navigation. Only the window that loaded last is reached.
      electron.navigate = (event) => this.webContents.emit("will-frame-navigate", event);
    }
  }
  electron.app = Object.assign(new EventEmitter(), {
    isPackaged: true,
    getAppPath: () => electron.folder,
    quit: electron.quit,
    whenReady: async () => {},
    // Notes the data first, then answers with `hasLock`, so a refused start leaves its words
    // behind for the test to deliver.
    requestSingleInstanceLock: (data: unknown) => ((electron.lockData = data), electron.hasLock),
  });
  return {
    app: electron.app,
    BrowserWindow,
    dialog: {},
    ipcMain: { on() {}, handle() {} },
    Menu: {
      buildFromTemplate: (template: unknown) => (electron.template = template),
      setApplicationMenu() {},
    },
    protocol: { registerSchemesAsPrivileged() {}, handle() {} },
    screen: {
      getPrimaryDisplay: () => ({ workAreaSize: { width: 1920, height: 1000 }, scaleFactor: 1 }),
    },
    shell: {},
  };
});

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  electron.folder = fs.mkdtempSync(path.join(os.tmpdir(), "program-"));
  // The constructor of `Shell` reads this list, so no start works without it.
  fs.cpSync("src/images/tools.json", path.join(electron.folder, "images/tools.json"));
  for (const name of ["index", "viewer"]) {
    fs.writeFileSync(path.join(electron.folder, `${name}.html`), "");
  }
});
afterEach(() => fs.rmSync(electron.folder, { recursive: true }));

test("a second start hands its command line to the first one, whose pages stay", async () => {
  process.argv = ["qivara"];
  await import("./qivdesktop.js");
  // The window opens only after the promise of `whenReady` has resolved, hence the wait.
  await vi.waitFor(() => expect(electron.addresses).toEqual(["index.html"]));
  const dropped = { url: "file:///scans/report.html", preventDefault: vi.fn() };
  electron.navigate(dropped);
  expect(dropped.preventDefault).toHaveBeenCalled();
  const { app } = electron;

  // Without this the second import would return the cached module and start nothing.
  vi.resetModules();
  electron.hasLock = false;
  process.argv = ["qivara", "viewer", "a.nii"];
  await import("./qivdesktop.js");
  expect(electron.quit).toHaveBeenCalled();
  expect(electron.addresses).toHaveLength(1);
  // Electron changes the order of the words, so the program passes its own copy.
  app.emit("second-instance", {}, ["--switch"], "/", structuredClone(electron.lockData));
  // The viewer can only come from the passed copy: `--switch` names no page.
  expect(electron.addresses).toEqual(["index.html", "viewer.html"]);
});

test("the menus of macOS let keys copy and paste", async () => {
  const { ElectronHost } = await import("./electronhost.js");
  const { PageFiles } = await import("./pagefiles.js");
  new ElectronHost(new PageFiles("qivara://pages", electron.folder)).setMenus([], ["edit"]);
  expect(electron.template).toEqual([{ role: "editMenu" }]);
});
