import type * as child_process from "node:child_process";
import type * as fs from "node:fs";
import type * as os from "node:os";
import type * as path from "node:path";
import type * as zlib from "node:zlib";
import type { Bytes, FileDialogRequest } from "../types.js";

/** Where the program runs. "browser" means pages of the web edition, and background workers. */
export type Environment = "browser" | "desktop" | "node";

/** Node's own modules. The desktop program passes them to its pages. */
export interface RuntimeModules {
  fs: typeof fs;
  path: typeof path;
  os: typeof os;
  zlib: typeof zlib;
  child_process: typeof child_process;
}

export type TerminalColor = "red" | "green" | "yellow" | "blue" | "magenta" | "cyan";

/** Access to the machine's disk and programs. Pages of the web edition have none. */
export interface LocalMachine extends RuntimeModules {
  /** The path from which a name is read. */
  locate(name: string): string;
  /** Existing names that match a pattern with `*`, `?` and `[...]`, sorted. */
  filematch(pattern: string): Promise<string[]>;
  removetree(folder: string): Promise<void>;
  /** Wraps a text in the codes that colour it on a terminal. */
  termcolors: Record<TerminalColor, (text: string) => string>;
}

/** Native file dialogs. They give nothing when the user cancels. */
export interface FileDialogs {
  open(request: FileDialogRequest): Promise<string | null | undefined>;
  save(request: FileDialogRequest): Promise<string | null | undefined>;
}

/** Messages from pages to the desktop's shell. */
export type PageMessage =
  /** A line for the shell's own log. */
  | "ping"
  /** Asks for the developer tools of the window in use. */
  | "show-devtools"
  /** Asks for the console window, which shows the lines that pages send. */
  | "show-console"
  /** Says that the console's page takes lines from now on. */
  | "console-ready"
  /** A line for the console. */
  | "console-line"
  | "clear-console"
  /** Asks for the files of the command line, with the page's title. */
  | "arguments";

/** Messages from the shell to pages. */
export type ShellMessage =
  /** The files of the command line. Only the first application that asks gets them. */
  | "arguments-reply"
  /** A line for the console's page. */
  | "add-text"
  | "clear-text";

/** A page's connection to the desktop program. */
export interface ShellLink {
  send(message: PageMessage, text: string): void;
  listen(message: ShellMessage, callback: (payload: unknown) => void): void;
  /** Zooms the page; 1 is the usual size. */
  setZoomFactor(factor: number): void;
  /** Shows or hides the developer tools of the page's window. */
  toggleDevTools(): void;
}

/** A runtime for neural networks, and a name for where it computes. */
export interface FoundRuntime {
  /** The runtime; null if there is none. */
  nn: unknown;
  name: string;
}

/**
 * The bridge between the desktop program and its pages. It is their only way to the disk and to the
 * shell.
 */
export interface DesktopBridge extends Omit<LocalMachine, "locate"> {
  version: string;
  /** The folder of the application and its pages. */
  qivpath: string;
  Buffer: typeof Buffer;
  dialog: FileDialogs;
  ipc: {
    send(message: PageMessage, payload: unknown): void;
    on(message: ShellMessage, callback: (event: unknown, payload: unknown) => void): void;
  };
  desktopshell: Pick<ShellLink, "setZoomFactor">;
  /** The page's own window. */
  remote: Pick<ShellLink, "toggleDevTools">;
  /**
   * Finds a runtime for neural networks that is faster than a page's own, if the machine has one.
   * `mode` asks for the graphics card (2), the processor (1), or a plain one (0).
   */
  loadnn(mode: 0 | 1 | 2): FoundRuntime;
}

declare global {
  /** Set before the scripts of a desktop page run, and nowhere else. */
  var QIVDESKTOP: DesktopBridge | undefined;
}

/** Slow work on large files that are not on the local disk. */
export interface BlobCodec {
  /** Packs pieces. Each must have its own memory, which this may take away. */
  gzip(pieces: Iterable<Bytes>): AsyncIterable<Bytes>;
  gunzip(packed: Blob): AsyncIterable<Bytes>;
  /** Gives the digest in one piece. */
  sha256(data: Blob): AsyncIterable<Bytes>;
}

/** A store of named values that outlives the page. */
export interface KeyValueStore {
  /** The values of some keys; null for a key without a value. */
  getItems(keys: string[]): Promise<Record<string, unknown>>;
  setItems(record: Record<string, unknown>): Promise<unknown>;
}

/**
 * Everything that differs between a browser page, a desktop page, a background worker and the
 * command line.
 */
export interface Platform {
  environment: Environment;
  local: LocalMachine | null;
  dialogs: FileDialogs | null;
  /** The desktop's shell; only its pages have one. */
  shell: ShellLink | null;
  codec: BlobCodec;
  /** Offers data to the user as a download. */
  filedownload: ((data: Blob, filename: string) => void) | null;
  /** Where pages of the web edition keep the preferences. Elsewhere they are in a file. */
  preferences: KeyValueStore | null;
  /** The folder of the images that come with the system, as a path or an address. */
  imagepath(): string;
  /** The program's folder on the disk. Pages of the web edition don't know it. */
  programFolder?: string;
  /** The machine and the program on it, for notes on how a result was made. */
  systeminfo(): SystemDescription;
  /** Only in desktop pages; see `DesktopBridge`. */
  loadnn?: DesktopBridge["loadnn"];
  /** The caller of the modules: the address of a page, or the name of a setting without pages. */
  caller(): string | [setting: string];
}

export interface SystemDescription {
  os: string;
  /** The processor's name, or on a page 32 or 64. */
  arch: string | number;
  date: Date;
  hostname?: string;
  user?: string;
  nodeversion?: string;
  browser?: string;
  browserversion?: string;
}
