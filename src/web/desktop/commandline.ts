export interface CommandLine {
  /** The file name of the page to begin with; empty for the launcher. */
  startpage: string;
  /** The name by which a window is sized that opens without an address. */
  toolname: string;
  /** What the first application is to open. */
  files: string[];
}

/** Without the switches for the platform, which stand before what they don't concern. */
function withoutSwitches(words: string[]): string[] {
  const first = words.findIndex((word) => !word.startsWith("-"));
  return first < 0 ? [] : words.slice(first);
}

/** While developing, the platform's own program runs, and gets the application's folder first. */
export function readCommandLine(words: string[], isDevelopment: boolean): CommandLine {
  const given = withoutSwitches(words.slice(1));
  const [name = "", ...files] = isDevelopment ? withoutSwitches(given.slice(1)) : given;
  const isComplete = !name || name.split(".").at(-1) === "html";
  return isComplete
    ? { startpage: name, toolname: "index", files }
    : { startpage: `${name}.html`, toolname: name, files };
}

/** What to tell the user of a script runtime that the program can't run on; else nothing. */
export function complaintAboutRuntime(version: string): string[] {
  const [major, minor] = version.split(".").map(Number);
  const begin = "---- You are using a version of node.js";
  if (major < 8 || (major === 8 && minor < 9)) {
    const advice = "Please update to version 2.0 of Electron or newer.";
    return ["----", `${begin} older than 8.9 (actual version=${version}). ${advice}`];
  }
  return major === 9 ? ["----", `${begin} that is 9.x (actual version=${version})`] : [];
}
