/*
 * Runs `sliderRange` and `convertValue` over tables of partial descriptions and compares the
 * results with the listed ones.
 */
import { expect, it } from "vitest";
import { convertValue, sliderRange, type FormParameter } from "./formparameters.js";

const parameter = (rest: Partial<FormParameter>) => ({ name: "", priority: 1, ...rest });

// Equal ends are widened only if a step is given: 0 to 0 becomes 0 to 1, while 7 to 7 stays and
// gets step 1. For "int", 0.4 rounds to 0 and is raised to 1.
it.each<[Partial<FormParameter>, object]>([
  [
    { low: 0, high: 0, step: 1 },
    { min: 0, max: 1, step: 1 },
  ],
  [
    { low: 10, high: 2, step: 0.5 },
    { min: 2, max: 10, step: 0.5 },
  ],
  [
    { lowbound: 1, highbound: 4 },
    { min: 1, max: 4, step: undefined },
  ],
  [
    { low: 7, high: 7 },
    { min: 7, max: 7, step: 1 },
  ],
  [
    { low: 3, type: "int" },
    { min: 3, max: undefined, step: 1 },
  ],
  [
    { low: 0, high: 9, step: 2.6, type: "int" },
    { min: 0, max: 9, step: 3 },
  ],
  [
    { low: 0, high: 9, step: 0.4, type: "int" },
    { min: 0, max: 9, step: 1 },
  ],
])("gives %o a slider over %o", (description, range) => {
  // `toEqual` treats a key holding undefined like an absent one.
  expect(sliderRange(parameter(description))).toEqual(range);
});

// Conversion precedes the lookup in `fields`, so the number -1 matches "-1".
it.each<[Partial<FormParameter>, unknown[], unknown[]]>([
  [{ type: "float" }, ["2.5", 3, "", "2 mm", null, true, [4]], [2.5, 3]],
  [{ type: "int" }, ["7", 2.7, "Infinity", {}], [7, 2]],
  [{ type: "int", fields: [0, 1, 3] }, ["3", 2, 1], [3, 1]],
  [{ type: "boolean" }, ["false", true, "0", 1, "maybe", null, {}], [false, true, false, true]],
  [{ type: "string", fields: ["-1", "4"] }, [-1, "4", "5", false], ["-1", "4"]],
  [{ type: "string" }, ["<b>", 5, { toString: "x" }], ["<b>", "5"]],
])("takes for %o out of %j only what can be a value", (description, given, taken) => {
  // Refused values become undefined; filtering on exactly that keeps a converted false.
  const values = given.map((value) => convertValue(parameter(description), value));
  expect(values.filter((value) => value !== undefined)).toEqual(taken);
});
