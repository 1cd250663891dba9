/*
 * Builds its helpers on the modules that it is handed, so a caller decides which `fs` and `path`
 * they work with.
 */
import { matchingNames } from "./filematch.js";
import type { LocalMachine, RuntimeModules } from "./types.js";

/**
 * Code 39 restores only the default text colour; bold type or a background set outside stays.
 */
const colored = (code: number) => (text: string) => `\x1b[${code}m${text}\x1b[39m`;

/**
 * Builds the machine's description for the command line and the desktop's pages from Node's
 * modules.
 */
export function localMachine(
  { fs, path, os, zlib, child_process }: RuntimeModules,
  locate: LocalMachine["locate"] = (name) => name,
): LocalMachine {
  return {
    fs,
    path,
    os,
    zlib,
    child_process,
    locate,
    filematch: (pattern) => matchingNames({ fs, path }, pattern),
    // Without `force`, this rejects if the folder doesn't exist.
    removetree: (folder) => fs.promises.rm(folder, { recursive: true, maxRetries: 3 }),
    termcolors: {
      red: colored(31),
      green: colored(32),
      yellow: colored(33),
      blue: colored(34),
      magenta: colored(35),
      cyan: colored(36),
    },
  };
}
