import { localMachine } from "../../core/platform/localmachine.js";
import type { DesktopBridge, RuntimeModules } from "../../core/platform/types.js";
import { networkLoader } from "./networkruntime.js";

type Shell = Pick<DesktopBridge, "dialog" | "ipc" | "desktopshell" | "remote">;

/** The parts of the bridge that depend on the kind of window. */
export interface BridgeParts {
  /** The folder of the application and its pages. */
  qivpath: string;
  modules: RuntimeModules & Pick<DesktopBridge, "Buffer">;
  shell: Shell;
  /** Loads a package by its name, or throws. */
  load(name: string): unknown;
}

/**
 * Whether a document may have the bridge, which opens the disk and starts programs: only the
 * program's own pages, and no frame in them.
 */
export function mayHaveBridge(page: Window, pagesAddress: string): boolean {
  return page.top === page && page.location.href.startsWith(`${pagesAddress}/`);
}

/** Makes the object that pages know as `QIVDESKTOP`. */
export function createBridge({ qivpath, modules, shell, load }: BridgeParts): DesktopBridge {
  const { filematch, removetree, termcolors } = localMachine(modules);
  // Every page starts at the normal zoom. Applications then set the zoom that the user prefers.
  shell.desktopshell.setZoomFactor(1);
  return {
    version: "1.0",
    qivpath,
    ...modules,
    filematch,
    removetree,
    termcolors,
    ...shell,
    loadnn: networkLoader(load),
  };
}
