/*
 * Checks the library's image filters, from smoothing and gradients to clusters and the correction
 * of uneven slices. Results are compared with stored references, with numbers worked out by hand,
 * or with a second run under equivalent settings. One small image of scattered integers serves
 * smoothing and clusters and, cut at 10, the mask filters. The library is started once and shared,
 * while each call packs its own input and releases it again.
 */
import { beforeAll, describe, expect, it, test } from "vitest";
import type { VoxelArray } from "../../src/core/types.js";
import type { LoadedLibrary } from "../loader.js";
import { readBrain, worsen } from "./brains.js";
import expected from "./expected.json";
import { call, callForNumber, startLibrary, type Values } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

const dimensions = [9, 7, 5];
const size = 9 * 7 * 5;
/** Numbers without order; the expected results were made from them with SciPy. */
const values = Array.from({ length: size }, (_, n) => ((n * n * 7 + n * 13) % 97) - 20);
const image: Values = { data: Int16Array.from(values), dimensions, spacing: [1, 1, 2] };

function largestDifference(found: ArrayLike<number>, wanted: ArrayLike<number>): number {
  expect(found.length).toBe(wanted.length);
  return Math.max(...Array.from(wanted, (value, n) => Math.abs(value - found[n])));
}

test("smooths with a Gaussian, every volume by itself, edges repeated", () => {
  // With a spacing of 1, 1 and 2 mm these widths equal 2, 1.5 and 1 voxels, which the next call
  // gives directly, so both share one reference.
  const parameters = { sigmas: [2, 1.5, 2], inmm: true, radiusfactor: 2 };
  const { data } = call(library, "gaussianSmoothImageWASM", image, parameters, 0);
  expect(largestDifference(data, expected.smooth)).toBeLessThan(2e-3);

  const series = { data: Int16Array.from([...values, ...values]), dimensions: [9, 7, 5, 1, 2] };
  const voxels = { ...parameters, inmm: false, sigmas: [2, 1.5, 1] };
  const both = call(library, "gaussianSmoothImageWASM", series, voxels, 0);
  expect(largestDifference(both.data.subarray(size), expected.smooth)).toBeLessThan(2e-3);

  const large = { ...image, spacing: [1.2, 1.2, 1.2] };
  // 3 mm at 1.2 mm per voxel are 2.5 voxels, so the two runs have to agree.
  const [millimetres, sameInVoxels] = [3, 2.5].map((sigma) => {
    const wide = { sigmas: [sigma, sigma, sigma], inmm: sigma === 3, radiusfactor: 2 };
    return call(library, "gaussianSmoothImageWASM", large, wide, 0).data;
  });
  expect(largestDifference(millimetres, sameInVoxels)).toBeLessThan(1e-4);

  const unchanged = call(library, "gaussianSmoothImageWASM", image, { sigmas: [0, 0, 0] }, 0);
  expect(largestDifference(unchanged.data, values)).toBe(0);

  const flat = { data: new Float32Array(9).fill(7), dimensions: [3, 3, 1] };
  // The kernel reaches far beyond the 3 by 3 voxels, so repeated edges supply nearly all of it;
  // the weights still have to add up to 1.
  const wide = { sigmas: [1000, 1000, 1000], radiusfactor: 3 };
  const stillFlat = call(library, "gaussianSmoothImageWASM", flat, wide, 0);
  expect(largestDifference(stillFlat.data, flat.data)).toBeLessThan(1e-4);

  // Slices too large to be filtered across in one go.
  const area = 100 * 90;
  const steps = Float32Array.from({ length: 3 * area }, (_, n) => 60 * Math.floor(n / area));
  const across = { sigmas: [0, 0, 1], radiusfactor: 1 };
  const stairs = call(library, "gaussianSmoothImageWASM", { data: steps, dimensions: [100, 90, 3] }, across, 0); // prettier-ignore
  const share = Math.exp(-0.5) / (1 + 2 * Math.exp(-0.5));
  // The weights are e^-0.5, 1 and e^-0.5 over their sum, a share of about 0.274 for each
  // neighbour. With the edges repeated, slices of 0, 60 and 120 become about 16.4, 60 and 103.6.
  const wanted = [60 * share, 60, 120 - 60 * share];
  const smoothed = steps.map((_, n) => wanted[Math.floor(n / area)]);
  expect(largestDifference(stairs.data, smoothed)).toBeLessThan(1e-4);
});

test("gives the slopes of a ramp, per millimetre", () => {
  const spacing = [0.5, 1, 2];
  const ramp = Float32Array.from({ length: 9 ** 3 }, (_, n) => {
    const [i, j, k] = [n % 9, Math.floor(n / 9) % 9, Math.floor(n / 81)];
    // In millimetres the position is 0.5i, j and 2k, so the slopes are 3, 2 and -1.
    return 3 * 0.5 * i + 2 * j - 2 * k;
  });
  const input = { data: ramp, dimensions: [9, 9, 9], spacing };
  const parameters = { sigmas: [0.5, 1, 2], radiusfactor: 2 };
  const slopes = call(library, "gradientImageWASM", input, parameters, 0);
  expect(slopes.dimensions).toEqual([9, 9, 9, 3, 1]);
  // The centre voxel is used because repeated edges flatten the slope near the border. The three
  // slopes lie one volume of 729 voxels apart.
  const middle = 4 + 9 * 4 + 81 * 4;
  [3, 2, -1].forEach((slope, axis) =>
    expect(slopes.data[middle + axis * 729]).toBeCloseTo(slope, 4),
  );
  const slice = { data: Float32Array.of(1, 2, 4, 8), dimensions: [1, 4, 1] };
  const { data } = call(library, "gradientImageWASM", slice, { radiusfactor: 1 }, 0);
  // Each slope is half the difference of the two neighbours, with edges repeated: (2 - 1) / 2, (4
  // - 1) / 2, (8 - 2) / 2 and (8 - 4) / 2. Axes of a single voxel have no slope.
  expect([...data].map((slope) => Math.round(slope * 10) / 10)).toEqual([0, 0, 0, 0, 0.5, 1.5, 3, 2, 0, 0, 0, 0]); // prettier-ignore
  const wide = { sigmas: [1.3, 1.3, 2.7], radiusfactor: 3 };
  const across = call(library, "gradientImageWASM", slice, wide, 0).data;
  expect([...across.slice(0, 4), ...across.slice(8)]).toEqual(Array(8).fill(0));
});

test("normalises between two points of the cumulative histogram", () => {
  const grey = { data: Float32Array.from({ length: 256 }, (_, n) => n), dimensions: [16, 16, 1] };
  const parameters = { perlow: 0.01, perhigh: 0.99, outmaxvalue: 64 };
  const { data } = call(library, "normalizeImageWASM", grey, parameters, 0);
  // 1 % and 99 % of 256 voxels fall near 2.6 and 253.4. Values outside are cut off, and 127 and
  // 128 both round to 32.
  expect([0, 2, 3, 127, 128, 253, 255].map((n) => data[n])).toEqual([0, 0, 0, 32, 32, 64, 64]);

  // Neither a wild voxel nor missing ones move the points, nor does the unit.
  const ramp = Float32Array.from({ length: 4096 }, (_, n) => n);
  const points = (values: Float32Array) => {
    const image = { data: values, dimensions: [16, 16, 16] };
    const quarters = { perlow: 0.25, perhigh: 0.75, outmaxvalue: 64 };
    const result = call(library, "normalizeImageWASM", image, quarters, 0).data;
    // The quarters lie at 1024 and 3072, so 1536 gives (1536 - 1024) / 2048 * 64 = 16. All five
    // places are multiples of 4, which stay numbers when the others become NaN below.
    return [500, 1536, 2048, 2560, 3600].map((n) => result[n]);
  };
  const wanted = [0, 16, 32, 48, 64];
  expect(points(ramp)).toEqual(wanted);
  expect(points(ramp.map((value) => 1e-9 * value))).toEqual(wanted);
  expect(points(ramp.map((value, n) => (n % 4 > 0 ? NaN : value)))).toEqual(wanted);
  // A few thousand equal bins stretched to such a value would press all other voxels into one, and
  // the two points would be lost.
  for (const wild of [1e9, -1e30]) {
    expect(points(ramp.map((value, n) => (n === 99 ? wild : value)))).toEqual(wanted);
  }
  // Both points coincide here, which leaves no range to divide by.
  const constant = { data: new Int16Array(8).fill(-3), dimensions: [2, 2, 2] };
  expect([...call(library, "normalizeImageWASM", constant, {}, 0).data]).toEqual(Array(8).fill(0));
});

describe("thresholds", () => {
  const data = [40, 50, 75, 100, 101, -5, 300];
  const row = (type: typeof Int16Array | typeof Float64Array | typeof Float32Array): Values => ({
    data: type.from(data),
    dimensions: [data.length, 1, 1],
  });
  // Both limits belong to the range: 50 and 100 count as inside, 40 and 101 don't. Flags and types
  // may come as strings, and uchar output cuts -5 to 0 and 300 to 255.
  it.each([
    ["defaults", {}, [40, 100, 100, 100, 101, -5, 300]],
    ["null and -1 as defaults", { low: null, datatype: "-1" }, [40, 100, 100, 100, 101, -5, 300]],
    ["outside to 0", { replacein: false, replaceout: "true" }, [0, 50, 75, 100, 0, 0, 0]],
    ["mask", { replaceout: true, invalue: 1, datatype: "uchar" }, [0, 1, 1, 1, 0, 0, 0]],
    ["clamped", { replacein: false, datatype: "uchar" }, [40, 50, 75, 100, 101, 0, 255]],
  ])("%s", (_name, parameters, wanted) => {
    for (const type of [Int16Array, Float32Array, Float64Array]) {
      const result = call(library, "thresholdImageWASM", row(type), parameters, 0);
      expect([...result.data]).toEqual(wanted);
    }
  });
});

describe("clusters", () => {
  // Gives each voxel the size of its cluster. The background counts as a cluster with label 0,
  // which is why isKept also asks for a label above 0.
  const sizes = (labels: number[]) => labels.map((c) => labels.filter((d) => d === c).length);

  it.each([
    ["faces", 55, true],
    ["corners", 66, false],
  ] as const)("by %s", (name, threshold, oneconnected) => {
    const labels = expected[name];
    const sizeOf = sizes(labels);
    const parameters = { threshold, oneconnected, clustersize: 3 };
    const kept = call(library, "clusterThresholdImageWASM", image, parameters, 0);
    const isKept = (n: number) => labels[n] > 0 && sizeOf[n] >= 3;
    expect([...kept.data]).toEqual(values.map((value, n) => (isKept(n) ? value : 0)));

    const number = (clustersize: number) => {
      const options = { ...parameters, clustersize, outputclusterno: true };
      return [...call(library, "clusterThresholdImageWASM", image, options, 0).data];
    };
    expect(number(1)).toEqual(labels);
    // Numbers close up after small clusters are dropped: were 1, 3 and 4 kept, they would become
    // 1, 2 and 3. Labels not found give -1 + 1 = 0.
    const large = [...new Set(labels.filter((_, n) => isKept(n)))].sort((a, b) => a - b);
    expect(number(3)).toEqual(labels.map((label) => large.indexOf(label) + 1));
  });

  it("counts both signs, each for itself", () => {
    // In the upper row the neighbour of one sign lies across the corner of the other one's.
    const data = Int16Array.of(9, 9, -9, -9, 1, -9, -9, 9, 9, -7);
    const number = (threshold: number, oneconnected: boolean) => {
      const parameters = { threshold, oneconnected, clustersize: 2, outputclusterno: true };
      const map = { data, dimensions: [5, 2, 1] };
      return [...call(library, "clusterThresholdImageWASM", map, parameters, 0).data];
    };
    // A positive threshold tests the size of a value without its sign, yet opposite signs don't
    // join. The -7 passes, but by faces it stands alone and is too small.
    expect(number(7, true)).toEqual([1, 1, 2, 2, 0, 3, 3, 4, 4, 0]);
    // Over corners the pairs of each sign connect across the rows, and -7 joins the -9 diagonally
    // above it.
    expect(number(7, false)).toEqual([1, 1, 2, 2, 0, 2, 2, 1, 1, 2]);
    // A negative threshold takes all values from -7 up as one kind, so 1, -7 and the lower 9s form
    // a single cluster.
    expect(number(-7, true)).toEqual([1, 1, 0, 0, 2, 0, 0, 2, 2, 2]);
  });

  it("widens the type only for numbers that do not fit", () => {
    // Every second voxel is set, so each forms a cluster of its own, and count is also the highest
    // number.
    const dots = (count: number): Values => ({
      data: Uint8Array.from({ length: 2 * count }, (_, n) => (n % 2) * 9),
      dimensions: [2 * count, 1, 1],
    });
    const parameters = { threshold: 9, clustersize: 1, outputclusterno: true };
    const number = (count: number) =>
      call(library, "clusterThresholdImageWASM", dots(count), parameters, 0).data;
    expect(number(255)).toBeInstanceOf(Uint8Array);
    expect(number(256)).toBeInstanceOf(Int16Array);
    expect(number(40000)).toBeInstanceOf(Int32Array);
    expect(number(40000).at(-1)).toBe(40000);
  });

  it("keeps the region of the seed", () => {
    const mask = { data: Uint8Array.from(expected.faces, (c) => (c ? 5 : 0)), dimensions };
    const label = expected.faces.find((c) => c > 1)!;
    const n = expected.faces.lastIndexOf(label);
    const seed = { seedi: n % 9, seedj: Math.floor(n / 9) % 7, seedk: Math.floor(n / 63) };
    const region = call(library, "seedConnectivityWASM", mask, seed, 0);
    expect([...region.data]).toEqual(expected.faces.map((c) => Number(c === label)));
    // Index 9 is one past the row; taken as a flat offset it could land in the next row instead of
    // outside.
    const outside = { ...seed, seedi: 9 };
    expect(callForNumber(library, "seedConnectivityWASM", mask, outside, 0)).toBe(0);
  });
});

test("filters masks over boxes", () => {
  const mask = { data: Uint8Array.from(values, (value) => (value > 10 ? 3 : 0)), dimensions };
  for (const operation of ["dilate", "erode", "median"] as const) {
    const run = (parameters: object) =>
      call(library, "morphologyOperationWASM", mask, { operation, ...parameters }, 0).data.join("");
    expect(run({})).toBe(expected[`${operation}13d`]);
    expect(run({ radius: 2, do3d: false })).toBe(expected[`${operation}22d`]);
  }
});

describe("uneven brightness of slices", () => {
  // Two tissues in other shares from slice to slice, with noise.
  const slices = 40;
  // The gains run from 0.9 in slice 0 and 1.122 in slice 1 up to 1.958 in slice 39: a steady rise
  // with a jump between neighbours.
  const gains = Array.from({ length: slices }, (_, k) => (1 + 0.02 * k) * (k % 2 ? 1.1 : 0.9));
  const uneven = new Float32Array(32 * 32 * slices);
  let state = 1;
  for (let n = 0; n < uneven.length; n++) {
    state = (state * 48271) % 2147483647;
    const k = Math.floor(n / 1024);
    const radius = Math.hypot((n % 32) - 16, (Math.floor(n / 32) % 32) - 16);
    // The inner disc grows from radius 6 to 15.75, so the mean of a slice changes with its tissue
    // as well as with its gain and can't stand for the gain alone.
    const tissue = radius < 6 + k / 4 ? 100 : 160;
    uneven[n] = gains[k] * (tissue + 10 * (state / 2147483647 - 0.5));
  }

  it.each([
    ["z", 2, [32, 32, slices]],
    ["all axes", -1, [32, 32, slices]],
  ])("is found and removed along %s", (_name, axis, dimensions) => {
    const input = { data: uneven, dimensions };
    const entry = "sliceBiasFieldCorrectImageWASM";
    const field = call(library, entry, input, { axis, returnbiasfield: true }, 0).data;
    const corrected = call(library, entry, input, { axis }, 0).data;
    expect(
      largestDifference(
        corrected,
        uneven.map((value, n) => value / field[n]),
      ),
    ).toBeLessThan(1e-3);
    // The field is known only up to a common factor, so the ratios are compared with their own
    // mean instead of with 1.
    const ratios = gains.map((gain, k) => field[1024 * k + 500] / gain);
    const mean = ratios.reduce((a, b) => a + b) / slices;
    for (const ratio of ratios) expect(Math.abs(ratio / mean - 1)).toBeLessThan(0.02);
  });

  it("is removed too where it changes slowly within slices, and an even brain stays even", async () => {
    const brain = await readBrain("MNI_T1_2mm_stripped_ras.nii.gz");
    const brightest = brain.data.reduce((most, value) => Math.max(most, value), 0);
    const unevenness = (data: VoxelArray) => {
      // The voxels are chosen on the untouched brain, so the same ones are measured in every
      // image.
      const white = Array.from(data).filter((_, n) => brain.data[n] > 0.8 * brightest);
      const mean = white.reduce((sum, value) => sum + value, 0) / white.length;
      const squares = white.reduce((sum, value) => sum + (value / mean - 1) ** 2, 0);
      // This is the standard deviation over the mean, which a change of overall brightness leaves
      // alone.
      return Math.sqrt(squares / white.length);
    };
    const correct = (input: Values) =>
      call(library, "sliceBiasFieldCorrectImageWASM", input, {}, 0).data;
    const shaded = worsen(brain, { noise: 0, shading: 0.5 });
    expect(unevenness(shaded.data)).toBeGreaterThan(0.18);
    expect(unevenness(correct(shaded))).toBeLessThan(0.065);
    expect(unevenness(correct(brain))).toBeLessThan(0.065);
  });

  it("is removed from few voxels as well as from many", () => {
    const steps = Float32Array.from({ length: 512 }, (_, n) => 100 + 10 * Math.floor(n / 64));
    const input = { data: steps, dimensions: [8, 8, 8] };
    const { data } = call(library, "sliceBiasFieldCorrectImageWASM", input, {}, 0);
    // Uncorrected, the slices run from 100 to 170, a ratio of 1.7.
    expect(Math.max(...data) / Math.min(...data)).toBeLessThan(1.01);
  });
});
