import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";

/** Logs a line about the conversion, also in the desktop's console window. */
export function dualPrint(...pieces: unknown[]): void {
  const line = `[QIV:]${pieces.join("")}`;
  console.log(line);
  platform.shell?.send("console-line", line);
}

/** 1 when the file is there, else 0. */
export async function printFileStats(fname: string, debug = false): Promise<0 | 1> {
  try {
    const size = await genericio.getFileSize(fname);
    if (debug) dualPrint("+++++ file=", fname, ",\t\t size =", size);
    return 1;
  } catch {
    dualPrint("----- file=", genericio.getBaseName(fname), " does not exist");
    return 0;
  }
}
