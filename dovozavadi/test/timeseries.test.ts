/** The expected numbers come from SciPy (butter, sosfilt and sosfilt_zi) and NumPy (lstsq and cov). */
import { beforeAll, expect, test } from "vitest";
import type { LoadedLibrary } from "../loader.js";
import { call, startLibrary, type Input } from "./library.js";
import expected from "./timeseries.json" with { type: "json" };

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

const [frames, columns] = [24, 3];
/**
 * Values are stored row by row, with the column changing fastest. With a width of 3, entry 7 is
 * row 2, column 1.
 */
function matrix(width: number, value: (t: number, n: number) => number, height = frames) {
  const data = Float32Array.from({ length: height * width }, (_, i) =>
    value(Math.floor(i / width), i % width),
  );
  return { data, dimensions: [height, width] };
}

const series = matrix(
  columns,
  (t, n) => 100 + 20 * n + 10 * Math.sin(0.7 * t * (n + 1)) + 3 * Math.cos(2.1 * t + n),
);
const regressors = matrix(3, (t, n) => [1, t / frames, Math.sin(0.7 * t)][n]);
/**
 * Frames 2, 7, 12, 17 and 22 get weight 0. Of the others, even frames get 0.5 and odd ones 1.
 */
const weights = { data: matrix(1, (t) => (t % 5 === 2 ? 0 : 0.5 + 0.5 * (t % 2))).data };

/** An image of 3 × 2 voxels that holds each series twice. */
const image = {
  data: matrix(6, (t, n) => series.data[t * columns + (n % columns)]).data,
  dimensions: [columns, 2, 1, frames],
};

const low = { type: "low", cutoff: 0.1, samplerate: 2 };
/**
 * The cut-off is a text here and the rate is spelled differently from `low`, so the library has to
 * read both forms.
 */
const high = { type: "high", cutoff: "0.01", sampleRate: 2 };

test.each<[string, Input[], number[]]>([
  ["butterworthFilterWASM", [series, low], expected.low],
  ["butterworthFilterWASM", [series, high], expected.high],
  ["weightedRegressOutWASM", [series, regressors, weights], expected.regressed],
  ["weightedRegressGlobalSignalWASM", [series, weights], expected.withoutGlobal],
  ["computeCorrelationMatrixWASM", [series, weights, {}], expected.correlations],
])("%s", (entry, inputs, numbers) => {
  const result = call(library, entry, ...inputs, 0);
  expect(result.data.length).toBe(numbers.length);
  // Float32 results are precise in relative terms, so the largest expected number sets the
  // tolerance. If it is 100, errors must stay below 0.0005.
  const scale = Math.max(...numbers.map(Math.abs));
  result.data.forEach((value, n) =>
    expect(Math.abs(Number(value) - numbers[n]) / scale).toBeLessThan(5e-6),
  );
});

test("series far from 0 that have nothing in common look so in their band as well", () => {
  let state = 1;
  const courses = matrix(
    6,
    (_t, n) => {
      // The numbers repeat in each run, which the stored correlations need. The product stays
      // below 2 to the power of 53, so it is exact.
      state = (state * 48271) % 2147483647;
      return 1000 + 10 * n + (20 * state) / 2147483647;
    },
    120,
  );
  // Low pass and then high pass make the band. A filter that started at rest would answer the jump
  // from 0 to about 1000 alike in the six series, and unrelated noise would look correlated.
  const lower = call(library, "butterworthFilterWASM", courses, low, 0);
  const band = call(library, "butterworthFilterWASM", lower, high, 0);
  const correlations = call(library, "computeCorrelationMatrixWASM", band, 0, {}, 0);
  correlations.data.forEach((value, n) => {
    expect(value).toBeCloseTo(expected.bandCorrelations[n], 4);
  });
});

test("a filter that lets everything above 0 hertz pass changes nothing", () => {
  // The 0 has to be used as given. A default cut-off in its place would take away the mean of 100
  // or more.
  const { data } = call(library, "butterworthFilterWASM", series, { type: "high", cutoff: 0 }, 0);
  data.forEach((value, n) => expect(value).toBeCloseTo(series.data[n], 4));
});

test("an image's voxels are filtered like the series of a matrix", () => {
  const filtered = call(library, "butterworthFilterImageWASM", image, low, 0);
  const alone = call(library, "butterworthFilterWASM", series, low, 0);
  expect(filtered.dimensions).toEqual([...image.dimensions, 1]);
  filtered.data.forEach((value, i) => {
    // Six voxels make a frame and the three series repeat within it. Entry 10 is frame 1, column
    // 1, so it must equal entry 4 of the matrix.
    expect(value).toBe(alone.data[Math.floor(i / 6) * columns + (i % columns)]);
  });
});

// Both -1 and 9 end in three tasks, the number of regressors. `last` is the factor for the voxel
// outside the mask: 0 if the mask is used, else 1. The text "false" has to switch the mask off,
// although JavaScript counts it as true.
test.each([
  { numtasks: -1, usemask: true, tasks: 3, last: 0 },
  { numtasks: 2, usemask: false, tasks: 2, last: 1 },
  { numtasks: 9, usemask: "false", tasks: 3, last: 1 },
])("a linear model of $numtasks tasks", ({ tasks, last, ...parameters }) => {
  const mask = { data: Uint8Array.of(1, 1, 1, 7, 1, 0), dimensions: [columns, 2, 1] };
  const betas = call(library, "computeGLMWASM", image, mask, regressors, parameters, 0);
  expect(betas.dimensions).toEqual([columns, 2, 1, tasks, 1]);
  betas.data.forEach((value, i) => {
    // The three cases share one table of betas, so asking for fewer tasks shortens the output but
    // must not change the fit.
    const beta = expected.betas[Math.floor(i / 6) * columns + (i % columns)];
    expect(value).toBeCloseTo(i % 6 === 5 ? last * beta : beta, 3);
  });
});

test("a region's mean counts its voxels; numbers without voxels have columns too", () => {
  // 4.7 counts as region 4, not 5, and 0 and -2 belong to no region. Region 1 averages voxels 0
  // and 5, and region 4 voxels 1 and 2.
  const regions = { data: Float32Array.of(1, 4, 4.7, 0, -2, 1), dimensions: [columns, 2, 1] };
  const means = call(library, "computeROIWASM", image, regions, 0);
  expect(means.dimensions).toEqual([frames, 4]);
  const [a, b, c] = series.data.slice(9 * columns);
  const row = [...means.data.slice(9 * 4, 10 * 4)].map(Number);
  [(a + c) / 2, 0, 0, (b + c) / 2].forEach((mean, n) => expect(row[n]).toBeCloseTo(mean, 4));
});

test("correlations as z values; a series that never changes has none", () => {
  // 0.1 has no exact binary form, so rounding may leave the constant column a tiny variance. Its
  // results must still be exactly 0. The first column's correlation with itself is 1, whose z
  // value would be infinite but has to come out finite.
  const pair = { data: Float32Array.of(1, 0.1, 2, 0.1, 4, 0.1, 3, 0.1), dimensions: [4, 2] };
  const result = call(library, "computeCorrelationMatrixWASM", pair, 0, { zscore: "true" }, 0);
  expect([...result.data]).toEqual([Math.fround(6.103), 0, 0, 0]);
});

/** Removes the values in frames of weight 0. */
function withGaps({ data, dimensions }: ReturnType<typeof matrix>) {
  // Entry n lies in frame n / width, rounded down. NaN times 0 is still NaN, so the library has to
  // skip these frames, not just weight them.
  const isLeftOut = (n: number) => weights.data[Math.floor(n / dimensions[1])] === 0;
  return { data: data.map((value, n) => (isLeftOut(n) ? NaN : value)), dimensions };
}

test.each<[string, Input[], Input[]]>([
  [
    "weightedRegressOutWASM",
    [withGaps(series), withGaps(regressors), weights],
    [series, regressors, weights],
  ],
  ["weightedRegressGlobalSignalWASM", [withGaps(series), weights], [series, weights]],
  ["computeCorrelationMatrixWASM", [withGaps(series), weights, {}], [series, weights, {}]],
])("%s takes no notice of frames without weight", (entry, inputs, whole) => {
  expect(call(library, entry, ...inputs, 0).data).toEqual(call(library, entry, ...whole, 0).data);
});

test("regressors that depend on each other explain no more than one of them", () => {
  // The second column is twice the first, so the coefficients aren't unique, but the fitted curve
  // is.
  const twice = matrix(2, (t, n) => (n + 1) * Math.sin(t));
  const once = matrix(1, (t) => Math.sin(t));
  const residual = call(library, "weightedRegressOutWASM", series, twice, 0, 0);
  const wanted = call(library, "weightedRegressOutWASM", series, once, 0, 0);
  residual.data.forEach((value, n) => expect(value).toBeCloseTo(Number(wanted.data[n]), 3));
});

// Gaps are refused here because no weights take those frames out. The other cases have a missing
// or unknown type, a wrong number of frames or voxels, no regressors, NaN weights or weights that
// are all 0.
test.each<[string, Input[]]>([
  ["butterworthFilterWASM", [series, { cutoff: 0.3, samplerate: 2 }]],
  ["butterworthFilterWASM", [series, { type: "band" }]],
  ["weightedRegressOutWASM", [series, 0, 0]],
  ["weightedRegressOutWASM", [series, { data: Float32Array.of(1, 2), dimensions: [2, 1] }, 0]],
  ["weightedRegressOutWASM", [series, withGaps(regressors), 0]],
  ["weightedRegressGlobalSignalWASM", [series, { data: Float32Array.of(1, 2) }]],
  ["weightedRegressGlobalSignalWASM", [series, { data: withGaps(matrix(1, () => 1)).data }]],
  ["weightedRegressGlobalSignalWASM", [withGaps(series), 0]],
  ["computeCorrelationMatrixWASM", [series, { data: new Float32Array(frames) }, {}]],
  ["computeGLMWASM", [image, 0, { data: Float32Array.of(1, 2), dimensions: [2, 1] }, {}]],
  ["computeGLMWASM", [image, 0, withGaps(regressors), {}]],
  ["computeROIWASM", [image, { data: Float32Array.of(1, 2), dimensions: [2, 1, 1] }]],
])("%s refuses what doesn't fit", (entry, inputs) => {
  expect(() => call(library, entry, ...inputs, 0)).toThrow();
});
