/*
 * Builds diffusion signals from tensors with known speeds and angles, then sends them through the
 * library's chain: tensor fit, eigen system, invariants and colour map. Each stage takes the
 * output of an earlier one, so an early error also shows further down. Expected values come from
 * the same speeds and angles, and a last group of cases expects unsuitable input to throw.
 */
import { beforeAll, expect, test } from "vitest";
import type { LoadedLibrary } from "../loader.js";
import { call, startLibrary, type Input, type Values } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

/** Water in each voxel: how fast it moves along three axes, which are turned about z. */
const voxels = [
  { speeds: [0.0017, 0.0003, 0.0001], angle: 0.5 },
  { speeds: [0.0009, 0.0009, 0.0009], angle: 0 },
  { speeds: [0.002, 0.0015, 0.0002], angle: -1.2 },
  { speeds: [0.0017, 0.0003, 0.0001], angle: 0.5 },
];
const dimensions = [2, 2, 1];
/**
 * The fourth voxel repeats the first but is masked out, so a 0 there can't come from its signals.
 */
const mask = { data: Uint8Array.of(1, 1, 1, 0), dimensions };

/**
 * Turns the direction by minus `angle` into the voxel's own axes, then sums speed times squared
 * component. A unit vector along x, y or z thus gives the tensor's xx, yy or zz.
 */
function speedAlong(direction: number[], { speeds, angle }: (typeof voxels)[0]): number {
  const [x, y, z] = direction;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const turned = [cos * x + sin * y, cos * y - sin * x, z];
  return turned.reduce((sum, part, axis) => sum + speeds[axis] * part * part, 0);
}

/** Ten directions over the sphere, the first of them for an image without weighting. */
const directions = Array.from({ length: 11 }, (_, n) => {
  if (n === 0) return [0, 0, 0];
  // Heights run from -0.9 to 0.9 in steps of 0.2; the radius then gives each direction length 1.
  const height = (2 * n - 11) / 10;
  const radius = Math.sqrt(1 - height * height);
  return [radius * Math.cos(2.4 * n), radius * Math.sin(2.4 * n), height];
});
const table = { data: Float32Array.from(directions.flat()), dimensions: [directions.length, 3] };
const series = {
  data: Float32Array.from(
    directions.flatMap((direction) =>
      voxels.map((voxel) => 800 * Math.exp(-1200 * speedAlong(direction, voxel))),
    ),
  ),
  dimensions: [...dimensions, directions.length],
};
/**
 * The two frames average 800, the unweighted signal in `series`.
 */
const baseline = {
  data: Float32Array.of(700, 700, 700, 700, 900, 900, 900, 900),
  dimensions: [...dimensions, 2],
};
const parameters = { bvalue: 1200, numbaseline: 2 };

/**
 * Four is the number of voxels in `dimensions`; the voxel index runs fastest.
 */
function frame(image: Values, n: number): number[] {
  return [...image.data.slice(4 * n, 4 * n + 4)].map(Number);
}

test("from signals to tensors, directions, anisotropy and colours", () => {
  const tensors = call(
    library,
    "computeDTITensorFitWASM",
    series,
    baseline,
    mask,
    table,
    parameters,
    0,
  );
  expect(tensors.dimensions).toEqual([...dimensions, 6, 1]);
  // xx, xy, xz, yy, yz, zz
  [
    [1, 0, 0],
    [0, 1, 0],
    [0, 0, 1],
  ].forEach((axis, n) => {
    const diagonal = frame(tensors, [0, 3, 5][n]);
    voxels
      .slice(0, 3)
      .forEach((voxel, i) => expect(diagonal[i]).toBeCloseTo(speedAlong(axis, voxel), 8));
    expect(diagonal[3]).toBe(0);
  });

  const system = call(library, "computeTensorEigenSystemWASM", tensors, mask, 0);
  expect(system.dimensions).toEqual([...dimensions, 12, 1]);
  voxels.slice(0, 3).forEach(({ speeds, angle }, i) => {
    speeds.forEach((speed, n) => expect(frame(system, n)[i]).toBeCloseTo(speed, 8));
    // With equal speeds no direction is preferred, so there is none to check.
    if (speeds[0] === speeds[1]) return;
    const [x, y, z] = [3, 4, 5].map((n) => frame(system, n)[i]);
    // An eigenvector's sign is arbitrary, hence the absolute value; 1 means parallel to the turned
    // first axis.
    expect(Math.abs(x * Math.cos(angle) + y * Math.sin(angle))).toBeCloseTo(1, 4);
    expect(z).toBeCloseTo(0, 4);
  });

  const invariant = (mode: number) =>
    frame(call(library, "computeDTITensorInvariantsWASM", system, 0, { mode }, 0), 0);
  const mean = 0.0007;
  // Distances of the three speeds from their mean: 0.0017, 0.0003 and 0.0001 against 0.0007. The
  // fractional anisotropy comes to about 0.873.
  const spread = Math.hypot(0.001, 0.0004, 0.0006);
  const fractional = Math.sqrt(1.5) * (spread / Math.hypot(0.0017, 0.0003, 0.0001));
  const anisotropies = invariant(0);
  expect(anisotropies[0]).toBeCloseTo(fractional, 3);
  expect(anisotropies[1]).toBeCloseTo(0, 3);
  expect(anisotropies[3]).toBe(0);
  expect(invariant(1)[0]).toBeCloseTo(spread / Math.sqrt(3) / mean, 3);
  expect(invariant(2)[0]).toBeCloseTo(mean, 7);

  const magnitude = { data: Float32Array.of(0.5, 0, 9, 1), dimensions };
  const colours = call(library, "computeDTIColorMapImageWASM", system, 0, magnitude, {}, 0);
  expect(colours.data).toBeInstanceOf(Uint8Array);
  const colour = (i: number) => [0, 1, 2].map((n) => frame(colours, n)[i]);
  // Half of 255 times the direction's components, about 112 and 61.
  expect(colour(0)).toEqual([
    Math.round(127.5 * Math.cos(0.5)),
    Math.round(127.5 * Math.sin(0.5)),
    0,
  ]);
  expect(colour(1)).toEqual([0, 0, 0]);
  // Magnitude 9 takes x to about 3.3 and y to 8.4, so both stop at 255; y's sign is dropped.
  expect(colour(2)).toEqual([255, 255, 0]);
  expect(colour(3)).toEqual([0, 0, 0]);
});

/**
 * Without any z components, the signals say nothing about xz, yz and zz.
 */
const flat = { ...table, data: table.data.map((value, n) => (n % 3 === 2 ? 0 : value)) };
test.each<[string, Input[]]>([
  ["computeDTITensorFitWASM", [series, baseline, 0, flat, {}]],
  [
    "computeDTITensorFitWASM",
    [series, baseline, 0, { ...table, dimensions: [3, directions.length] }, {}],
  ],
  ["computeDTITensorFitWASM", [series, baseline, 0, table, { bvalue: 0 }]],
  ["computeTensorEigenSystemWASM", [series, 0]],
  ["computeDTITensorInvariantsWASM", [series, 0, {}]],
])("%s refuses what doesn't fit", (entry, inputs) => {
  expect(() => call(library, entry, ...inputs, 0)).toThrow();
});
