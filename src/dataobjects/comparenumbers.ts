import type { ComparisonResult } from "../core/types.js";

/**
 * Compares two lists by their largest difference ("maxabs"), or by the root of the sum of the
 * squared differences.
 */
export function compareNumbers(
  ours: ArrayLike<number>,
  theirs: ArrayLike<number>,
  method: string,
  threshold: number,
): ComparisonResult {
  const metric = method === "maxabs" ? "maxabs" : "ssd";
  if (ours.length !== theirs.length) return { testresult: false, value: null, metric };
  let largest = 0;
  let squares = 0;
  for (let i = 0; i < ours.length; i++) {
    const difference = Math.abs(ours[i] - theirs[i]);
    largest = Math.max(largest, difference);
    squares += difference * difference;
  }
  const value = metric === "maxabs" ? largest : Math.sqrt(squares);
  return { testresult: value < threshold, value, metric };
}
