import { reasonText } from "../core/reasontext.js";

/** Runs a parser. If it returns false or throws, fails with a message that names the file. */
export function expectContent(filename: string, kind: string, parse: () => boolean): void {
  let reason = "";
  try {
    if (parse()) return;
  } catch (error) {
    reason = `: ${reasonText(error)}`;
  }
  throw new Error(`${filename} does not hold a ${kind}${reason}`);
}
