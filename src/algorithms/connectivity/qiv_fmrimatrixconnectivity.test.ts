/*
 * Checks the filtering, regression, correlation and region means of time series against stored
 * reference numbers and small cases worked by hand. The series, regressors and weights built at
 * the top have 24 frames each and are shared by the tests, with rows as frames and columns as
 * series. Results that come from floating-point fits are compared within a tolerance, while
 * refused input is recognised by its message. The last tests use small sample images instead of
 * matrices.
 */
import { expect, test, vi } from "vitest";
import expected from "../../../dovozavadi/test/timeseries.json" with { type: "json" };
import { sampleImage } from "../../../test/sampleimage.js";
import {
  checkimages,
  computeCorrelationMatrix,
  createButterworthFilter,
  createdriftregressor,
  legendre,
  regressGlobalSignal,
  regressout,
  rhoToZConversion,
  roimean,
  weightedregressout,
} from "./qiv_fmrimatrixconnectivity.js";

// rhoToZConversion logs when a correlation lies beyond 1.00001, as 1.5 and -1.5 do below.
vi.spyOn(console, "log").mockImplementation(() => {});

const frames = 24;
const rows = (width: number, value: (t: number, n: number) => number) =>
  Array.from({ length: frames }, (_, t) => Array.from({ length: width }, (_, n) => value(t, n)));

/** The series with which the processing library is tested, too. */
const series = rows(
  3,
  (t, n) => 100 + 20 * n + 10 * Math.sin(0.7 * t * (n + 1)) + 3 * Math.cos(2.1 * t + n),
);
const regressors = rows(3, (t, n) => [1, t / frames, Math.sin(0.7 * t)][n]);
/**
 * Frames 2, 7, 12, 17 and 22 have weight 0; the others have 0.5 if even and 1 if odd.
 */
const weights = series.map((_, t) => (t % 5 === 2 ? 0 : 0.5 + 0.5 * (t % 2)));

// The correlation gets a copy of the weights because computeCorrelationMatrix divides them by
// their sum in place, which would change the shared array.
test.each<[string, () => number[][], number[]]>([
  ["low pass", () => createButterworthFilter("low", 0.1, 0.5)(series), expected.lowFromZero],
  ["high pass", () => createButterworthFilter("high", 0.01, 0.5)(series), expected.highFromZero],
  ["regression", () => weightedregressout(series, regressors, weights), expected.regressed],
  ["global signal", () => regressGlobalSignal(series, weights), expected.withoutGlobal],
  ["correlation", () => computeCorrelationMatrix(series, false, [...weights]), expected.correlations], // prettier-ignore
])("%s as by SciPy and NumPy", (_, compute, numbers) => {
  const result = compute().flat();
  // Errors are measured against the largest expected number, so values close to 0 don't need the
  // same relative precision.
  const scale = Math.max(...numbers.map(Math.abs));
  // A result that is too short would pass the loop below, which visits just the values that exist.
  expect(result).toHaveLength(numbers.length);
  result.forEach((value, n) => expect(Math.abs(value - numbers[n]) / scale).toBeLessThan(5e-6));
});

test("a filter starts anew with each series, and bad frames take the next good one's values", () => {
  const filter = createButterworthFilter();
  const impulse = [1, 0, 0, 0];
  expect(filter(impulse)[0]).toBeCloseTo(0.138145, 6);
  // State kept from the first call would make the second result differ.
  expect(filter(impulse)).toEqual(filter(impulse));
  const [a, b] = [[10], [20]];
  // Frames 1 and 2 have weight 0 and take b from frame 3. The last frame has no good one after it
  // and keeps its own value.
  expect(filter([a, a, a, b, a], [1, 0, 0, 1, 0])).toEqual(filter([a, b, b, b, a]));
  expect(() => filter([a, b], [1])).toThrow("Bad array sizes for backfill. Data=2,1 w=1");
  expect(() => createButterworthFilter("low", 0.3, 0.5)).toThrow("0.3 Hz is not between");
});

test("slow drifts are regressed out, and dependent regressors count once", () => {
  expect(createdriftregressor(5, 2)[0]).toEqual([1, -1, 1]);
  // Five frames have their middle at frame 2, so t is 0 there and the second order gives -0.5.
  expect(createdriftregressor(5, 2)[2]).toEqual([1, 0, -0.5]);
  // An order of 0 counts as not given and becomes 3, which makes four columns.
  expect(createdriftregressor(5, 0)[0]).toHaveLength(4);
  // Orders above 6 are clipped to 6, so the last three repeat it; Legendre polynomials are 1 at t
  // = 1.
  const atOne = Array.from({ length: 10 }, (_, order) => legendre(1, order));
  expect(atOne).toEqual(atOne.map(() => 1));

  // A cubic lies within the span of the default orders 0 to 3, so only rounding errors remain.
  const drift = rows(1, (t) => 5 + t - 0.1 * t ** 2 + 0.01 * t ** 3).flat();
  const left = regressout(drift, createdriftregressor(frames));
  expect(Math.max(...left.map(Math.abs))).toBeLessThan(1e-9);
  // Scaled to length 1, both columns are the same, and the pseudoinverse treats them as one
  // direction.
  const twice = rows(2, (t, n) => (n + 1) * Math.sin(t));
  const once = rows(1, (t) => Math.sin(t));
  const difference = regressout(drift, twice).map((value, t) => value - regressout(drift, once)[t]);
  expect(Math.max(...difference.map(Math.abs))).toBeLessThan(1e-9);
  expect(() => regressout(drift, [[1]])).toThrow("Bad array sizes for regressout. Data=24, reg=1,1"); // prettier-ignore
});

test("correlations become z values up to a limit", () => {
  const z = [0, 0.5, 0.99999, 0.9999999, 1.5, -1.5].map(rhoToZConversion);
  // The formula still applies at 0.99999 and gives 6.10303, slightly above the fixed 6.103 used
  // from 0.9999999 on.
  expect(z.map((value) => Number(value.toFixed(5)))).toEqual([0, 0.54931, 6.10303, 6.103, 6.103, -6.103]); // prettier-ignore
  const equal = [2, 2, 2];
  // The second column is constant, so its correlations are 0, even with itself. The weights of 2
  // become 1/3 each in the caller's array.
  const pair = [[1, 0.1], [2, 0.1], [4, 0.1]]; // prettier-ignore
  expect(computeCorrelationMatrix(pair, true, equal)).toEqual([[6.103, 0], [0, 0]]); // prettier-ignore
  expect(equal).toEqual([1 / 3, 1 / 3, 1 / 3]);
});

test("region means take whole parts of labels, and a column for each number", () => {
  const shape = { dimensions: [6, 1, 1, 2], type: "float" as const };
  const images = [
    sampleImage((i, _j, _k, frame) => 10 * i + frame, shape),
    sampleImage((i) => [0, 1, 4, 4.7, -1, 1][i], { dimensions: [6, 1, 1], type: "float" }),
  ] as const;
  const { means, numvoxels } = roimean(...images);
  // Label 1 covers voxels 1 and 5, so its mean is (10 + 50) / 2 = 30. Label 4 also takes 4.7,
  // giving (20 + 30) / 2 = 25. Labels 2 and 3 have no voxels and get 0, while 0 and -1 have no
  // column.
  expect(means).toEqual([[30, 0, 0, 25], [31, 0, 0, 26]]); // prettier-ignore
  expect([...numvoxels]).toEqual([2, 0, 0, 2]);
  const tooHigh = sampleImage((i) => 999.5 + i, { dimensions: [6, 1, 1], type: "float" });
  expect(() => roimean(images[0], tooHigh)).toThrow("(max=1004.5) or min value <-3 ( min=999.5)");
});

test("images on different grids don't go together", () => {
  const image = sampleImage(() => 0);
  expect(checkimages(image, null)).toBe(false);
  // A different number of frames is accepted, as the grid in space is the same.
  expect(
    checkimages(
      image,
      sampleImage(() => 0, { dimensions: [6, 5, 4, 3] }),
    ),
  ).toBe(true);
  for (const [other, reason] of [
    [{ dimensions: [6, 5, 3] }, "dimensions 6,5,4,1,1 vs 6,5,3,1,1"],
    [{ spacing: [1, 1.006, 1.006] }, "spacing 1,1,1,1,1 vs 1,1.006,1.006,1,1"],
  ] as const)
    expect(() =>
      checkimages(
        image,
        sampleImage(() => 0, other as object),
      ),
    ).toThrow(reason);
  const lps = sampleImage(() => 0);
  lps.createImage({ dimensions: [6, 5, 4], orientation: "LPS" });
  expect(() => checkimages(image, lps)).toThrow("different orientations RAS vs LPS");
});
