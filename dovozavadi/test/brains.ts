/** Pairs of brains whose transformation is known, for tests and benchmarks of registration. */
import { resolve } from "node:path";
import { release_memory } from "../../src/core/qiv_wasmutils.js";
import type { QivWebBaseTransformation } from "../../src/dataobjects/qivweb_basetransformation.js";
import { QivWebGridTransformation } from "../../src/dataobjects/qivweb_gridtransformation.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import { QivWebLinearTransformation } from "../../src/dataobjects/qivweb_lineartransformation.js";
import type { LoadedLibrary } from "../loader.js";
import { call, callForNumber, type Input, type Values } from "./library.js";

export interface Brain extends Values {
  data: Float32Array;
  dimensions: number[];
  spacing: number[];
}
export type Point = [number, number, number];
type Mapping = (point: Point) => Point;

const images = resolve(import.meta.dirname, "../../src/images");

export async function readBrain(name: string): Promise<Brain> {
  const image = new QivWebImage();
  await image.load(resolve(images, name));
  return {
    data: Float32Array.from(image.voxels),
    dimensions: image.getDimensions().slice(0, 3),
    spacing: image.getSpacing().slice(0, 3),
  };
}

/** Numbers between 0 and 1, the same in every run. */
export function randomNumbers(): () => number {
  let state = 1;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return (state + 0.5) / 2 ** 32;
  };
}

/** Adds smooth shading of up to 20 % either way, and noise as a share of the brightest voxel. */
export function worsen(
  { data, dimensions, spacing }: Brain,
  { noise = 0.02, shading = 0.2 } = {},
): Brain {
  const random = randomNumbers();
  const sigma = noise * data.reduce((most, value) => Math.max(most, value), 0);
  const [nx, ny, nz] = dimensions;
  const worse = Float32Array.from(data, (value, n) => {
    const x = (2 * (n % nx)) / nx - 1;
    const y = (2 * (Math.floor(n / nx) % ny)) / ny - 1;
    const z = (2 * Math.floor(n / (nx * ny))) / nz - 1;
    const wave = Math.sin(2.1 * x + 0.5) * Math.cos(1.7 * y - 0.3) * Math.cos(1.3 * z + 0.4);
    const normal = Math.sqrt(-2 * Math.log(random())) * Math.cos(2 * Math.PI * random());
    return value * (1 + shading * wave) + sigma * normal;
  });
  return { data: worse, dimensions, spacing };
}

/** Makes a linear transformation that acts about the brain's centre. Scales are factors. */
export function aboutCentre({ dimensions, spacing }: Brain, parameters: number[]) {
  const transformation = new QivWebLinearTransformation(3);
  transformation.setShifts(dimensions, spacing, dimensions, spacing);
  transformation.setParameterVector(parameters);
  return transformation;
}

/** Makes a grid with smooth displacements of up to 8 mm. */
export function bend({ dimensions, spacing }: Brain): QivWebGridTransformation {
  const step = 40;
  const sizes = dimensions.map((size, axis) => Math.ceil((size * spacing[axis]) / step) + 3);
  const grid = new QivWebGridTransformation(sizes, [step, step, step], [-step, -step, -step]);
  const random = randomNumbers();
  const field = grid.getDisplacementField();
  for (let n = 0; n < field.length; n++) field[n] = 2 * random() - 1;
  const centre: Point = [0, 0, 0];
  let longest = 0;
  for (let x = 0; x < dimensions[0] * spacing[0]; x += 10)
    for (let y = 0; y < dimensions[1] * spacing[1]; y += 10)
      for (let z = 0; z < dimensions[2] * spacing[2]; z += 10) {
        grid.computeDisplacement([x, y, z], centre);
        longest = Math.max(longest, Math.hypot(...centre));
      }
  for (let n = 0; n < field.length; n++) field[n] *= 8 / longest;
  return grid;
}

/** Calls `use` with transformations as blocks, and releases them afterwards. */
export function withBlocks<Result>(
  library: LoadedLibrary,
  transformations: QivWebBaseTransformation[],
  use: (...blocks: number[]) => Result,
): Result {
  const blocks = transformations.map((transformation) => transformation.serializeWasm(library));
  try {
    return use(...blocks);
  } finally {
    for (const block of blocks) release_memory(library, block);
  }
}

/** Reslices a brain with a transformation, on its own grid or that of another image. */
export function resliceBrain(
  library: LoadedLibrary,
  brain: Brain,
  transformation: QivWebBaseTransformation,
  interpolation = 3,
  { dimensions, spacing } = brain,
): Brain {
  const result = withBlocks(library, [transformation], (block) =>
    call(library, "resliceImageWASM", brain, block, { dimensions, spacing, interpolation }, 0),
  );
  return { data: Float32Array.from(result.data), dimensions, spacing };
}

/** Runs a registration and reads its result into `result`. */
export function register<Result extends QivWebBaseTransformation>(
  library: LoadedLibrary,
  entry: string,
  result: Result,
  ...inputs: Input[]
): Result {
  const address = callForNumber(library, entry, ...inputs, 0);
  if (address === 0) throw new Error(library.failure);
  result.deserializeWasmAndDelete(library, address);
  return result;
}

export function mappingOf(...chain: QivWebBaseTransformation[]): Mapping {
  return (point) => {
    const result: Point = [...point];
    for (const transformation of chain) transformation.transformPoint(result, result);
    return result;
  };
}

/** Some thousand points all over the brain. With `mapping`, points that it takes into the brain. */
export function pointsOf(
  { data, dimensions, spacing }: Brain,
  mapping: Mapping = (point) => point,
): Point[] {
  const isInside = (point: Point) => {
    const [i, j, k] = mapping(point).map((value, axis) => Math.round(value / spacing[axis]));
    return data[i + dimensions[0] * (j + dimensions[1] * k)] > 0;
  };
  const [width, depth, height] = dimensions.map((size, axis) => size * spacing[axis]);
  const points: Point[] = [];
  for (let z = 0; z < height; z += 6)
    for (let y = 0; y < depth; y += 6)
      for (let x = 0; x < width; x += 6) if (isInside([x, y, z])) points.push([x, y, z]);
  return points;
}

/** The mean distance between where two mappings take points, in millimetres. */
export function meanDistance(points: Point[], a: Mapping, b: Mapping): number {
  const distances = points.map((point) => {
    const [to, wanted] = [a(point), b(point)];
    return Math.hypot(...to.map((value, axis) => value - wanted[axis]));
  });
  return distances.reduce((sum, distance) => sum + distance, 0) / points.length;
}

/**
 * How much a mapping changes volumes, at the point where they grow least; 0 or less where it folds.
 */
export function leastVolume(points: Point[], mapping: Mapping): number {
  const volumes = points.map((point) => {
    const sides = [0, 1, 2].map((axis) => {
      const [from, to]: Point[] = [[...point], [...point]];
      from[axis] -= 0.5;
      to[axis] += 0.5;
      const start = mapping(from);
      return mapping(to).map((value, n) => value - start[n]);
    });
    const [[a, b, c], [d, e, f], [g, h, i]] = sides;
    return a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g);
  });
  return Math.min(...volumes);
}

/**
 * For each label of `wanted`, its overlap with `found`: 1 for the same voxels, 0 for none in
 * common.
 */
export function overlaps(wanted: Values, found: Values): Map<number, number> {
  const counts = new Map<number, number[]>();
  const countsOf = (label: number) => counts.get(label) ?? counts.set(label, [0, 0]).get(label)!;
  wanted.data.forEach((label, n) => {
    countsOf(label)[0]++;
    countsOf(found.data[n])[0]++;
    if (label === found.data[n]) countsOf(label)[1]++;
  });
  counts.delete(0);
  return new Map([...counts].map(([label, [all, both]]) => [label, (2 * both) / all]));
}
