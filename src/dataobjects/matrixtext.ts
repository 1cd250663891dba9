/** The text forms of matrices: lists of rows, or a flat list for a vector. */
import * as util from "../core/qiv_util.js";

const magicLine = "#tamvoMatrix File";

function numberIn(field: string): number {
  return field.trim() === "" ? NaN : Number(field);
}

/** One row a line, fields between commas; a field that holds no number gives NaN. */
function parseCSV(text: string): number[][] {
  return text.split("\n").map((line) => line.split(",").map(numberIn));
}

/** One row a line, fields between any blanks, tabs and commas; lines that begin with # are comments. */
function parseColumns(text: string): number[][] {
  const lines = text.split("\n").filter((line) => !line.startsWith("#") && line.trim() !== "");
  return lines.map((line) => util.splitFields(line).map(numberIn));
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

  const values = lines.slice(5, 5 + rows).map((line) => line.trim().split(" ").map(parseFloat));
  if (values.length < rows) throw new Error(`The file ends before row ${values.length + 1}.`);
  const bad = values.findIndex((row) => row.length !== columns);
  if (bad >= 0)
    throw new Error(`Row ${bad + 1} has ${values[bad].length} numbers in place of ${columns}.`);
  return values;
}

/** The rows of a text file; null when its extension or its content says that it is a document. */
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
