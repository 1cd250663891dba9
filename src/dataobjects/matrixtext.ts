/** Reads and writes matrices as texts. A matrix is a list of rows, a vector a flat list. */
import * as util from "../core/qiv_util.js";

const magicLine = "#tamvoMatrix File";

/** A line's text and its number, which counts from 1. */
type Line = [text: string, number: number];

/** All lines that are not blank. */
function linesOf(text: string): Line[] {
  const lines = text.split("\n").map((line, i): Line => [line, i + 1]);
  return lines.filter(([line]) => line.trim() !== "");
}

function readCells(cells: string[], line: number): number[] {
  return util.numbersIn(cells, `Line ${line}`);
}

/** Reads a row from each line, with commas between the cells. An empty cell becomes NaN. */
function parseCSV(text: string): number[][] {
  return linesOf(text).map(([line, number]) => readCells(line.split(","), number));
}

/**
 * Reads a row from each line, with blanks, tabs or commas between the cells. Lines that begin with
 * # are comments.
 */
function parseColumns(text: string): number[][] {
  const lines = linesOf(text).filter(([line]) => !line.startsWith("#"));
  return lines.map(([line, number]) => readCells(util.splitFields(line), number));
}

function countIn(line: string | undefined): number {
  return parseInt(line?.split(":")[1] ?? "", 10);
}

export function parseMatrFile(text: string): number[][] {
  const lines = text.split("\n");
  if (lines[0].trim() !== magicLine) throw new Error(`The first line is not "${magicLine}".`);
  const rows = countIn(lines[3]);
  const columns = countIn(lines[4]);
  if (!(rows >= 0 && columns >= 0)) throw new Error("The numbers of rows and columns are missing.");

  const values = lines.slice(5, 5 + rows).map((line) => line.trim().split(" "));
  if (values.length < rows) throw new Error(`The file ends before row ${values.length + 1}.`);
  const bad = values.findIndex((row) => row.length !== columns);
  if (bad >= 0)
    throw new Error(`Row ${bad + 1} has ${values[bad].length} numbers instead of ${columns}.`);
  return values.map((row, i) => readCells(row, i + 6));
}

/**
 * Reads the rows of a text file. Null if its extension or its content shows that it is a JSON
 * document.
 */
export function parseRows(text: string, extension: string): number[][] | null {
  if (extension === "csv") return parseCSV(text);
  if (extension === "matr") return parseMatrFile(text);
  return extension === "txt" && !text.trimStart().startsWith("{") ? parseColumns(text) : null;
}

export function serializeMatrFile(matrix: number[][] | number[], name = "matrix"): string {
  const isVector = !Array.isArray(matrix[0]);
  const rows = matrix.map((row) => (Array.isArray(row) ? row : [row]));
  const lines = [
    magicLine,
    `# name: ${name}`,
    `# type: ${isVector ? "vector" : "matrix"}`,
    `# rows: ${rows.length}`,
    `# columns: ${isVector ? 1 : rows[0].length}`,
    ...rows.map((row) => row.join(" ")),
  ];
  return lines.join("\n") + "\n";
}
