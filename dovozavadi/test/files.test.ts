/*
 * Runs the compiled library's readers and writers for MAT-files, matrix texts and combined
 * transformations, and its conversion of orientations to quaternions. One library, started before
 * the first test, serves them all, so its memory carries over from test to test. Round trips
 * compare what comes back with what went in, and input that can't be read has to give address 0.
 * Some refusals also check the size of the memory, which never shrinks, so a single oversized
 * request would show.
 */
import { beforeAll, describe, expect, it, test } from "vitest";
import type { LoadedLibrary } from "../loader.js";
import expected from "./expected.json";
import { call, callForNumber, callForText, startLibrary } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

/** Bytes of library memory that no small text may ask for, whatever sizes it claims. */
const most = 2 ** 26;

/**
 * Copies the decoded file on each call, so a test may change its bytes without spoiling the next
 * one's.
 */
const bytes = (text: string) => ({ data: Uint8Array.from(Buffer.from(text, "base64")) });

describe("MAT-files", () => {
  it.each([
    ["first", [2, 3], [1.5, -2, 3, 4, 5, 6000]],
    ["x", [1, 1], [7]],
    ["counts", [3, 2], [1, 2, 300, 4, 5, 6]],
    ["", [2, 3], [1.5, -2, 3, 4, 5, 6000]],
  ])("give the matrix %j", (name, dimensions, data) => {
    const matrix = call(library, "parseMatlabV6WASM", bytes(expected.matfile), { name }, 0);
    expect(matrix).toMatchObject({ dimensions, data: Float32Array.from(data) });
    const stored = { data: matrix.data, dimensions };
    // Packs the matrix anew at each call; that is how the change to the stored data below reaches
    // the library.
    const difference = () =>
      callForNumber(library, "test_matlabParse", bytes(expected.matfile), stored, name, 0);
    expect(difference()).toBe(0);
    stored.data[0] += 0.5;
    expect(difference()).toBe(0.5);
  });

  it("give no half of complex numbers", () => {
    const file = bytes(expected.matfile);
    // The matrix begins here; its flags stand behind two tags and its class.
    file.data[200 + 8 + 8 + 1] |= 8;
    expect(callForNumber(library, "parseMatlabV6WASM", file, { name: "first" }, 0)).toBe(0);
    // Without a name the first matrix that can be read is given: the marked one is passed over,
    // and the 1 by 1 matrix with 7 follows.
    expect([...call(library, "parseMatlabV6WASM", file, {}, 0).data]).toEqual([7]);
  });

  it("are refused wherever they end early", () => {
    const { data } = bytes(expected.matfile);
    const parse = (length: number) => {
      const file = { data: data.subarray(0, length) };
      return callForNumber(library, "parseMatlabV6WASM", file, { name: "counts" }, 0);
    };
    // The full length is left out because there the parse succeeds; even one lost byte has to give
    // 0.
    for (let length = 0; length < data.length; length++) expect(parse(length)).toBe(0);
  });
});

describe("matrix texts", () => {
  const matrix = {
    data: Float32Array.of(0.1, -2, 1e-7, 3.25, 5, 1e9, NaN, -Infinity),
    dimensions: [4, 2],
  };

  it("keep every number", () => {
    const text = callForText(library, "createMatrixTextFileWASM", matrix, "größe", 0, 0);
    // Values go out row by row, and 0.1 has to appear in its short form although the 32-bit float
    // holds about 0.100000001.
    expect(text.split("\n").slice(0, 6)).toEqual([
      "#tamvoMatrix File",
      "# name: größe",
      "# type: matrix",
      "# rows: 4",
      "# columns: 2",
      "0.1 -2",
    ]);
    expect(call(library, "parseMatrixTextFileWASM", text, 0)).toMatchObject(matrix);
  });

  it("may write numbers in any way", () => {
    const fields = ["-.5", "5.", "+2", "0012.50", "-1.25e2", "1234567890123456789012", `0.${"0".repeat(25)}1234`]; // prettier-ignore
    const text = `#tamvoMatrix File\n# name: \n# type: matrix\n# rows: 1\n# columns: 7\n${fields.join("  ")}\n`;
    const { data } = call(library, "parseMatrixTextFileWASM", text, 0);
    // The last two fields, about 1.2e21 and 1.2e-26, have more digits than a 64-bit integer holds,
    // yet must come out as the same floats that JavaScript makes of them.
    expect(data).toEqual(Float32Array.from(fields, Number));
  });

  it("hold linear transformations with three decimals", () => {
    const data = Float32Array.of(1, 0, 0, -12.3456, 0, 1, 0, 0.0625, 0, 0, 1, -0.0001, 0, 0, 0, 1);
    const transformation = { data, dimensions: [4, 4] };
    const text = callForText(library, "createMatrixTextFileWASM", transformation, "", 1, 0);
    // The 1 selects bare rows without a header: 0.0625 rounds to 0.063, and -0.0001 keeps its sign
    // as -0.000.
    expect(text).toBe(
      "1.000 0.000 0.000 -12.346\n0.000 1.000 0.000 0.063\n0.000 0.000 1.000 -0.000\n0.000 0.000 0.000 1.000\n",
    );
    const loose = `\r\n${text}`.replaceAll(" ", "  ").replaceAll("\n", " \r\n").trimStart();
    expect(call(library, "parseMatrixTextFileWASM", loose, 0).data[3]).toBeCloseTo(-12.346);
    expect(callForNumber(library, "createMatrixTextFileWASM", matrix, "", 1, 0)).toBe(0);
  });

  // Headers may promise too much: 60000 by 60000 floats need 14.4 GB, which overflows 32 bits, and
  // 9000 by 9000 need 324 MB, with one number present. NaN is refused here in bare rows, though
  // the form with a header keeps it above.
  it.each([
    "",
    "1 0 0 0\n0 1 0 0\n0 0 1 0\n",
    "1 0 0 0\n0 1 0 0\n0 0 one 0\n0 0 0 1\n",
    "1 0 0 0\n0 1 0 0\n0 0 NaN 0\n0 0 0 1\n",
    "#tamvoMatrix File\n# name: a\n# type: matrix\n# rows: 1\n# columns: 2\n1 .\n",
    "1 0 0 0 0\n0 1 0 0\n0 0 1 0\n0 0 0 1\n",
    "#tamvoMatrix File\n# name: a\n# type: matrix\n# rows: 9\n# columns: 1\n1\n",
    "#tamvoMatrix File\n# name: a\n# type: matrix\n# rows: -1\n# columns: 1\n1\n",
    "#tamvoMatrix File\n# name: a\n# type: matrix\n# rows: 60000\n# columns: 60000\n1\n",
    "#tamvoMatrix File\n# name: a\n# type: matrix\n# rows: 9000\n# columns: 9000\n1\n",
  ])("are refused when they hold no matrix: %j", (text) => {
    expect(callForNumber(library, "parseMatrixTextFileWASM", text, 0)).toBe(0);
    expect(library.memory.buffer.byteLength).toBeLessThan(most);
  });
});

describe("texts of combined transformations", () => {
  const linear = "1.000 0.000 0.000 4.500\n0.000 1.000 0.000 0.000\n0.000 0.000 1.000 0.000\n";
  // These are 80 control points for a 4 by 4 by 5 grid; eighths fit four decimals exactly, so the
  // text can return unchanged.
  const displacements = Array.from({ length: 80 }, (_, n) => {
    return `${n} ${(n / 8).toFixed(4)} -0.5000 0.0625\n`;
  }).join("");
  const grid = (mode: number) =>
    "#tamvoBaseGridTransform2 File\n#Origin\n-1.0000 0.0000 2.5000\n" +
    `#Spacing\n10.0000 12.5000 8.0000\n#Dimensions\n4 4 5\n` +
    `#Interpolation Mode\n${mode}\n#Displacements\n${displacements}`;
  const order = `#NonLinearFirst\n1\n#Linear Component\n${linear}0.000 0.000 0.000 1.000\n`;
  const single = `#tamvoNewComboTransform File\n${order}${grid(4)}`;
  const multi = (count: number, grids: string) =>
    `#tamvoMultiComboTransform File\n#Number of Non Linear Transformations\n${count}\n${order}${grids}`;
  const mirror = (text: string) =>
    callForText(library, "test_mirrorComboTransformTextFileWASM", text, 0);

  it("come back as they were", () => {
    for (const text of [single, multi(2, grid(1) + grid(4)), multi(0, "")]) {
      expect(mirror(text)).toBe(text);
    }
    // callForNumber passes a plain address through and doesn't free it, so the block is released
    // by hand after the writer has read it.
    const address = library.call("parseComboTransformTextFileWASM", single, 0);
    expect(callForText(library, "createComboTransformationTextFileWASM", address, 0)).toBe(single);
    library.call("jsdel_array", address);
  });

  it("may hold a grid alone", () => {
    // Without a linear part the identity is filled in. Only the first 4.500 is replaced, the one
    // in the matrix, and not the 4.5000 of control point 36.
    expect(mirror(grid(4))).toBe(single.replace("4.500", "0.000"));
  });

  // 300 by 300 by 300 points of three floats would take 324 MB, so the lack of lines has to be
  // noticed before the room is asked for.
  it.each([
    ["a missing grid", multi(2, grid(1))],
    ["a size that no grid has", single.replace("4 4 5", "4 4 5000")],
    ["a missing control point", single.replace("4 4 5", "4 4 6")],
    ["nearly all control points missing", single.replace("4 4 5", "300 300 300")],
    ["another file", "#tamvoMatrix File\n"],
  ])("are refused with %s", (_name, text) => {
    expect(callForNumber(library, "parseComboTransformTextFileWASM", text, 0)).toBe(0);
    expect(library.memory.buffer.byteLength).toBeLessThan(most);
  });
});

test("turns orientations into quaternions", () => {
  for (const { matrix, expected: wanted } of expected.quaternions) {
    const input = { data: Float32Array.from(matrix), dimensions: [4, 4] };
    const found = call(library, "niftiMat44ToQuaternionWASM", input, 0);
    expect(found.dimensions).toEqual([10, 1]);
    found.data.forEach((value, n) => expect(value).toBeCloseTo(wanted[n], 3));
  }
  const flat = { data: new Float32Array(16), dimensions: [4, 4] };
  expect(callForNumber(library, "niftiMat44ToQuaternionWASM", flat, 0)).toBe(0);
});
