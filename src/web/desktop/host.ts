import type { PageMessage, ShellMessage } from "../../core/platform/types.js";
import type { Display, Place, Size } from "./windowsize.js";

/** The connection to one page. */
export interface PageLink {
  /** Number of the page's window. */
  id: number;
  send(message: ShellMessage, payload: unknown): void;
}

export interface WindowRequest extends Place {
  address: string;
  /** Largest size that the user can give the window. */
  most?: Size;
  /** Set for a window that starts hidden, and that closing only hides again. */
  isKept?: boolean;
  onClosed?(): void;
}

export interface HostWindow {
  id: number;
  /** Brings the window to the front. */
  show(): void;
  hide(): void;
  /** Sets what happens when the page opens a new window. Without this none opens. */
  routeLinks(open: (address: string) => void): void;
}

/**
 * "edit" is the system's own menu for copying and pasting. On macOS the keys for that work only
 * with this menu.
 */
export type MenuEntry =
  | "separator"
  | "edit"
  | { label: string; choose(): void }
  | { label: string; submenu: MenuEntry[] };

export interface Question {
  title: string;
  message: string;
  /** The first button must be the safe choice. */
  buttons: string[];
}

/** What the shell needs from the platform. */
export interface ShellHost {
  system: NodeJS.Platform;
  /** True if the program runs from the folder where it was built, and not from an installation. */
  isDevelopment: boolean;
  print(line: string): void;
  getDisplay(): Display;
  openWindow(request: WindowRequest): HostWindow;
  /** Opens an http or https address in the system's browser. */
  openInBrowser(address: string): void;
  /** Shows a question, and returns the number of the chosen button. */
  ask(question: Question): Promise<number>;
  setMenus(dock: MenuEntry[], application: MenuEntry[]): void;
  showToolsOfFocusedWindow(): void;
  onMessage(receive: (message: PageMessage, payload: unknown, sender: PageLink) => void): void;
  exit(code: number): void;
}
