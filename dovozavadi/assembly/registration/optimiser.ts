/** Searches for the lowest point of a smooth function, with few or many unknowns. */
import { allocate, release } from "../base/memory";

export const HILL_CLIMB: i32 = 0;
export const GRADIENT_DESCENT: i32 = 1;
export const CONJUGATE_GRADIENT: i32 = 2;

/**
 * A search ends when its moves, over all unknowns together, are shorter than this share of a voxel.
 */
export const TOLERANCE: f64 = 0.01;

/**
 * How many moves are tried along one direction, as the first one can be much too long. With three,
 * grids stop too early (`head-t1 < head-t2`, bent).
 */
const TRIALS: i32 = 12;

/**
 * A move is accepted when at most this share of the slope along the direction is left. Without this
 * limit, any improvement would be accepted (`ct < head-t1-reshaped`, smaller).
 */
const ENOUGH: f64 = 0.5;

export abstract class Objective {
  constructor(readonly unknowns: i32) {}

  /**
   * The value at a point, which is a line of doubles. If `slopes` is not 0, the slopes are stored
   * there.
   */
  abstract evaluate(point: usize, slopes: usize): f64;
}

/**
 * Moves `point` downhill and returns the value there. The first moves are about `step` long. The
 * search ends after `rounds`, or when its moves are shorter than `tolerance`.
 */
export function minimise(
  method: i32,
  objective: Objective,
  point: usize,
  step: f64,
  rounds: i32,
  tolerance: f64,
): f64 {
  if (method === HILL_CLIMB) return climb(objective, point, step, rounds, tolerance);
  return descend(objective, point, step, rounds, tolerance, method === CONJUGATE_GRADIENT);
}

/**
 * Tries a step to both sides of every unknown in turn, and moves to the lowest point of a parabola
 * through the values. The steps get shorter with the moves.
 */
function climb(objective: Objective, point: usize, step: f64, rounds: i32, tolerance: f64): f64 {
  let value = objective.evaluate(point, 0);
  for (let round = 0; round < rounds && step >= tolerance; round++) {
    let longest: f64 = 0;
    for (let n = 0; n < objective.unknowns; n++) {
      const at = point + ((<usize>n) << 3);
      const start = load<f64>(at);
      store<f64>(at, start - step);
      const below = objective.evaluate(point, 0);
      store<f64>(at, start + step);
      const above = objective.evaluate(point, 0);
      const bend = below + above - 2 * value;
      const bottom = bend > 0 ? (0.5 * step * (below - above)) / bend : 0;
      let move = below < above ? -step : step;
      let lowest = min(below, above);
      if (Math.abs(bottom) > 0.1 * tolerance && Math.abs(bottom) < step) {
        store<f64>(at, start + bottom);
        const between = objective.evaluate(point, 0);
        if (between < lowest) {
          lowest = between;
          move = bottom;
        }
      }
      if (lowest < value) value = lowest;
      else move = 0;
      store<f64>(at, start + move);
      longest = max(longest, Math.abs(move));
    }
    if (longest < 0.5 * step) step = longest > 0 ? max(2 * longest, 0.1 * step) : 0.5 * step;
  }
  return value;
}

function dot(a: usize, b: usize, count: i32): f64 {
  let sum: f64 = 0;
  for (let i: usize = 0, end: usize = count << 3; i < end; i += 8) {
    sum += load<f64>(a + i) * load<f64>(b + i);
  }
  return sum;
}

/** `to` = `a` + factor · `b`. */
function addScaled(a: usize, factor: f64, b: usize, to: usize, count: i32): void {
  for (let i: usize = 0, end: usize = count << 3; i < end; i += 8) {
    store<f64>(to + i, load<f64>(a + i) + factor * load<f64>(b + i));
  }
}

/**
 * Moves against the slopes. With `conjugate`, directions are chosen so that they keep what earlier
 * moves have gained. The length of a move follows from how the slope along the direction changes.
 */
function descend(
  objective: Objective,
  point: usize,
  step: f64,
  rounds: i32,
  tolerance: f64,
  conjugate: bool,
): f64 {
  const count = objective.unknowns;
  const bytes: usize = count << 3;
  const slopes = allocate(6 * bytes);
  const uphill = slopes + bytes;
  const trial = uphill + bytes;
  const trialSlopes = trial + bytes;
  const best = trialSlopes + bytes;
  const bestSlopes = best + bytes;

  let value = objective.evaluate(point, slopes);
  let square = dot(slopes, slopes, count);
  let keep: f64 = 0;
  let far: f64 = 0;
  let lastRise: f64 = 0;
  memory.fill(uphill, 0, bytes);
  for (let round = 0; round < rounds && square > 0; round++) {
    addScaled(slopes, keep, uphill, uphill, count);
    let rise = dot(slopes, uphill, count);
    if (!(rise > 0)) {
      memory.copy(uphill, slopes, bytes);
      rise = square;
    }
    const length = Math.sqrt(dot(uphill, uphill, count));
    far = round === 0 ? step / length : min((far * lastRise) / rise, (4 * step) / length);
    lastRise = rise;

    const before = value;
    for (let n = 0; n < TRIALS && far * length >= tolerance; n++) {
      addScaled(point, -far, uphill, trial, count);
      const trialValue = objective.evaluate(trial, trialSlopes);
      const rest = dot(trialSlopes, uphill, count);
      const better = trialValue < value;
      if (better) {
        value = trialValue;
        memory.copy(best, trial, 2 * bytes);
        if (Math.abs(rest) < ENOUGH * rise) break;
      } else if (value < before) {
        break;
      }
      // If the slope changes evenly, it vanishes here.
      const factor = rest < rise ? rise / (rise - rest) : Infinity;
      far *= min(max(factor, 0.1), better ? 4 : 0.5);
    }
    if (!(value < before)) break;
    const newSquare = dot(bestSlopes, bestSlopes, count);
    keep = conjugate ? max(0, (newSquare - dot(bestSlopes, slopes, count)) / square) : 0;
    square = newSquare;
    memory.copy(point, best, bytes);
    memory.copy(slopes, bestSlopes, bytes);
  }
  release(slopes);
  return value;
}
