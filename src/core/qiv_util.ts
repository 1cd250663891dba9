import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";

export * from "./colormapping.js";
export * from "./colortables.js";

/** Limits a number to a range. NaN stays NaN. */
export function range(t: number, minv: number, maxv: number): number {
  if (t < minv) return minv;
  return t > maxv ? maxv : t;
}

/** `t` rounded to a multiple of 1/`scale`, halves upwards. */
export function scaledround(t?: number, scale?: number): number {
  const factor = scale || 1;
  return Math.round((t || 0) * factor) / factor;
}

/** `t` moved into 0 ≤ t < `maxv` by whole periods of `maxv`. */
export function cyclicrange(t: number, maxv: number): number {
  if (t >= 0 && t < maxv) return t;
  const rest = t % maxv;
  return rest < 0 ? (rest + maxv) % maxv : rest;
}

/** A matrix of zeros as a list of `sx` rows. */
export function zero(sx: number, sy: number): number[][] {
  return Array.from({ length: sx }, () => new Array<number>(sy).fill(0));
}

/** Weight of the cubic B-spline `i` (0 to 3) at `t`, the position between two grid points. */
export function value(i: number, t: number): number {
  switch (i) {
    case 0:
      return (1 - t) ** 3 / 6;
    case 1:
      return (3 * t ** 3 - 6 * t ** 2 + 4) / 6;
    case 2:
      return (-3 * t ** 3 + 3 * t ** 2 + 3 * t + 1) / 6;
    case 3:
      return t ** 3 / 6;
    default:
      return 0;
  }
}

/**
 * Derivative of `value` by `t`.
 * @public
 */
export function der(i: number, t: number): number {
  switch (i) {
    case 0:
      return -((1 - t) ** 2) / 2;
    case 1:
      return (9 * t ** 2 - 12 * t) / 6;
    case 2:
      return (-9 * t ** 2 + 6 * t + 3) / 6;
    case 3:
      return t ** 2 / 2;
    default:
      return 0;
  }
}

/**
 * Formats numbers for log lines, with at most `decimal` (0 to 4) decimal places.
 * @public
 */
export function arrayToString(arr: ArrayLike<number>, decimal = 2): string {
  const digits = range(Math.trunc(Number.isNaN(decimal) ? 2 : decimal), 0, 4);
  const texts = Array.from(arr, (element) => String(Number(element.toFixed(digits))));
  return `[ ${texts.join(", ")} ]`;
}

const spelledNumbers: Record<string, number> = {
  nan: NaN,
  na: NaN,
  inf: Infinity,
  infinity: Infinity,
};

/**
 * The number in a cell of a table, which may be quoted. NaN for an empty cell. Null if the cell
 * holds anything else, such as "1,5" or "3 mm".
 */
export function numberIn(cell: string): number | null {
  const text = cell
    .trim()
    .replace(/^"(.*)"$/, "$1")
    .trim();
  if (text === "") return NaN;
  const [, sign, word] = /^([+-]?)([a-z]+)$/i.exec(text) ?? [];
  const spelled = word && spelledNumbers[word.toLowerCase()];
  if (typeof spelled === "number") return sign === "-" ? -spelled : spelled;
  const value = Number(text);
  return Number.isNaN(value) ? null : value;
}

/**
 * The numbers in the cells of a line. If a cell holds something else, the error message begins with
 * `where`.
 */
export function numbersIn(cells: string[], where: string): number[] {
  return cells.map((cell) => {
    const value = numberIn(cell);
    if (value === null) throw new Error(`${where} holds "${cell.trim()}", which is not a number.`);
    return value;
  });
}

/** Splits a line at blanks, tabs and commas. Several in a row count as one. */
export function splitFields(line: string): string[] {
  return line
    .trim()
    .replace(/[ \t,]+/g, ",")
    .split(",");
}

/**
 * Finds the first matrix in a text, as rows of fields. Lines before its first row are skipped. The
 * first line with another number of fields ends it.
 */
export function parseMatrix(
  textstring: string,
  filename: string,
  square = false,
  numcolumns = -1,
): string[][] {
  const rows: string[][] = [];
  for (const [number, line] of textstring.split("\n").entries()) {
    if (line.startsWith("#")) {
      console.log("----- Skipping line", line, "(starts with #)");
      continue;
    }
    const fields = splitFields(line);
    if (rows.length === 0) {
      if (numcolumns > 0 ? fields.length === numcolumns : fields.length > 1) rows.push(fields);
    } else if (fields.length === rows[0].length) {
      rows.push(fields);
    } else {
      console.log(`----- First non matrix line in line ${number}, numcols=${fields.length}`);
      break;
    }
  }

  const failure = `Cannot parse matrix from ${filename}`;
  if (rows.length === 0) throw new Error(`${failure} no rows of appropriate width present`);
  if (square && rows.length !== rows[0].length)
    throw new Error(`${failure} as it is not square ${rows.length}*${rows[0].length}`);
  return rows;
}

type Bytes = ArrayBufferView | ArrayBuffer | ArrayLike<number> | string;

/** The SHA-256 checksum of an array's own bytes, even if its buffer is larger. */
export function SHA256(data: Bytes): string {
  return bytesToHex(sha256(bytesOf(data)));
}

function bytesOf(data: Bytes): Uint8Array {
  if (typeof data === "string") return utf8ToBytes(data);
  if (ArrayBuffer.isView(data))
    return new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
  return new Uint8Array(data);
}

/** Squared Pearson correlation; near 0 when one of the arrays is constant. */
export function computeCC(input1: ArrayLike<number>, input2: ArrayLike<number>): number {
  return computePearson(input1, input2) ** 2;
}

/** The Pearson correlation, from -1 to 1; near 0 when one of the arrays is constant. */
export function computePearson(input1: ArrayLike<number>, input2: ArrayLike<number>): number {
  const n = input1.length;
  if (n < 2 || n !== input2.length) throw new Error(`Bad arrays for CC${n},${input2.length}`);

  let sum1 = 0;
  let sum2 = 0;
  let squares1 = 0;
  let squares2 = 0;
  let products = 0;
  for (let i = 0; i < n; i++) {
    const x = input1[i];
    const y = input2[i];
    sum1 += x;
    sum2 += y;
    squares1 += x * x;
    squares2 += y * y;
    products += x * y;
  }
  const mean1 = sum1 / n;
  const mean2 = sum2 / n;
  const variance1 = Math.max(squares1 / n - mean1 * mean1, 0.00001);
  const variance2 = Math.max(squares2 / n - mean2 * mean2, 0.00001);
  const covariance = products / n - mean1 * mean2;
  return covariance / Math.sqrt(variance1 * variance2);
}

/** Turns C:\data\t1.nii.gz into /C:/data/t1.nii.gz, the form that the file server takes. */
export function filenameWindowsToUnix(fname: string): string {
  const name = fname.trim().replaceAll("\\", "/");
  return name[0] !== "/" && name[1] === ":" ? "/" + name : name;
}

export function filenameUnixToWindows(fname: string): string {
  return fname.trim().replace(/^\//, "").replaceAll("/", "\\");
}

/** The local time for log lines, as [hh:mm:ss]. `nobracket` leaves out the brackets. */
export function getTime(nobracket: number | boolean = 0): string {
  const now = new Date();
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()]
    .map((part) => String(part).padStart(2, "0"))
    .join(":");
  return nobracket === 0 ? `[${time}]` : time;
}

/** The text after the last point of a file name. Without a point, the whole name. */
export function fileExtension(fname: string): string {
  return fname.slice(fname.lastIndexOf(".") + 1);
}
