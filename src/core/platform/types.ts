import type * as child_process from "node:child_process";
import type * as fs from "node:fs";
import type * as os from "node:os";
import type * as path from "node:path";
import type * as zlib from "node:zlib";
import type { Bytes, FileDialogRequest } from "../types.js";

/** "browser" stands for the pages of the web edition and for background workers. */
export type Environment = "browser" | "desktop" | "node";

/** The script runtime's own modules, which the desktop hands over to its pages. */
export interface RuntimeModules {
  fs: typeof fs;
  path: typeof path;
  os: typeof os;
  zlib: typeof zlib;
  child_process: typeof child_process;
}

export type TerminalColor = "red" | "green" | "yellow" | "blue" | "magenta" | "cyan";

/** The disk and the programs of the machine; pages of the web edition have none of it. */
export interface LocalMachine extends RuntimeModules {
  /** The path that a name stands for when it is read. */
  locate(name: string): string;
  /** Existing names that match a pattern with `*`, `?` and `[...]`, sorted. */
  filematch(pattern: string): Promise<string[]>;
  removetree(folder: string): Promise<void>;
  /** Wraps a text in the codes that colour it on a terminal. */
  termcolors: Record<TerminalColor, (text: string) => string>;
}

/** Native file dialogs; nothing comes back when the user cancels. */
export interface FileDialogs {
  open(request: FileDialogRequest): Promise<string | null | undefined>;
  save(request: FileDialogRequest): Promise<string | null | undefined>;
}

/** What pages tell the desktop's shell. */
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

/** What the shell tells pages. */
export type ShellMessage =
  /** The files of the command line; only the first application that asks hears of them. */
  | "arguments-reply"
  /** A line for the console's page. */
  | "add-text"
  | "clear-text";

/** The desktop program around a page. */
export interface ShellLink {
  send(message: PageMessage, text: string): void;
  listen(message: ShellMessage, callback: (payload: unknown) => void): void;
  /** 1 is the usual size. */
  setZoomFactor(factor: number): void;
  /** Shows or hides the developer tools of the page's window. */
  toggleDevTools(): void;
}

/** The runtime for neural networks that a machine has, with a name for where it computes. */
export interface FoundRuntime {
  /** Null where there is none. */
  nn: unknown;
  name: string;
}

/** What the desktop's bridge gives its pages: their only way to the disk and to the shell. */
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
   * A runtime for neural networks that is faster than a page's own, if the machine has one: on the
   * graphics card (2), on the processor (1), or plain (0).
   */
  loadnn(mode: 0 | 1 | 2): FoundRuntime;
}

declare global {
  /** Set before the scripts of a desktop page run, and nowhere else. */
  var QIVDESKTOP: DesktopBridge | undefined;
}

/** What takes long with large files that don't lie on the local disk. */
export interface BlobCodec {
  /** The pieces must have memory of their own, and may lose it. */
  gzip(pieces: Iterable<Bytes>): AsyncIterable<Bytes>;
  gunzip(packed: Blob): AsyncIterable<Bytes>;
  /** Gives the digest in one piece. */
  sha256(data: Blob): AsyncIterable<Bytes>;
}

/** A store of named values that outlives the page. */
export interface KeyValueStore {
  /** Null stands for a key without a value. */
  getItems(keys: string[]): Promise<Record<string, unknown>>;
  setItems(record: Record<string, unknown>): Promise<unknown>;
}

/** All that differs between browser page, desktop page, background worker and command line. */
export interface Platform {
  environment: Environment;
  local: LocalMachine | null;
  dialogs: FileDialogs | null;
  /** Only pages of the desktop have one. */
  shell: ShellLink | null;
  codec: BlobCodec;
  /** Offers data to the user as a download. */
  filedownload: ((data: Blob, filename: string) => void) | null;
  /** Where a page of the web edition keeps the preferences; elsewhere they are a file. */
  preferences: KeyValueStore | null;
  /** The folder of the images that come with the system, as a path or an address. */
  imagepath(): string;
  /** Where the program itself lies on the disk; unknown to pages of the web edition. */
  programFolder?: string;
  /** The machine and the program on it, for notes on how a result was made. */
  systeminfo(): SystemDescription;
  /** See `DesktopBridge`; absent elsewhere. */
  loadnn?: DesktopBridge["loadnn"];
  /** What runs the modules: a page by its address, or the name of a setting without pages. */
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
