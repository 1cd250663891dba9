/*
 * Checks that parameters become the right matrix in every mode, and that this matrix survives
 * being written and read back. Most tests fill a transformation through setParameterVector, which
 * rebuilds the matrix, and then map a point, read the matrix or compare two transformations. The
 * text tests pass through serializeToText and parseFromText, where the file name's extension
 * selects the format. Malformed input is refused in two ways: a bad .matr text returns false, a
 * bad document throws.
 */
import { describe, expect, it } from "vitest";
import { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";

/**
 * Three translations in millimetres, then three rotations in degrees.
 */
const rigid = [3, -2, 5, 10, -20, 35];

function mapped(transformation: QivWebLinearTransformation, point: number[]): number[] {
  const result = [0, 0, 0];
  transformation.transformPoint(point, result);
  return result;
}

describe("a linear transformation", () => {
  // Expected places: products of SciPy's rotation matrices about the two images' centres.
  it.each([
    { mode: 0, vector: rigid, expected: [44.521641, 115.516692, 72.973736] },
    { mode: 1, vector: [...rigid, 110], expected: [39.673806, 116.468362, 70.771109] },
    { mode: 2, vector: [...rigid, 110, 90, 125], expected: [41.864332, 119.650265, 70.654939] },
    {
      mode: 3,
      vector: [...rigid, 110, 90, 125, 5, 8, -12],
      expected: [37.837913, 111.216753, 82.648705],
    },
    { mode: 4, vector: [3, -2, 35], expected: [40.591475, 119.196933, 87.75] },
    { mode: 5, vector: [3, -2, 35, 110], expected: [35.350623, 120.516627, 87.75] },
    { mode: 6, vector: [3, -2, 35, 110, 90, -12], expected: [36.956695, 113.018387, 87.75] },
  ])("of mode $mode builds its matrix from its parameters", ({ mode, vector, expected }) => {
    const transformation = new QivWebLinearTransformation(mode);
    // The centres are (63, 59.25, 73.5) and (90, 108, 90). The in-plane modes leave z alone apart
    // from this move, so 71.25 - 73.5 + 90 gives their 87.75. The shifts outlast
    // setParameterVector, which resets only the matrix and the parameters.
    transformation.setShifts([64, 80, 50], [2, 1.5, 3], [91, 109, 91], [2, 2, 2]);
    // With `scale`, 110 is stored as the factor 1.1; shifts and angles are unaffected.
    transformation.setParameterVector(vector, { scale: true });

    const point = [12.5, 40, 71.25];
    mapped(transformation, point).forEach((place, i) => expect(place).toBeCloseTo(expected[i], 5));
    transformation
      .getParameterVector({ scale: true })
      .forEach((value, i) => expect(value).toBeCloseTo(vector[i], 10));

    const voxel = [0, 0, 0];
    transformation.optimize([2, 2, 4]);
    // After optimize, the spacing passed here is ignored and the cached [2, 2, 4] divides the
    // result.
    transformation.transformPointToVoxel(point, voxel, [1, 1, 1]);
    expected.forEach((place, i) => expect(voxel[i]).toBeCloseTo(place / [2, 2, 4][i], 5));
    // Setting even the same matrix drops the cache, so the next call uses its own spacing of 1
    // again.
    transformation.setMatrix(transformation.getMatrix());
    transformation.transformPointToVoxel(point, voxel, [1, 1, 1]);
    expect(voxel[0]).toBeCloseTo(expected[0], 5);
  });

  it("turns by right angles exactly", () => {
    const transformation = new QivWebLinearTransformation();
    transformation.setParameterVector([10, 0, 0, 0, 0, 90]);
    // Exact equality holds because elements below 0.00001 are set to 0, which removes the tiny
    // cosine of 90°. The turn takes (1, 2, 3) to (2, -1, 3), and the shift adds 10 to x.
    expect(mapped(transformation, [1, 2, 3])).toEqual([12, -1, 3]);
  });

  it("keeps its matrix in documents, and three decimals in .matr files", () => {
    const affine = new QivWebLinearTransformation(3);
    affine.setParameterVector([...rigid, 1.1, 0.9, 1.25, 5, 8, -12]);
    affine.addComment({ Operation: "made" });

    const reread = new QivWebLinearTransformation(0);
    expect(reread.parseFromText(affine.serializeToText("x.qivxform"), "x.qivxform")).toBe(true);
    expect(reread.getMatrix()).toEqual(affine.getMatrix());
    // The reader stays in mode 0 and keeps six of the twelve parameters, yet its matrix is the
    // full affine one.
    expect(reread.getParameterVector()).toEqual(affine.getParameterVector().slice(0, 6));
    expect(reread.getCommentList()).toEqual([{ Operation: "made" }]);

    const text = affine.serializeToText("x.matr");
    expect(text).toMatch(/^(-?\d+\.\d{3} ){3}-?\d+\.\d{3}\n/);
    // Each line is trimmed before it is split, so trailing blanks and carriage returns do no harm.
    expect(reread.parseFromText(text.replaceAll("\n", " \r\n"), "x.matr")).toBe(true);
    expect(reread.compareWithOther(affine, "maxabs", 0.0005).testresult).toBe(true);
  });

  it("makes no shift out of a turn within a slice", () => {
    const flat = new QivWebLinearTransformation(4);
    flat.setParameterVector([3, -2, 35]);
    const reread = new QivWebLinearTransformation();
    expect(reread.parseFromText(flat.serializeToText("x.json"), "x.json")).toBe(true);
    expect(reread.getMatrix()).toEqual(flat.getMatrix());
    // The document holds the first three slots, not the mode's own three, so the 35° turn survives
    // only in the matrix and is not read as a z shift.
    expect(reread.parameters.slice(0, 3)).toEqual([3, -2, 0]);
  });

  it.each([
    ["three lines", "1 0 0 0\n0 1 0 0\n0 0 1 0"],
    ["tabs", "1\t0\t0\t0\n".repeat(4)],
    ["a matrix file", "#tamvoMatrix File\n# name: x\n# type: matrix\n# rows: 4\n"],
    ["words", "1 0 0 x\n".repeat(4)],
  ])("refuses a .matr file with %s", (_what, text) => {
    expect(new QivWebLinearTransformation().parseFromText(text, "x.matr")).toBe(false);
  });

  it("refuses documents without a whole matrix", () => {
    const transformation = new QivWebLinearTransformation();
    const record = transformation.serializeToDictionary();
    // JSON writes NaN as null, so a damaged matrix can look like this.
    const matrix = [[1, 0, 0, 0], [0, 1, 0, 0], [0, 0, 1, null], [0, 0, 0, 1]]; // prettier-ignore
    expect(() => transformation.parseFromDictionary({ ...record, matrix })).toThrow();
    expect(() => transformation.parseFromDictionary({ ...record, parameters: null })).toThrow();
  });

  it("fails a comparison only at the threshold or above", () => {
    const [one, other] = [new QivWebLinearTransformation(), new QivWebLinearTransformation()];
    other.setParameterVector([3, 4, 0, 0, 0, 0]);
    // The matrices differ by 3 and 4 in two elements: the largest difference is 4, the Euclidean
    // distance 5.
    expect(one.compareWithOther(other)).toEqual({ testresult: false, value: 4, metric: "maxabs" });
    // "cc" falls back to the distance, and 5 is not below a threshold of 5.
    expect(one.compareWithOther(other, "cc", 5)).toEqual({
      testresult: false,
      value: 5,
      metric: "ssd",
    });
    expect(one.compareWithOther(other, "ssd", 5.1).testresult).toBe(true);
  });
});
