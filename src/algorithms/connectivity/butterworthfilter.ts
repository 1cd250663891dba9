import * as util from "../../core/qiv_util.js";

/** Frames with a lower weight are bad. */
const leastWeight = 0.01;

/** Replaces each bad frame by the next good one. Bad frames at the end stay. */
function backfill(input: number[][], weights: ArrayLike<number>): number[][] {
  if (weights.length !== input.length)
    throw new Error(
      `Bad array sizes for backfill. Data=${input.length},${input[0]?.length} w=${weights.length}`,
    );
  const filled = [...input];
  let good: number[] | null = null;
  for (let frame = input.length - 1; frame >= 0; frame--) {
    if (weights[frame] >= leastWeight) good = input[frame];
    filled[frame] = good ?? input[frame];
  }
  return filled;
}

/**
 * Filters one series, or several series side by side with a row for each frame. The result has the
 * same shape.
 */
export interface SeriesFilter {
  (input: number[][], weights?: ArrayLike<number> | null): number[][];
  (input: number[], weights?: ArrayLike<number> | null): number[];
}

/**
 * Makes a filter of second order. It runs forwards over each series and begins at rest. With the
 * type "high", frequencies above `frequency` (in hertz) pass, else those below. The sampling rate
 * is one over the repetition time. Numbers that are 0 or missing mean the defaults.
 * @public
 */
export function createButterworthFilter(
  passType = "low",
  frequency = 0,
  sampleRate = 0.6452,
  debug = false,
): SeriesFilter {
  const isHigh = passType === "high";
  const cutoff = frequency || (isHigh ? 0.02 : 0.1);
  const rate = sampleRate || 0.6452;
  const ratio = cutoff / rate;
  if (!(ratio > 0 && ratio < 0.5))
    throw new Error(
      `A cut-off of ${cutoff} Hz is not between 0 and half the sampling rate of ${rate} Hz.`,
    );

  const tangent = Math.tan(Math.PI * ratio);
  const c = isHigh ? tangent : 1 / tangent;
  const sign = isHigh ? -1 : 1;
  const a1 = 1 / (1 + Math.SQRT2 * c + c ** 2);
  const a2 = 2 * sign * a1;
  const a3 = a1;
  const b1 = 2 * sign * (1 - c ** 2) * a1;
  const b2 = (1 - Math.SQRT2 * c + c ** 2) * a1;
  if (debug) {
    const type = isHigh ? "high" : "low";
    const round = (value: number) => util.scaledround(value, 1000);
    console.log(`\n\nCreating Butterworth ${type} filter.`);
    console.log(
      `resonance=${Math.SQRT2} frequency=${cutoff} samplerate=${rate} ratio=${ratio.toFixed(4)} type=${type}`,
    );
    console.log(`c=${round(c)} a=${[a1, a2, a3].map(round)} b=${[b1, b2].map(round)}`);
  }

  function filterSeries(series: ArrayLike<number>): number[] {
    let [x1, x2, y1, y2] = [0, 0, 0, 0];
    return Array.from(series, (x) => {
      const y = a1 * x + a2 * x1 + a3 * x2 - b1 * y1 - b2 * y2;
      [x2, x1, y2, y1] = [x1, x, y1, y];
      return y;
    });
  }

  function filter(input: number[][], weights?: ArrayLike<number> | null): number[][];
  function filter(input: number[], weights?: ArrayLike<number> | null): number[];
  function filter(input: number[][] | number[], weights: ArrayLike<number> | null = null) {
    if (!Array.isArray(input[0])) return filterSeries(input as number[]);
    const rows = weights ? backfill(input as number[][], weights) : (input as number[][]);
    const columns = rows[0].map((_, column) => filterSeries(rows.map((row) => row[column])));
    return rows.map((_, frame) => columns.map((column) => column[frame]));
  }
  return filter;
}
