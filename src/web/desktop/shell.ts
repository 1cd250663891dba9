import fs from "node:fs";
import path from "node:path";
import type { PageMessage } from "../../core/platform/types.js";
import type { ApplicationEntry } from "../applicationlist.js";
import { readCommandLine, type CommandLine } from "./commandline.js";
import type { HostWindow, MenuEntry, PageLink, ShellHost } from "./host.js";
import type { PageFiles } from "./pagefiles.js";
import { pageNameOf, placeWindow, sizeOfPage, type Size } from "./windowsize.js";

/** Place of the launcher in the list of windows. */
const launcher = 0;
const newSlot = -1;

/** Opens the windows of the desktop program, and handles the messages of their pages. */
export class Shell {
  private readonly windows: (HostWindow | null)[] = [null];
  /** Files of a command line that the next application will open. */
  private waitingFiles: string[] = [];
  /** Files that each window was opened with, by the number of the window. */
  private readonly filesOfWindows = new Map<number, string[]>();
  private readonly tools: ApplicationEntry[];
  private readonly commandLine: CommandLine;
  private screen: Size = { width: 100, height: 100 };
  private console: HostWindow | null = null;
  private consolePage: PageLink | null = null;

  constructor(
    private readonly host: ShellHost,
    private readonly pages: PageFiles,
    /** Words of the command line, beginning with the name of the program. */
    words: string[],
    /** Folder in which the command was given. */
    private readonly workingFolder: string,
  ) {
    const list = fs.readFileSync(path.join(pages.folder, "images/tools.json"), "utf8");
    this.tools = Object.values(JSON.parse(list).tools);
    this.commandLine = readCommandLine(words, host.isDevelopment);
    host.onMessage((message, payload, sender) => this.receive(message, payload, sender));
  }

  /** Opens the first window. The platform must be ready. */
  start(): void {
    const { width, height } = this.host.getDisplay();
    this.screen = { width: Math.max(width, 900), height: Math.max(height, 700) };
    this.open(this.commandLine, this.workingFolder);
    if (this.host.system === "darwin") this.createMenus();
  }

  /**
   * Opens a window for a second start of the program. It opens here, so that all windows share
   * their store.
   */
  startAgain(words: string[], workingFolder: string): void {
    this.open(readCommandLine(words, this.host.isDevelopment), workingFolder);
  }

  /** Opens the window that a command line asks for. */
  private open({ startpage, files }: CommandLine, workingFolder: string): void {
    const page = startpage && this.findStartPage(startpage);
    this.log(`Ready, start page=${page} indev=${this.host.isDevelopment}`);
    if (files.length > 0) this.log(`Command args=${files.join(",")}`);
    this.waitingFiles = files.map((file) => locate(file, workingFolder));
    if (page) this.createNewWindow(this.pages.addressOf(page));
    else this.createOrShowMainWindow();
  }

  private findStartPage(name: string): string {
    this.log(`Testing starting file= ${name}`);
    const page = this.pages.findStartPage(name);
    if (!page) this.log(`The starting file= ${name}  does not exist.`);
    return page ?? "";
  }

  /** The hour, minute and second, for lines of the log. */
  getTime(): string {
    const now = new Date();
    const parts = [now.getHours(), now.getMinutes(), now.getSeconds()];
    return `[${parts.map((part) => String(part).padStart(2, "0")).join(":")}]`;
  }

  private log(text: string): void {
    this.host.print(`${this.getTime()} ${text}`);
  }

  // Windows

  getHeightWidth(name: string): Size {
    return sizeOfPage(name, this.tools, this.host.getDisplay());
  }

  /**
   * Opens a window in the slot, or in a new one if that is negative, and returns the slot's number.
   */
  createWindow(slot: number, address = ""): number {
    const size = this.getHeightWidth(pageNameOf(address, this.commandLine.toolname));
    const index = slot < 0 ? this.windows.length : slot;
    const isLauncher = index === launcher;
    const shown = isLauncher ? this.pages.addressOf("index.html") : address;
    const place = placeWindow(size, this.screen, isLauncher);
    const { width, height } = place;
    const most = { maxwidth: this.screen.width, maxheight: this.screen.height };
    const dims = JSON.stringify({ width, height, ...most });
    this.log(`Creating new window ${shown}, index=${index} dims=${dims}`);
    this.windows[index] = this.host.openWindow({
      address: shown,
      ...place,
      most: this.screen,
      onClosed: () => {
        this.windows[index] = null;
        this.endWithLastWindow();
      },
    });
    if (!isLauncher) {
      this.filesOfWindows.set(this.windows[index].id, this.waitingFiles);
      this.waitingFiles = [];
    }
    return index;
  }

  /**
   * Lets the page in this slot open further windows and, for web addresses, the system's browser.
   */
  attachWindow(slot: number): void {
    this.windows[slot]?.routeLinks((address) => this.openLink(address));
  }

  createNewWindow(address: string): void {
    this.attachWindow(this.createWindow(newSlot, address));
  }

  createOrShowMainWindow(): void {
    const open = this.windows[launcher];
    if (open) open.show();
    else this.attachWindow(this.createWindow(launcher));
  }

  private openLink(address: string): void {
    const leadsToLauncher = address.split("/").at(-1) === "index.html";
    if (leadsToLauncher && this.windows[launcher]) this.windows[launcher].show();
    else if (!this.pages.isOwnPage(address)) this.openOutside(address);
    else this.attachWindow(this.createWindow(leadsToLauncher ? launcher : newSlot, address));
  }

  /** Opens web addresses only, since a file or a script could do anything to the machine. */
  private openOutside(address: string): void {
    if (/^https?:\/\//i.test(address)) this.host.openInBrowser(address);
    else this.log(`Refused to open ${address}`);
  }

  /**
   * Opens the console window. Closing only hides it, so it keeps its text until the program ends.
   */
  createConsole(): HostWindow {
    const address = this.pages.addressOf("console.html");
    return this.host.openWindow({
      address,
      ...{ width: 800, height: 500 },
      isKept: true,
      // The user may still keep the program from ending after this window has closed.
      onClosed: () => (this.console = this.consolePage = null),
    });
  }

  // Menus, which only macOS shows without a window

  private createMenus(): void {
    const selector = {
      label: "Application Selector",
      choose: () => this.createOrShowMainWindow(),
    };
    const submenu = this.tools.map(({ title, url }) => ({
      label: title,
      choose: () => this.createNewWindow(this.pages.addressOf(`${url}.html`)),
    }));
    const tools: MenuEntry = { label: "Tools", submenu };
    const exit = { label: "Exit", choose: () => void this.macExit() };
    const main: MenuEntry = { label: "Main", submenu: [selector, "separator", exit] };
    this.host.setMenus([selector, tools], [main, "edit", tools]);
  }

  // The end

  private endWithLastWindow(): void {
    if (this.windows.some(Boolean)) return;
    if (this.host.system === "darwin") return void this.macExit(true);
    this.console?.hide();
    this.console = null;
    this.host.exit(0);
  }

  /** On macOS a program may go on without windows, so the user is asked. */
  async macExit(ask = false): Promise<void> {
    const quit = 1;
    if (!this.windows.some(Boolean) && !ask) return this.host.exit(0);
    const answer = await this.host.ask({
      title: "Are you sure?",
      message: "This will close all open Qivara Web Applications",
      buttons: ["Cancel", "Quit"],
    });
    if (answer === quit) this.host.exit(0);
  }

  // Messages of the pages

  private receive(message: PageMessage, payload: unknown, sender: PageLink): void {
    switch (message) {
      case "ping":
        return this.log(`(PING) ${payload}`);
      case "show-devtools":
        return this.host.showToolsOfFocusedWindow();
      case "show-console":
        this.console ??= this.createConsole();
        return this.console.show();
      case "console-ready":
        this.consolePage = sender;
        return;
      case "console-line":
        if (this.consolePage) this.consolePage.send("add-text", payload);
        else this.host.print(String(payload));
        return;
      case "clear-console":
        return this.consolePage?.send("clear-text", payload);
      case "arguments":
        return this.sendArguments(String(payload), sender);
    }
  }

  private sendArguments(title: string, page: PageLink): void {
    const files = this.filesOfWindows.get(page.id) ?? [];
    if (files.length === 0) return;
    this.log(`Sending arguments to ${title}`);
    page.send("arguments-reply", files);
  }
}

/**
 * Finds a file of a command line in the folder where the command was given. Names that lead nowhere
 * stay as they are.
 */
function locate(file: string, workingFolder: string): string {
  const whole = path.resolve(workingFolder, file);
  return fs.existsSync(whole) ? whole : file;
}
