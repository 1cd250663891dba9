/*
 * Carries out with Electron what the shell asks through ShellHost: windows, menus, dialogs and
 * messages. The constructor has to run before the application is ready, because the scheme of the
 * pages must be registered by then; servePages follows once it is ready, and before a window loads
 * one of those pages. Messages from pages reach the shell through onMessage with a link for
 * replies, while file dialogs and the toggling of the developer tools are handled here directly.
 * The flag isQuitting is shared by all windows and decides whether a kept window hides or really
 * closes.
 */
import {
  app,
  BrowserWindow,
  dialog,
  ipcMain,
  Menu,
  protocol,
  screen,
  shell as system,
  type MenuItemConstructorOptions,
  type WebContents,
} from "electron";
import path from "node:path";
import type { PageMessage } from "../../core/platform/types.js";
import type { FileDialogRequest } from "../../core/types.js";
import { fileDialogChannel, pagesScheme, toggleToolsChannel } from "./channels.js";
import type {
  HostWindow,
  MenuEntry,
  PageLink,
  Question,
  ShellHost,
  WindowRequest,
} from "./host.js";
import type { PageFiles } from "./pagefiles.js";

/** All messages from pages. The type makes sure that none is forgotten. */
const messages: Record<PageMessage, true> = {
  ping: true,
  "show-devtools": true,
  "show-console": true,
  "console-ready": true,
  "console-line": true,
  "clear-console": true,
  arguments: true,
};

const linkTo = (page: WebContents): PageLink => ({
  id: page.id,
  // A reply may come after the window has closed, and sending to a destroyed page would throw.
  send(message, payload) {
    if (!page.isDestroyed()) page.send(message, payload);
  },
});

/**
 * Submenus are built by the same function, so entries can be nested to any depth.
 */
function menuOf(entries: MenuEntry[]): Menu {
  const itemOf = (entry: MenuEntry): MenuItemConstructorOptions => {
    if (entry === "separator") return { type: "separator" };
    if (entry === "edit") return { role: "editMenu" };
    return "submenu" in entry
      ? { label: entry.label, submenu: entry.submenu.map(itemOf) }
      : { label: entry.label, click: entry.choose };
  };
  return Menu.buildFromTemplate(entries.map(itemOf));
}

async function askForFile(
  kind: "open" | "save",
  { title, filename, filters, directory }: FileDialogRequest,
): Promise<string | undefined> {
  // Filters are left out when a folder is wanted, since they apply only to files.
  const request = { title, defaultPath: filename, ...(!directory && { filters }) };
  if (kind === "save") {
    // On Linux the dialog asks before it replaces a file only if it is told to.
    const properties = ["showOverwriteConfirmation" as const, "createDirectory" as const];
    // A cancelled dialog gives an empty path, which becomes undefined, the same result as for
    // opening.
    return (await dialog.showSaveDialog({ ...request, properties })).filePath || undefined;
  }
  const properties = [directory ? ("openDirectory" as const) : ("openFile" as const)];
  // After a cancel the list is empty, so its first element is undefined.
  return (await dialog.showOpenDialog({ ...request, properties })).filePaths[0];
}

/**
 * Asks whether to close a page with unsaved work. Otherwise Electron would keep it open without
 * saying why.
 */
function mayLeaveUnsaved(window: BrowserWindow): boolean {
  // Index in the buttons below. Escape or closing the box gives cancelId, 0, and so keeps the
  // page.
  const leave = 1;
  const answer = dialog.showMessageBoxSync(window, {
    type: "question",
    title: "Are you sure?",
    message: "What has not been saved will be lost.",
    buttons: ["Cancel", "Leave without saving"],
    defaultId: 0,
    cancelId: 0,
  });
  return answer === leave;
}

/** The desktop program's windows, menus and dialogs as Electron makes them. */
export class ElectronHost implements ShellHost {
  readonly system = process.platform;
  readonly isDevelopment = !app.isPackaged;
  /** True when the system or the dock ends the program. Then all windows must close. */
  private isQuitting = false;

  /** Create the host before the application is ready. */
  constructor(private readonly pages: PageFiles) {
    // A standard scheme resolves relative addresses and gives pages an origin, which their stores
    // need.
    const privileges = { standard: true, secure: true, supportFetchAPI: true, codeCache: true };
    protocol.registerSchemesAsPrivileged([{ scheme: pagesScheme, privileges }]);
    ipcMain.handle(fileDialogChannel, (_event, kind: "open" | "save", request) =>
      askForFile(kind, request),
    );
    ipcMain.on(toggleToolsChannel, ({ sender }) => sender.toggleDevTools());
    // Electron raises this before it starts to close windows, so the close handlers already see
    // the flag.
    app.on("before-quit", () => (this.isQuitting = true));
  }

  /** Starts to answer when windows load files. */
  servePages(): void {
    protocol.handle(pagesScheme, ({ url }) => this.pages.answer(url));
  }

  print(line: string): void {
    console.log(line);
  }

  getDisplay() {
    const display = screen.getPrimaryDisplay();
    return { ...display.workAreaSize, scale: display.scaleFactor || 1 };
  }

  openWindow({ address, most, isKept, onClosed, ...place }: WindowRequest): HostWindow {
    const window = new BrowserWindow({
      ...place,
      ...(most && { maxWidth: most.width, maxHeight: most.height }),
      show: !isKept,
      icon: path.join(this.pages.folder, "images/favicon.ico"),
      autoHideMenuBar: true,
      webPreferences: {
        preload: path.join(this.pages.folder, "qivbridge.js"),
        nodeIntegration: false,
        // Pages use what the bridge gives them directly, so they share its context.
        contextIsolation: false,
        sandbox: false,
      },
    });
    window.setMenuBarVisibility(false);
    // Waiting for the first drawing avoids an empty window on the screen.
    if (!isKept) window.once("ready-to-show", () => window.show());
    // A kept window is only hidden, so its page goes on running and keeps its content until the
    // program quits.
    window.on("close", (event) => {
      if (!isKept || this.isQuitting) return;
      event.preventDefault();
      window.hide();
    });
    window.on("closed", () => onClosed?.());

    const page = window.webContents;
    // This covers frames as well as the page itself. Electron doesn't raise it for loadURL, so the
    // first address isn't checked here.
    page.on("will-frame-navigate", (event) => {
      if (!this.pages.isOwnPage(event.url)) event.preventDefault();
    });
    // Here preventDefault overrules the page's objection and lets it close. If the user cancels,
    // the quitting stops as well, so the flag is reset; otherwise kept windows would close for
    // good the next time instead of hiding.
    page.on("will-prevent-unload", (event) => {
      if (mayLeaveUnsaved(window)) event.preventDefault();
      else this.isQuitting = false;
    });
    let open: ((address: string) => void) | undefined;
    // Electron itself never opens the new window. The address goes to the function set by
    // routeLinks, and until one is set it is dropped.
    page.setWindowOpenHandler(({ url }) => {
      open?.(url);
      return { action: "deny" };
    });
    void window.loadURL(address);
    // The id is that of the page's contents, the same number that linkTo reports, so a message can
    // be matched to its window.
    return {
      id: page.id,
      show() {
        // Showing alone might leave a minimized window in the dock or task bar.
        if (window.isMinimized()) window.restore();
        window.show();
      },
      hide: () => window.hide(),
      routeLinks: (follow) => (open = follow),
    };
  }

  openInBrowser(address: string): void {
    void system.openExternal(address);
  }

  async ask({ title, message, buttons }: Question): Promise<number> {
    // Both the Enter key and dismissing the box choose button 0, hence the rule that the first
    // button is the safe choice.
    const first = { defaultId: 0, cancelId: 0 };
    const box = { type: "question" as const, title, message, buttons, ...first };
    return (await dialog.showMessageBox(box)).response;
  }

  setMenus(dock: MenuEntry[], application: MenuEntry[]): void {
    // Only macOS has a dock; elsewhere app.dock is undefined.
    app.dock?.setMenu(menuOf(dock));
    Menu.setApplicationMenu(menuOf(application));
  }

  showToolsOfFocusedWindow(): void {
    BrowserWindow.getFocusedWindow()?.webContents.openDevTools();
  }

  onMessage(receive: Parameters<ShellHost["onMessage"]>[0]): void {
    for (const message of Object.keys(messages) as PageMessage[]) {
      // Each message gets a new link to its sender, so the receiver can answer the very page that
      // asked.
      ipcMain.on(message, ({ sender }, payload) => receive(message, payload, linkTo(sender)));
    }
  }

  /**
   * Unlike quit, this ends at once: no page is asked about unsaved work, and before-quit isn't
   * raised.
   */
  exit(code: number): void {
    app.exit(code);
  }
}
