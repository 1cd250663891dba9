/*
 * Runs the checks built into the library and compares its joint histogram measures and its
 * matrices with known results. The built-in checks return a number, 0 when they pass, so they are
 * also fed unsuitable input to show that they can fail. The matrix tests read the library's
 * transformation back into an object and let TypeScript build the same matrix from it.
 */
import { beforeAll, expect, it, test } from "vitest";
import { QivWebLinearTransformation } from "../../src/dataobjects/qivweb_lineartransformation.js";
import type { LoadedLibrary } from "../loader.js";
import { call, callForNumber, startLibrary, type Values } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

const rows = [0, 1, 2, 3];
const matrix: Values = {
  data: Float32Array.from(rows.flatMap((r) => rows.map((c) => (1 + r) * 10 + c * c * 5))),
  dimensions: [4, 4],
};
/**
 * Changes one element from 25 to 27 in a copy, which is why test_matrix4x4 reports 2 below.
 */
const wrong: Values = { data: matrix.data.with(5, 27), dimensions: [4, 4] };
const primes: Values = { data: Float32Array.of(1, 2, 3, 5, 7, 11) };

test("the library passes its own tests, and notices wrong inputs", () => {
  const run = (entry: string, ...inputs: Values[]) => callForNumber(library, entry, ...inputs, 0);
  expect(run("test_matrix4x4", matrix)).toBe(0);
  expect(run("test_matrix4x4", wrong)).toBe(2);
  expect(run("test_matrix4x4", { data: new Float32Array(3), dimensions: [3, 1, 1] })).toBe(
    Infinity,
  );
  expect(run("test_eigenUtils", matrix, primes)).toBe(0);
  expect(run("test_eigenUtils", wrong, primes)).toBeGreaterThan(0);
  expect(run("test_eigenUtils", matrix, matrix)).toBe(-1);
  expect(run("test_PTZConversions")).toBe(0);
  expect(run("test_eigenUtilOperations")).toBe(0);
  expect(run("test_bendingEnergy", matrix)).toBe(-1);
  expect([1, 2].map((unknowns) => callForNumber(library, "test_optimizer", unknowns))).toEqual([0, 0]); // prettier-ignore
});

test("the joint histogram tells how much of one image the other one knows", () => {
  const image = (...data: number[]): Values => ({
    data: Int16Array.from(data),
    dimensions: [2, 2, 1],
  });
  const compare = (second: Values, weight: Values | number, weights: number, histogram = 0) => {
    // Two bins for the first image and three for the second, hence the 2 by 3 counts when the
    // histogram itself is asked for.
    const bins = { numbinsx: 2, numbinst: 3, intscale: 1 };
    const inputs = [image(0, 0, 1, 1), second, weight, 0, weights, bins, histogram, 0];
    return call(library, "test_compute_histo_metric", ...inputs);
  };
  const bit = Math.LN2;
  const check = (found: Required<Values>, ...wanted: number[]) => {
    expect(found.dimensions.slice(0, 2)).toEqual([1, 8]);
    wanted.forEach((value, n) => expect(found.data[n]).toBeCloseTo(value, 5));
  };
  // Squared differences, correlation, both kinds of mutual information, entropies, and voxels.
  check(compare(image(0, 0, 1, 1), 0, 0), 0, 1, 2, bit, bit, bit, bit, 4);
  check(compare(image(1, 1, 0, 0), 0, 0), 1, -1, 2, bit, bit, bit, bit, 4);
  // Knowing one image says nothing about the other here: no mutual information, and the joint
  // entropy is the sum of both, 2 ln 2. Two of four voxels differ by 1, which gives 0.5.
  check(compare(image(0, 1, 0, 1), 0, 0), 0.5, 0, 1, 0, bit, bit, 2 * bit, 4);
  // The weights keep the first and last voxel, where the images agree, and count each three times,
  // so 6 voxels are reported.
  check(compare(image(0, 1, 0, 1), image(3, 0, 0, 3), 1), 0, 1, 2, bit, bit, bit, bit, 6);
  const { data, dimensions } = compare(image(0, 2, 2, 1), 0, 0, 1);
  expect(dimensions.slice(0, 2)).toEqual([2, 3]);
  // One row for each value of the first image: 0 meets 0 and 2 once each, 1 meets 1 and 2.
  expect([...data]).toEqual([1, 0, 1, 0, 1, 1]);
});

test("bending energy", () => {
  // One line for each control point; the 100 must match the 5 by 4 by 5 grid in the header.
  const displacements = Array.from({ length: 100 }, (_, n) => `${n} ${(n * n) % 7} ${n % 5} 1\n`);
  const grid =
    "#tamvoBaseGridTransform2 File\n#\n0 0 0\n#\n10 12 8\n#\n5 4 5\n#\n4\n#\n" +
    displacements.join("");
  const combo = library.call("parseComboTransformTextFileWASM", grid, 0);
  expect(library.call("test_bendingEnergy", combo, 0)).toBe(0);
  // The parsed transformation lies in the library's memory until it is freed here by hand.
  library.call("jsdel_array", combo);
});

it.each(rows.concat(4, 5, 6))("builds the matrix of mode %i as the system does", (mode) => {
  const reference: Values = { data: new Uint8Array(24), dimensions: [4, 3, 2], spacing: [1, 2, 3] };
  const target: Values = { data: new Uint8Array(30), dimensions: [5, 3, 2], spacing: [2, 1, 1] };
  const parameters = { data: Float32Array.of(3, -4, 5, 10, -20, 30, 1.5, 0.5, 2, -5, 15, 25) };
  const entry = "test_create_4x4matrix";
  const address = callForNumber(library, entry, reference, target, parameters, { mode }, 0);
  const transformation = new QivWebLinearTransformation();
  // Reads the transformation and frees its block in one go, so the address is dead afterwards.
  expect(transformation.deserializeWasmAndDelete(library, address)).toBe(1);
  // Taken before setShifts, after which getMatrix gives the matrix built in TypeScript. Later,
  // there would be nothing of the library's left to compare.
  const built = transformation.getMatrix().flat();
  const { dimensions, spacing } = reference;
  transformation.setShifts(dimensions!, spacing!, target.dimensions!, target.spacing!);
  transformation
    .getMatrix()
    .forEach((row, r) => row.forEach((value, c) => expect(built[4 * r + c]).toBeCloseTo(value, 4)));
});
