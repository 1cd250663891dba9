export interface CommandLine {
  /** File name of the first page; empty for the launcher. */
  startpage: string;
  /** Page whose size is used for a window that opens without an address. */
  toolname: string;
  /** Files for the first application to open. */
  files: string[];
}

/** Removes the switches for the platform, which stand before all other words. */
function withoutSwitches(words: string[]): string[] {
  const first = words.findIndex((word) => !word.startsWith("-"));
  return first < 0 ? [] : words.slice(first);
}

/**
 * Reads a command line. During development Electron itself is started, and its first word is the
 * application's folder.
 */
export function readCommandLine(words: string[], isDevelopment: boolean): CommandLine {
  const given = withoutSwitches(words.slice(1));
  const [name = "", ...files] = isDevelopment ? withoutSwitches(given.slice(1)) : given;
  const isComplete = !name || name.split(".").at(-1) === "html";
  return isComplete
    ? { startpage: name, toolname: "index", files }
    : { startpage: `${name}.html`, toolname: name, files };
}

/** Lines that tell the user that the program can't run on this version of Node; empty if it can. */
export function complaintAboutRuntime(version: string): string[] {
  const [major, minor] = version.split(".").map(Number);
  const begin = "---- You are using a version of node.js";
  if (major < 8 || (major === 8 && minor < 9)) {
    const advice = "Please update to version 2.0 of Electron or newer.";
    return ["----", `${begin} older than 8.9 (actual version=${version}). ${advice}`];
  }
  return major === 9 ? ["----", `${begin} that is 9.x (actual version=${version})`] : [];
}
