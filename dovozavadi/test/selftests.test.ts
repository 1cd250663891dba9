import { beforeAll, expect, it, test } from "vitest";
import { QivWebLinearTransformation } from "../../src/dataobjects/qivweb_lineartransformation.js";
import type { LoadedLibrary } from "../loader.js";
import { callForNumber, startLibrary, type Values } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

const rows = [0, 1, 2, 3];
const matrix: Values = {
  data: Float32Array.from(rows.flatMap((r) => rows.map((c) => (1 + r) * 10 + c * c * 5))),
  dimensions: [4, 4],
};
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
});

test("bending energy", () => {
  const displacements = Array.from({ length: 100 }, (_, n) => `${n} ${(n * n) % 7} ${n % 5} 1\n`);
  const grid =
    "#tamvoBaseGridTransform2 File\n#\n0 0 0\n#\n10 12 8\n#\n5 4 5\n#\n4\n#\n" +
    displacements.join("");
  const combo = library.call("parseComboTransformTextFileWASM", grid, 0);
  expect(library.call("test_bendingEnergy", combo, 0)).toBe(0);
  library.call("jsdel_array", combo);
});

it.each(rows.concat(4, 5, 6))("builds the matrix of mode %i as the system does", (mode) => {
  const reference: Values = { data: new Uint8Array(24), dimensions: [4, 3, 2], spacing: [1, 2, 3] };
  const target: Values = { data: new Uint8Array(30), dimensions: [5, 3, 2], spacing: [2, 1, 1] };
  const parameters = { data: Float32Array.of(3, -4, 5, 10, -20, 30, 1.5, 0.5, 2, -5, 15, 25) };
  const entry = "test_create_4x4matrix";
  const address = callForNumber(library, entry, reference, target, parameters, { mode }, 0);
  const transformation = new QivWebLinearTransformation();
  expect(transformation.deserializeWasmAndDelete(library, address)).toBe(1);
  const built = transformation.getMatrix().flat();
  const { dimensions, spacing } = reference;
  transformation.setShifts(dimensions!, spacing!, target.dimensions!, target.spacing!);
  transformation
    .getMatrix()
    .forEach((row, r) => row.forEach((value, c) => expect(built[4 * r + c]).toBeCloseTo(value, 4)));
});
