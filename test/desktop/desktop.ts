/**
 * Runs the desktop program without Electron: with the same shell, pages and bridge, but in windows
 * of Chromium and on this process's disk. By these functions a test does what users do outside of
 * the pages.
 */
import child_process from "node:child_process";
import fs from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import zlib from "node:zlib";
import type { BrowserContext, Page } from "playwright-core";
import { build } from "vite";
import { inject } from "vitest";
import type { PageMessage } from "../../src/core/platform/types.js";
import type { FileDialogRequest } from "../../src/core/types.js";
import type { HostWindow, PageLink, ShellHost, WindowRequest } from "../../src/web/desktop/host.js";
import { pagesAddress } from "../../src/web/desktop/channels.js";
import { PageFiles } from "../../src/web/desktop/pagefiles.js";
import { Shell } from "../../src/web/desktop/shell.js";
import { launchBrowser } from "../browser.js";
import type { LentParts } from "./bridge.js";
import { toServed, withElectronAddresses } from "./electronpage.js";
import { MachineServer } from "./machineserver.js";
import { takingWindowsNames, toWindows } from "./windowsdisk.js";

const root = path.join(import.meta.dirname, "../..");

/** Builds the bridge as one script, which defines `standin`. */
async function buildBridge(): Promise<string> {
  const entry = path.join(import.meta.dirname, "bridge.ts");
  const lib = { entry, name: "standin", formats: ["iife" as const] };
  const settings = {
    configFile: false as const,
    logLevel: "error" as const,
    publicDir: false as const,
  };
  const built = await build({ ...settings, root, build: { lib, write: false, minify: false } });
  const [{ output }] = built as { output: { code: string }[] }[];
  return output[0].code;
}

interface DialogAnswer {
  path: string | null;
  asked(request: FileDialogRequest): void;
}

class ChromiumWindow implements HostWindow {
  readonly page: Promise<Page>;
  isVisible: boolean;
  private open: ((address: string) => void) | null = null;

  constructor(
    readonly id: number,
    readonly request: WindowRequest,
    load: (window: ChromiumWindow) => Promise<Page>,
  ) {
    this.isVisible = !request.isKept;
    this.page = load(this);
  }

  show(): void {
    this.isVisible = true;
  }

  hide(): void {
    this.isVisible = false;
  }

  routeLinks(open: (address: string) => void): void {
    this.open = open;
  }

  follow(address: string): void {
    this.open?.(address);
  }
}

export interface DesktopOptions {
  /** Folder of the pages; by default that of all tests. */
  application?: string;
  /** Words of the command line after the program's name. */
  words?: string[];
  workingFolder?: string;
  /** With "win32", pages know all files by names such as "C:\\scans\\a.nii". */
  system?: "linux" | "win32";
}

/** Everything that a running desktop program needs. */
interface Ground {
  context: BrowserContext;
  pages: PageFiles;
  /** Addresses of the pages, as `withElectronAddresses` takes them. */
  origins: { served: string; shown: string };
  workingFolder: string;
  system: "linux" | "win32";
  /** The script that gives pages their bridge. */
  bridge: string;
  machine: MachineServer;
  server: Server;
}

export class Desktop implements ShellHost {
  readonly isDevelopment = false;
  readonly system: "linux" | "win32";
  /** Lines that the shell has printed. */
  readonly lines: string[] = [];
  /** Addresses that were opened in the system's browser. */
  readonly browsed: string[] = [];
  readonly windows: ChromiumWindow[] = [];
  /** Number of the button that answers questions. The first button changes nothing. */
  answer = 0;
  exitCode: number | null = null;
  /** The user's home folder, which holds the preferences. */
  readonly home = fs.mkdtempSync(path.join(os.tmpdir(), "home-"));
  private readonly dialogs: DialogAnswer[] = [];
  private receive: Parameters<ShellHost["onMessage"]>[0] = () => {};

  private constructor(private readonly ground: Ground) {
    this.system = ground.system;
  }

  static async start(options: DesktopOptions): Promise<Desktop> {
    const { application, words = [], workingFolder = os.tmpdir(), system = "linux" } = options;
    const server = createServer();
    await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
    const served = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const origins = { served, shown: pagesAddress + (system === "win32" ? "/C:" : "") };
    const pages = new PageFiles(served, application ?? inject("pagesFolder"));
    server.on("request", async (request, response) => {
      const answer = await pages.answer(served + request.url);
      response.writeHead(answer.status, Object.fromEntries(answer.headers));
      const isScript = answer.headers.get("content-type") === "text/javascript";
      if (isScript) return response.end(withElectronAddresses(await answer.text(), origins));
      for await (const piece of answer.body ?? []) response.write(piece);
      response.end();
    });
    const machine = new MachineServer(served);
    await machine.listen();
    const browser = await launchBrowser();
    const context = await browser.newContext();
    const bridge = await buildBridge();
    const ground = { context, pages, origins, workingFolder, system, bridge, machine, server };
    const desktop = new Desktop(ground);
    new Shell(desktop, pages, ["qivara", ...words], workingFolder).start();
    return desktop;
  }

  // What the user does

  /**
   * The page of a window, once it has loaded. Windows count from 0, in the order in which they
   * opened.
   */
  async page(index: number): Promise<Page> {
    while (!this.windows[index]) await new Promise((done) => setTimeout(done, 50));
    return this.windows[index].page;
  }

  /** Presses the window's close button; its page may ask whether to stay, see `answer`. */
  async closeWindow(index: number): Promise<void> {
    const window = this.windows[index];
    if (window.request.isKept) return window.hide();
    const page = await window.page;
    const answered = new Promise<unknown>((done) => {
      page.once("close", done);
      page.once("dialog", async (dialog) => {
        if (this.answer > 0) await dialog.accept();
        else done(await dialog.dismiss());
      });
    });
    await page.close({ runBeforeUnload: true });
    await answered;
    if (page.isClosed()) window.request.onClosed?.();
  }

  /**
   * Answers the next file dialog by a path, or cancels it by null. Returns what the page asked for.
   */
  answerDialog(path: string | null): Promise<FileDialogRequest> {
    return new Promise((asked) => this.dialogs.push({ path, asked }));
  }

  async close(): Promise<void> {
    const { context, machine, server } = this.ground;
    await context.browser()!.close();
    machine.close();
    server.close();
    server.closeAllConnections();
    fs.rmSync(this.home, { recursive: true });
  }

  // What the shell asks for

  print(line: string): void {
    this.lines.push(line);
  }

  getDisplay() {
    return { width: 1440, height: 900, scale: 1 };
  }

  openWindow(request: WindowRequest): HostWindow {
    const window = new ChromiumWindow(this.windows.length, request, (window) => this.load(window));
    this.windows.push(window);
    return window;
  }

  openInBrowser(address: string): void {
    this.browsed.push(address);
  }

  ask(): Promise<number> {
    return Promise.resolve(this.answer);
  }

  setMenus(): void {}

  showToolsOfFocusedWindow(): void {}

  onMessage(receive: Parameters<ShellHost["onMessage"]>[0]): void {
    this.receive = receive;
  }

  exit(code: number): void {
    this.exitCode = code;
  }

  private async load(window: ChromiumWindow): Promise<Page> {
    const { address, width, height } = window.request;
    const { context, origins, bridge, machine } = this.ground;
    const page = await context.newPage();
    await page.setViewportSize({ width, height });
    await this.keepOnOwnPages(page, window);
    const addresses = [origins.served, machine.open(() => this.lend(page, window.id))];
    const install = `standin.install(...${JSON.stringify(addresses)});`;
    await page.addInitScript(`(() => { ${bridge}\n${install} })()`);
    await page.goto(address);
    return page;
  }

  /**
   * Keeps a window on the program's own pages. As in Electron, other pages are refused before
   * anything of them has loaded.
   */
  private async keepOnOwnPages(page: Page, window: ChromiumWindow): Promise<void> {
    const tools = await this.ground.context.newCDPSession(page);
    tools.on("Page.windowOpen", ({ url }) => window.follow(toServed(this.ground.origins, url)));
    page.on("popup", (popup) => void popup.close());
    await tools.send("Page.enable");
    tools.on("Fetch.requestPaused", ({ requestId, request }) => {
      const isAllowed = this.ground.pages.isOwnPage(request.url);
      const answer = isAllowed
        ? tools.send("Fetch.continueRequest", { requestId })
        : tools.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      // The page may be closed by now.
      answer.catch(() => {});
    });
    await tools.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
  }

  /** The objects for the bridge of a page that has just loaded. */
  private lend(page: Page, id: number): LentParts {
    const { pages, system, workingFolder } = this.ground;
    const onWindows = system === "win32";
    const rules = onWindows ? path.win32 : path;
    const named = (name: string) => (onWindows ? toWindows(name) : name);
    const listeners = new Map<string, (event: unknown, payload: unknown) => void>();
    const link: PageLink = {
      id,
      send(message, payload) {
        const isNames = message === "arguments-reply";
        listeners.get(message)?.({}, isNames ? (payload as string[]).map(named) : payload);
      },
    };
    const ask = (request: FileDialogRequest) => {
      const answer = this.dialogs.shift();
      if (!answer) throw new Error(`Nobody answers the dialog "${request.title}".`);
      answer.asked(request);
      return Promise.resolve(answer.path && named(answer.path));
    };
    return {
      qivpath: named(pages.folder),
      modules: {
        fs: onWindows ? takingWindowsNames(fs) : fs,
        // Relative paths start in the folder where the command was given, not in that of the tests.
        path: { ...rules, resolve: (...names) => rules.resolve(named(workingFolder), ...names) },
        os: {
          ...os,
          platform: () => system,
          homedir: () => named(this.home),
          tmpdir: () => named(os.tmpdir()),
        },
        zlib,
        child_process,
        Buffer,
      },
      shell: {
        dialog: { open: ask, save: ask },
        ipc: {
          send: (message: PageMessage, payload) => this.receive(message, payload, link),
          on: (message, callback) => void listeners.set(message, callback),
        },
        desktopshell: {
          setZoomFactor: (factor) =>
            void page.evaluate(
              (zoom) => (document.documentElement.style.zoom = zoom),
              String(factor),
            ),
        },
        remote: { toggleDevTools: () => {} },
      },
    };
  }
}
