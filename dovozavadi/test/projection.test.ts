/*
 * Projects a small volume to a flat image, and lays flat images back onto the volume, comparing
 * both with values that a formula gives. The voxels of the object encode their own position, so a
 * result tells which of them went into it. The tests of projection spread `plain` and override
 * parts of it; its threshold of 50 parts the object, whose values start at 121, from the 1 around
 * it.
 */
import { beforeAll, expect, test } from "vitest";
import type { LoadedLibrary } from "../loader.js";
import { call, startLibrary } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

const [nx, ny, nz] = [7, 6, 5];
const spacing = [1, 2, 3];
function volumeOf(value: (x: number, y: number, z: number) => number) {
  const data = Float32Array.from({ length: nx * ny * nz }, (_, n) =>
    value(n % nx, Math.floor(n / nx) % ny, Math.floor(n / (nx * ny))),
  );
  return { data, dimensions: [nx, ny, nz], spacing };
}

/** An object that begins at y = 1 + x % 3 and ends before y = 5; its voxels tell where they are. */
const valueAt = (x: number, y: number, z: number) => 100 * (z + 1) + 10 * (y + 1) + x + 1;
const isObject = (x: number, y: number) => y >= 1 + (x % 3) && y < 5;
const object = volumeOf((x, y, z) => (isObject(x, y) ? valueAt(x, y, z) : 1));
const plain = { axis: 1, sigma: 0, gradsigma: 0, threshold: 50, domip: false };

test.each([
  {
    what: "highest values",
    parameters: { domip: true },
    // Values rise with y and the object's last row is y = 4, so that row holds the maximum of each
    // line.
    pixel: (x: number, z: number) => valueAt(x, 4, z),
  },
  {
    what: "the near side of an object",
    parameters: { flip: true, window: 2 },
    // The value is linear in y, so the mean of two neighbours is the value halfway between them:
    // for x = 0 the rows 1 and 2 give 1.5.
    pixel: (x: number, z: number) => valueAt(x, 1.5 + (x % 3), z),
  },
  {
    what: "its far side",
    parameters: { windowsize: 2 },
    pixel: (x: number, z: number) => valueAt(x, 3.5, z),
  },
  {
    what: "as much as there is of it",
    parameters: { flip: true, window: 99 },
    pixel: (x: number, z: number) => {
      const first = 1 + (x % 3);
      const inside = [1, 2, 3, 4].filter((y) => y >= first).map((y) => valueAt(x, y, z));
      // The window outlasts the volume, so the row y = 5 behind the object adds its 1. For x = 0
      // and z = 0 this is (121 + 131 + 141 + 151 + 1) / 5 = 109.
      return (inside.reduce((a, b) => a + b) + 1) / (inside.length + 1);
    },
  },
])("projects $what", ({ parameters, pixel }) => {
  const result = call(library, "projectImageWASM", object, 0, { ...plain, ...parameters }, 0);
  expect(result.dimensions).toEqual([nx, nz, 1, 1, 1]);
  expect(result.spacing.slice(0, 3)).toEqual([1, 3, 2]);
  result.data.forEach((value, n) =>
    expect(value).toBeCloseTo(pixel(n % nx, Math.floor(n / nx)), 3),
  );
});

test.each([0, 1, 2])("the highest values along axis %i stay exact", (axis) => {
  // From 2 ** 30 on, neighbouring 32-bit floats are 128 apart, so the maximum of these integers
  // survives only if it isn't passed through such a float.
  const counts = { ...object, data: Int32Array.from(object.data, (value) => 2 ** 30 + value) };
  const highest = (image: typeof object | typeof counts) =>
    call(library, "projectImageWASM", image, 0, { ...plain, axis, domip: true }, 0).data;
  expect([...highest(counts)]).toEqual(Array.from(highest(object), (value) => 2 ** 30 + value));
});

test("a mask says where the object begins, and rules out the highest value", () => {
  const mask = volumeOf((_x, y) => (y >= 3 ? 1 : 0));
  const parameters = { ...plain, domip: true, flip: true, window: 1 };
  const result = call(library, "projectImageWASM", object, mask, parameters, 0);
  // The row y = 4 is higher by 10, but the window of one voxel ends at the mask's first row, y =
  // 3.
  result.data.forEach((value, n) => expect(value).toBe(valueAt(n % nx, 3, Math.floor(n / nx))));
});

test("both ways of storing a head give the same view along z", () => {
  const view = (flip: boolean, lps: boolean) =>
    call(library, "projectImageWASM", object, 0, { ...plain, axis: 2, flip, lps, window: 1 }, 0)
      .data;
  // Both `flip` and `lps` reverse the direction along z, so setting the two together cancels out.
  expect(view(true, true)).toEqual(view(false, false));
  expect(view(true, false)).not.toEqual(view(false, false));
});

test("surfaces that turn away are darker", () => {
  // The intensity rises by 30 a millimetre along x and by 40 along y.
  const slope = volumeOf((x, y) => 1000 + 30 * x + 80 * y);
  const mask = volumeOf((_x, y) => (y >= 3 ? 1 : 0));
  const parameters = { ...plain, flip: true, window: 1, gradsigma: 0.5 };
  const result = call(library, "projectImageWASM", slope, mask, parameters, 0);
  // The gradient is 50 long (30 and 40 at right angles), and its part along the view is 40 / 50 =
  // 0.8. The row y = 3 holds 1000 + 240 + 30 * x. Two columns at either edge are left out, where
  // smoothing reaches past the volume.
  for (let x = 2; x < nx - 2; x++) expect(result.data[x]).toBeCloseTo(0.8 * (1240 + 30 * x), 2);
});

test("lays a flat image of its own resolution onto the object", () => {
  const fine = Float32Array.from(
    { length: 14 * 10 },
    (_, n) => 5 + (n % 14) + 20 * Math.floor(n / 14),
  );
  const flat = { data: fine, dimensions: [14, 10, 1], spacing: [0.5, 1.5, 1] };
  const parameters = { axis: 1, flip: true, flipy: true, window: 2, threshold: 50 };
  const result = call(library, "backProjectImageWASM", object, flat, parameters, 0);
  const expected = volumeOf((x, y, z) => {
    const depth = y - 1 - (x % 3);
    // Voxels of 1 and 3 mm fall on every second column and row of the flat image, whose rows are
    // counted from the far end because of `flipy`. For x = 3 and z = 1 that is column 6 and row 7,
    // thus 5 + 6 + 140 = 151.
    return depth === 0 || depth === 1 ? 5 + 2 * x + 20 * (9 - 2 * z) : 0;
  });
  expect(result.dimensions).toEqual([nx, ny, nz, 1, 1]);
  expect([...result.data]).toEqual([...expected.data]);
});

test("a flat image fills all behind the surface, however deep the window", () => {
  const flat = {
    data: new Float32Array(nx * nz).fill(9),
    dimensions: [nx, nz, 1],
    spacing: [1, 3],
  };
  // This is the largest signed 32-bit integer: adding it to the row where the surface lies would
  // overflow, and the fill has to stop at the volume's edge instead.
  const parameters = { axis: 1, flip: true, window: 2 ** 31 - 1, threshold: 50 };
  const result = call(library, "backProjectImageWASM", object, flat, parameters, 0);
  expect(result.data).toEqual(volumeOf((x, y) => (y >= 1 + (x % 3) ? 9 : 0)).data);
});
