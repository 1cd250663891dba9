import type { PageMessage, ShellMessage } from "../../core/platform/types.js";
import type { Display, Place, Size } from "./windowsize.js";

/** A way to one page. */
export interface PageLink {
  /** That of the page's window. */
  id: number;
  send(message: ShellMessage, payload: unknown): void;
}

export interface WindowRequest extends Place {
  address: string;
  /** The most that the user may make of it. */
  most?: Size;
  /** Starts out of sight, and is only hidden when the user closes it. */
  isKept?: boolean;
  onClosed?(): void;
}

export interface HostWindow {
  id: number;
  /** Brings it before all others. */
  show(): void;
  hide(): void;
  /** Takes over what the page wants to open in windows of its own; without it nothing opens. */
  routeLinks(open: (address: string) => void): void;
}

/** "edit" stands for what the system does with text: on macOS its keys work through the menu only. */
export type MenuEntry =
  | "separator"
  | "edit"
  | { label: string; choose(): void }
  | { label: string; submenu: MenuEntry[] };

export interface Question {
  title: string;
  message: string;
  /** The first one is what a careless user should choose. */
  buttons: string[];
}

/** What the shell needs of the platform around it. */
export interface ShellHost {
  system: NodeJS.Platform;
  /** Not installed yet, but started out of the folder where it was built. */
  isDevelopment: boolean;
  print(line: string): void;
  getDisplay(): Display;
  openWindow(request: WindowRequest): HostWindow;
  /** Gives an http or https address to the browser of the system. */
  openInBrowser(address: string): void;
  /** Gives the number of the button; the shell goes on meanwhile. */
  ask(question: Question): Promise<number>;
  setMenus(dock: MenuEntry[], application: MenuEntry[]): void;
  showToolsOfFocusedWindow(): void;
  onMessage(receive: (message: PageMessage, payload: unknown, sender: PageLink) => void): void;
  exit(code: number): void;
}
