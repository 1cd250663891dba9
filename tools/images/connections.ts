/** Makes up connections between parcels that resemble those of a resting brain. */
import type { Parcel } from "./parcels.js";

const defaultMode = 5;
const dorsalAttention = 12;

/**
 * The distance between two parcels in millimetres, with one half of the brain folded onto the
 * other.
 */
function foldedDistance(a: Parcel, b: Parcel): number {
  const [x, y, z] = a.centre.map((value, axis) =>
    axis === 0 ? Math.abs(value) - Math.abs(b.centre[0]) : value - b.centre[axis],
  );
  return Math.hypot(x, y, z);
}

/** Connects each parcel with the nearest suitable ones, in both directions. */
function connect(
  parcels: Parcel[],
  rules: { count: number; suits: (a: Parcel, b: Parcel) => boolean }[],
): boolean[][] {
  const matrix = parcels.map(() => parcels.map(() => false));
  for (const { count, suits } of rules) {
    parcels.forEach((parcel, row) => {
      const partners = parcels
        .map((other, column) => ({ other, column }))
        .filter(({ other }) => other !== parcel && suits(parcel, other))
        .toSorted((a, b) => foldedDistance(parcel, a.other) - foldedDistance(parcel, b.other));
      for (const { column } of partners.slice(0, count)) {
        matrix[row][column] = true;
        matrix[column][row] = true;
      }
    });
  }
  return matrix;
}

function toText(matrix: boolean[][]): string {
  const rows = matrix.map((row) => row.map((is) => (is ? "1" : "0") + ".0000000e+00").join(" "));
  return rows.join("\n") + "\n";
}

/** Connects neighbours within a network, and its parts in different lobes. */
export function makePositiveMatrix(parcels: Parcel[]): string {
  const isSameNetwork = (a: Parcel, b: Parcel) => a.codes[2] === b.codes[2];
  const lobes = new Set(parcels.map(({ codes }) => codes[0]));
  return toText(
    connect(parcels, [
      { count: 4, suits: isSameNetwork },
      ...[...lobes].map((lobe) => ({
        count: 1,
        suits: (a: Parcel, b: Parcel) => isSameNetwork(a, b) && b.codes[0] === lobe,
      })),
    ]),
  );
}

/**
 * Connects the attention network with the default mode network, which rests while the other works.
 */
export function makeNegativeMatrix(parcels: Parcel[]): string {
  const suits = (a: Parcel, b: Parcel) =>
    a.codes[2] === dorsalAttention && b.codes[2] === defaultMode;
  return toText(connect(parcels, [{ count: 12, suits }]));
}
