/** An NRRD file that also holds its samples. They may be plain ("raw") or encoded. */
export interface NrrdFile {
  /** Format version, from 1. */
  version: number;
  /** The type's name as in the file, but in lower case. */
  type: string;
  encoding: string;
  sizes: number[];
  /** A vector for each axis; empty for an axis without one. */
  spaceDirections: number[][];
  /** All bytes after the header. */
  data: Uint8Array;
}

function numbersIn(text: string): number[] {
  return text
    .trim()
    .split(/[\s,]+/)
    .map(Number);
}

function directionsIn(text: string): number[][] {
  const vectors = text.match(/\([^)]*\)|none/g) ?? [];
  return vectors.map((vector) => (vector === "none" ? [] : numbersIn(vector.slice(1, -1))));
}

/** The lines before the first empty one, and the position after that. */
function splitHeader(file: Uint8Array): { lines: string[]; end: number } {
  const decoder = new TextDecoder("latin1");
  const lines: string[] = [];
  let start = 0;
  for (;;) {
    const end = file.indexOf(10, start);
    if (end < 0) throw new Error("The NRRD file ends inside its header.");
    const line = decoder.decode(file.subarray(start, end)).trimEnd();
    start = end + 1;
    if (line === "") return { lines, end: start };
    lines.push(line);
  }
}

const requiredFields = ["dimension", "type", "encoding", "sizes"];

/** Fields which say that the samples do not follow directly after the header. */
const placeFields = ["data file", "datafile", "line skip", "lineskip", "byte skip", "byteskip"];

export function parseNRRD(file: Uint8Array): NrrdFile {
  if (new TextDecoder("latin1").decode(file.subarray(0, 4)) !== "NRRD")
    throw new Error("This is not an NRRD file.");
  const { lines, end } = splitHeader(file);
  const fields = new Map<string, string>();
  for (const line of lines.slice(1)) {
    const field = /^([^#:]+): (.*)$/.exec(line);
    if (field) fields.set(field[1].toLowerCase(), field[2].trim());
  }
  const missing = requiredFields.find((name) => !fields.has(name));
  if (missing) throw new Error(`The NRRD file has no field "${missing}".`);
  if (placeFields.some((name) => fields.has(name)))
    throw new Error("NRRD files whose samples do not follow the header cannot be read.");

  return {
    version: Number(lines[0].slice(4)),
    type: fields.get("type")!.toLowerCase(),
    encoding: fields.get("encoding")!.toLowerCase(),
    sizes: numbersIn(fields.get("sizes")!),
    spaceDirections: directionsIn(fields.get("space directions") ?? ""),
    data: file.subarray(end),
  };
}
