/*
 * Carries a matrix of numbers out of memory and back by each of its routes, files, JSON documents
 * and blocks of the processing library, and then compares matrices with each other. The file cases
 * share one temporary folder, made before they run and removed after them, and many go through a
 * helper that writes a text there and has a matrix read it. Refused input is checked twice: for
 * the message and for the elements the matrix held before, which must survive.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import { packStructure } from "../core/qiv_wasmutils.js";
import { QivWebMatrix } from "./qivweb_matrix.js";

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "matrix-"));
});
afterAll(() => rm(folder, { recursive: true }));

/**
 * The default for into is evaluated at each call, so calls without it get a fresh matrix. Passing
 * one shows what a failed load leaves in it; the promise then rejects and nothing is returned.
 */
async function load(name: string, text: string, into = new QivWebMatrix()): Promise<QivWebMatrix> {
  const file = join(folder, name);
  await writeFile(file, text);
  await into.load(file);
  return into;
}

describe("files", () => {
  test("give a matrix back in every form", async () => {
    for (const name of ["a.csv", "a.matr", "a.txt", "a.qivmatr"]) {
      const matrix = new QivWebMatrix();
      matrix.allocate(3, 2);
      // The array holds 32-bit floats, so 0.1 is stored as 0.10000000149011612, the number that
      // the CSV text below spells out. 2 ** 100 fits exactly and tries the exponent form.
      matrix.getDataArray().set([0.1, -2.5, NaN, 4, -Infinity, 2 ** 100]);
      matrix.addComment({ Operation: "made" });
      await matrix.save(join(folder, name));
      const copy = new QivWebMatrix();
      await copy.load(join(folder, name));
      expect(copy.getNumericMatrix(), name).toEqual(matrix.getNumericMatrix());
      expect(copy.getFilename()).toBe(join(folder, name));
      // Both .txt and .qivmatr are written as JSON documents, which keep the comment. The .csv and
      // .matr forms hold numbers only.
      expect(copy.getCommentList()).toHaveLength(/txt|qivmatr/.test(name) ? 1 : 0);
    }
    expect(await readFile(join(folder, "a.csv"), "utf8")).toBe(
      "0.10000000149011612, -2.5\nNaN, 4\n-Infinity, 1.2676506002282294e+30",
    );
  });

  test("keep the kind of whole numbers", async () => {
    const matrix = new QivWebMatrix();
    // An unsigned element wraps -1 to 4294967295. A 32-bit float cannot hold that value, so the
    // last check fails if the elements pass through floats on the way.
    matrix.allocate(2, 2, -1, "uint");
    const copy = new QivWebMatrix();
    expect(copy.parseFromJSON(matrix.serializeToJSON())).toBe(true);
    expect(copy.getDescription()).toBe("Matrix: [2*2], tp=uint");
    expect(copy.getElement(1, 1)).toBe(4294967295);
  });

  test.each([
    [
      "b.txt",
      "# regions\n1 2\t3\r\n\n4  5, 6\n",
      [
        [1, 2, 3],
        [4, 5, 6],
      ],
    ],
    [
      "b.csv",
      '"1","2",3\n4,5\n\n,-inf,nan\n',
      [
        [1, 2, 3],
        [4, 5, NaN],
        [NaN, -Infinity, NaN],
      ],
    ],
  ])("%s with %j", async (name, text, rows) => {
    // The first row sets the number of columns. In b.csv that is 3, so "4,5" is filled up with
    // NaN, and the empty field before "-inf" becomes NaN as well.
    expect((await load(name, text)).getNumericMatrix()).toEqual(rows);
  });

  // Valid text and, below it, a valid document: the cases made from them spoil one spot each, so
  // the refusal comes from that spot.
  const matrText = QivWebMatrix.serializeMatrFile([
    [1, 2],
    [3, 4],
  ]);
  const document = new QivWebMatrix("matrix", [
    [1, 2],
    [3, 4],
  ]).serializeToDictionary();
  // In size.qivmatr the dimensions announce 4 * 2 * 2000 = 16000 bytes, but only 16 unpack, which
  // the message reports as 4 numbers. The ending .CSV in capitals is not taken for csv.
  test.each([
    ["transformation.matr", "1 0 0 0\n0 1 0 0\n0 0 1 0\n0 0 0 1\n", "#tamvoMatrix File"],
    ["blanks.matr", matrText.replace("3 4", "3  4"), "Row 2 has 3 numbers instead of 2"],
    ["short.matr", matrText.replace("rows: 2", "rows: 2000000000"), "ends before row 4"],
    ["commas.matr", matrText.replace("3 4", "3 1,5"), 'Line 7 holds "1,5", which is not a number'],
    ["titles.csv", "left,right\n1,2\n", 'Line 1 holds "left"'],
    ["semicolons.csv", "1,2\n\n1;5,2\n", 'Line 3 holds "1;5"'],
    ["units.txt", "# sizes\n1 2mm\n", 'Line 2 holds "2mm"'],
    ["text.qivmatr", JSON.stringify({ ...document, qivformat: "QivText" }), ""],
    ["size.qivmatr", JSON.stringify({ ...document, dimensions: [2, 2000] }), "4 numbers"],
    ["upper.CSV", "1,2\n3,4", ""],
  ])("refuses %s, names it and keeps what was there", async (name, text, reason) => {
    const matrix = new QivWebMatrix("vector", [7, 8]);
    await expect(load(name, text, matrix)).rejects.toThrow(
      new RegExp(`${name} does not hold a matrix.*${reason}`),
    );
    expect(matrix.getNumericMatrix()).toEqual([[7], [8]]);
  });
});

test("a record that unpacks to more than it announces is refused", () => {
  const matrix = new QivWebMatrix("matrix", [[1, 2]]);
  const record = matrix.serializeToDictionary();
  // These 16 MiB of zeros pack into a short string, while the record's size of 1*2 allows only 4 *
  // 1 * 2 = 8 bytes.
  const bomb = gzipSync(new Uint8Array(2 ** 24)).toString("base64");
  expect(() => matrix.parseFromDictionary({ ...record, matrix: bomb })).toThrow(
    "longer than the file's header says",
  );
  expect(matrix.getNumericMatrix()).toEqual([[1, 2]]);
});

describe("the processing library", () => {
  test("gives and takes vectors, matrices and their kinds of numbers", async () => {
    const library = await startLibrary();
    const matrix = new QivWebMatrix();
    const integers = packStructure(library, Int32Array.of(1, 2, 3, -4), [2, 2]);
    expect(matrix.deserializeWasmAndDelete(library, integers)).toBe(1);
    expect([matrix.datatype, matrix.wasmtype, matrix.getElement(1, 1)]).toEqual([
      "int",
      "matrix",
      -4,
    ]);

    // Without dimensions the block counts as a vector, which the matrix shows as 2 rows of 1
    // column.
    const shorts = packStructure(library, Int16Array.of(5, -6));
    expect(matrix.deserializeWasmAndDelete(library, shorts)).toBe(1);
    expect([matrix.wasmtype, matrix.getDimensions()]).toEqual(["vector", [2, 1]]);
    // Files have no 16-bit type, so the elements are written as floats. The record does not carry
    // wasmtype either, so the copy must be created as a vector to be packed as one.
    const copy = new QivWebMatrix("vector");
    copy.parseFromJSON(matrix.serializeToJSON());
    expect(copy.getDataArray()).toEqual(Float32Array.of(5, -6));
    expect(matrix.deserializeWasmAndDelete(library, copy.serializeWasm(library))).toBe(1);
    expect(matrix.wasmtype).toBe("vector");

    // Three dimensions make neither a vector nor a matrix. The kind is checked before anything is
    // stored, so the two shorts stay.
    const image = packStructure(library, new Uint8Array(8), [2, 2, 2]);
    expect(matrix.deserializeWasmAndDelete(library, image)).toBe(0);
    expect(matrix.getDataArray()).toEqual(Float32Array.of(5, -6));
    // Counts what is left of all the blocks above, the refused one included.
    expect(library.call("countBlocks")).toBe(0);
  });
});

test("matrices are compared element by element", () => {
  const matrix = new QivWebMatrix("matrix", [
    [1, 2, 3],
    [4, 5, 6],
  ]);
  const other = new QivWebMatrix("matrix", [
    [1, 2],
    [3, 4],
    [8, 2],
  ]);
  // The shapes differ, but both hold six elements, and in order the differences are 0, 0, 0, 0, -3
  // and 4. "cc" falls back to "maxabs", giving 4, which fails because the value must be below the
  // threshold. "ssd" gives the root of 9 + 16, which is 5.
  expect(matrix.compareWithOther(other, "cc", 4)).toEqual({
    testresult: false,
    value: 4,
    metric: "maxabs",
  });
  expect(matrix.compareWithOther(other, "ssd", 5.1)).toEqual({
    testresult: true,
    value: 5,
    metric: "ssd",
  });
  // A single NaN must fail the comparison, however generous the threshold.
  other.setElement(0, 0, NaN);
  expect(matrix.compareWithOther(other, "maxabs", 100).testresult).toBe(false);
  expect(matrix.compareWithOther(new QivWebMatrix()).value).toBeNull();
});
