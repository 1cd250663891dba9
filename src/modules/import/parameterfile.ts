/**
 * Reads parameter files of ParaVision. They have lines such as "##$NAME=value", with arrays on the
 * lines below.
 */
import * as genericio from "../../core/qiv_genericio.js";
import { dualPrint } from "./paravisionlog.js";

/**
 * Parameters by name, as the texts in the file: "<mm>" keeps its brackets, and numbers are texts
 * too.
 */
export type ParameterRecord = Map<string, string | string[]>;

const definition = "##$";

export function parseParameters(text: string, debug = 0): ParameterRecord {
  const parameters: ParameterRecord = new Map();
  const lines = text.split("\n");
  // Text after the last line break defines nothing.
  const count = lines.length - 1;
  for (let i = 0; i < count; i++) {
    if (!lines[i].startsWith(definition)) continue;
    const equals = lines[i].indexOf("=");
    const name = lines[i].slice(definition.length, equals);
    const value = lines[i].slice(equals + 1).trim();
    if (!value.startsWith("(")) {
      parameters.set(name, value);
      continue;
    }
    const start = i + 1;
    const isValue = (line: string) => !line.startsWith(definition) && !line.startsWith("$$");
    while (i + 1 < lines.length && isValue(lines[i + 1])) i++;
    const values = lines.slice(start, i + 1).flatMap((line) => line.trim().split(" "));
    // The brackets usually hold the number of values. Without lines of values they hold the values.
    const header = value.slice(1).split(")")[0].trim().split(",");
    const list = (values.length > 0 ? values : header).map((piece) => piece.trim());
    parameters.set(name, list);
    if (debug > 0) dualPrint("array ", name, "=", list.join(","));
  }
  return parameters;
}

/** Reads a parameter file; null when it can't be read. */
export async function readParameterFile(fname: string, debug = 0): Promise<ParameterRecord | null> {
  try {
    const { data } = await genericio.read(fname);
    return parseParameters(data, debug);
  } catch (error) {
    console.log("Can't read", fname, error);
    return null;
  }
}
