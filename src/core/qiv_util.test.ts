/*
 * Checks numeric, text, checksum and file name helpers against small cases that can be worked out
 * by hand. The tests share no state, so their order doesn't matter. Two of them compute their own
 * reference: a numerical slope for the spline derivative, and Node's SHA-256 for the digest.
 */
import { createHash } from "node:crypto";
import { describe, expect, test } from "vitest";
import * as util from "./qiv_util.js";

test("rounds halves upwards and brings numbers into a range", () => {
  expect([1.25, -1.25, undefined].map((t) => util.scaledround(t, 10))).toEqual([1.3, -1.2, 0]);
  expect([7.5, -7.5].map((t) => util.scaledround(t))).toEqual([8, -7]);
  // -720.5 % 360 leaves -0.5, and adding one period gives 359.5. 360 becomes 0 because the upper
  // end is excluded.
  expect([500, -30, 360, -720.5].map((t) => util.cyclicrange(t, 360))).toEqual([
    140, 330, 0, 359.5,
  ]);
  expect([5, -1, NaN].map((t) => util.range(t, 0, 3))).toEqual([3, 0, NaN]);
});

test("spline weights sum to one and follow their derivatives", () => {
  const kernels = [0, 1, 2, 3];
  for (const t of [0, 0.3, 1]) {
    expect(kernels.reduce((sum, i) => sum + util.value(i, t), 0)).toBeCloseTo(1, 12);
    for (const i of kernels) {
      // At t = 0 and t = 1 this central difference steps just outside the interval, which works
      // because `value` doesn't limit t.
      const slope = (util.value(i, t + 1e-5) - util.value(i, t - 1e-5)) / 2e-5;
      expect(util.der(i, t)).toBeCloseTo(slope, 8);
    }
  }
  expect(kernels.map((i) => 6 * util.value(i, 0))).toEqual([1, 4, 1, 0]);
});

// Decimals are capped at 4, so 10 still gives 0.1235. Halves go away from zero here, unlike in
// `scaledround`.
test.each([
  [[1, 2.345678, -0.00001], 3, "[ 1, 2.346, 0 ]"],
  [[2.5, -2.5], 0, "[ 3, -3 ]"],
  [[1.25, 0.123456], 10, "[ 1.25, 0.1235 ]"],
  [[], undefined, "[  ]"],
])("prints %j with %s decimals as %s", (values, decimals, text) => {
  expect(util.arrayToString(values, decimals)).toBe(text);
});

describe("parseMatrix", () => {
  // The title is skipped as a single field. The blank line also counts as one field, so it ends
  // the matrix before 7 8 9.
  const text = "# comment\ntitle\n1 2 3\r\n4\t5,  6\n\n7 8 9\n";

  test("takes the first block of rows", () => {
    expect(util.parseMatrix(text, "a.txt")).toEqual([
      ["1", "2", "3"],
      ["4", "5", "6"],
    ]);
    expect(util.parseMatrix("1,2,3,4\n" + text, "a.txt", false, 3)).toHaveLength(2);
  });

  test("fails without the matrix that was asked for", () => {
    expect(() => util.parseMatrix(text, "a.txt", true)).toThrow(
      "Cannot parse matrix from a.txt as it is not square 2*3",
    );
    expect(() => util.parseMatrix("# 1 2\n", "a.txt")).toThrow(
      "Cannot parse matrix from a.txt no rows of appropriate width present",
    );
  });
});

test("digests exactly the bytes that an array covers", () => {
  const buffer = Float32Array.of(1, 2, 3, 4).buffer;
  const expected = createHash("sha256")
    .update(new Uint8Array(buffer, 4, 8))
    .digest("hex");
  // The view covers bytes 4 to 11 of 16, so hashing the whole buffer would fail here.
  expect(util.SHA256(new Float32Array(buffer, 4, 2))).toBe(expected);
  expect(util.SHA256(new Uint8Array(buffer, 4, 8))).toBe(expected);
  expect(util.SHA256("é")).toBe(util.SHA256([0xc3, 0xa9]));
});

test("correlates arrays", () => {
  // The correlation is -1; `computeCC` squares it.
  expect(util.computeCC([1, 2, 3], [3, 2, 1])).toBeCloseTo(1, 12);
  expect(util.computeCC([5, 5, 5], [1, 2, 3])).toBe(0);
  expect(() => util.computeCC([1, 2], [1])).toThrow("Bad arrays for CC2,1");
});

test("turns file names between their Windows and Unix forms", () => {
  expect(util.filenameWindowsToUnix(" C:\\data\\t1.nii.gz")).toBe("/C:/data/t1.nii.gz");
  expect(util.filenameWindowsToUnix("data\\t1.nii")).toBe("data/t1.nii");
  expect(util.filenameUnixToWindows("/C:/data/t1.nii.gz ")).toBe("C:\\data\\t1.nii.gz");
});
