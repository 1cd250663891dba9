/*
 * Checks the coordinate lookups against the real pictures, which are decoded once and shared by
 * all tests. One test sends a grid of places through both conversions, the other compares whole
 * output lines of the batch conversion.
 */
import { readFileSync } from "node:fs";
import { beforeAll, expect, test } from "vitest";
import type { Vec3 } from "../../core/types.js";
import { convertPoint } from "./batchconversion.js";
import { BrainMosaic } from "./brainmosaic.js";
import { CoordinateLookups } from "./coordinatelookups.js";

/**
 * The path is relative, so the tests must run from the folder that holds `src`.
 */
const load = (name: string) => new BrainMosaic(readFileSync(`src/images/${name}_xy.png`));
let lookups: CoordinateLookups;
beforeAll(() => {
  const names = ["colin_talairach_lookup", "tal2mni_lookup", "velmor_brod"];
  // The order must match the constructor's parameters: all three have the same type, so the
  // compiler can't notice a swap.
  const [talairach, mni, areas] = names.map(load);
  lookups = new CoordinateLookups(talairach, mni, areas);
});

test("the way to Talairach space and back ends where it began, to a millimetre", () => {
  let furthest = 0;
  for (let x = -72; x <= 72; x += 6)
    for (let y = -108; y <= 72; y += 6)
      for (let z = -60; z <= 78; z += 6) {
        // The grid must stay inside the template, because a null from either lookup would throw
        // here.
        const start: Vec3 = [x, y, z];
        const end = lookups.toMNI(lookups.toTalairach(start)!)!;
        // Measures each axis by itself, not the distance in space: an end that is off by (1, 1, 1)
        // counts as 1.
        furthest = Math.max(furthest, ...end.map((value, axis) => Math.abs(value - start[axis])));
      }
  expect(furthest).toBeLessThanOrEqual(1);
});

// Fractions are cut towards 0, so −38.9 becomes −38, where rounding down would give −39.
test.each<[point: number[], mni2tal: boolean, line: string]>([
  [[38, -20, 58], true, "38,-20,58,Right-PrimMotor (4),34,-25,55"],
  [[-38.9, -20.9, 58.9], true, "-38,-20,58,Left-PrimMotor (4),-37,-24,54"],
  [[-37, -24, 54], false, "-37,-24,54,Left-PrimMotor (4),-38,-20,58"],
  [[0, 0, 108], true, "0,0,108,Outside defined BAs,-2,-9,100"],
  [[0, 0, 109], true, "0,0,109,Outside defined BAs,NaN,NaN,NaN"],
  [[0, -125, 0], false, "0,-125,0,Outside defined BAs,NaN,NaN,NaN"],
  [[-0.5, NaN, 3], false, "0,NaN,3,Outside defined BAs,NaN,NaN,NaN"],
])("a list has for %j, MNI %s: %s", (point, mni2tal, line) => {
  expect(convertPoint(lookups, point, mni2tal).line).toBe(line);
});
