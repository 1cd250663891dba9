/**
 * The brain template of the coordinate converter, in slice indices: x runs from the right side to the
 * left, y from the front to the back, z from below to above. One voxel is a millimetre.
 */
import { mniOfVoxel, templateOrigin, templateSize } from "../core/braintemplate.js";
import type { Plane, Vec3 } from "../core/types.js";

/** Voxels along x, y and z. */
export const DIMENSIONS = templateSize;
const lastVoxel = DIMENSIONS.map((count) => count - 1);

/** Whether the slice indices of x, y and z run against the millimetres. */
export const MNIFLIP = [true, true, false];
/** The slice indices at 0 millimetres. */
export const MNI = templateOrigin.map((zero, axis) =>
  MNIFLIP[axis] ? lastVoxel[axis] - zero : zero,
) as Vec3;
/** The template's ends in millimetres. */
export const MNIMIN = mniOfVoxel([0, 0, 0]);
export const MNIMAX = mniOfVoxel(lastVoxel);

/**
 * The names of Brodmann's areas by their numbers. Numbers from 48 on are parts below the cortex.
 */
export const BRODMANNLABELS: Record<number, string> = {
  1: "PrimSensory (1)",
  4: "PrimMotor (4)",
  5: "SensoryAssoc (5)",
  6: "BA6",
  7: "BA7",
  8: "BA8",
  9: "BA9",
  10: "BA10",
  11: "BA11",
  13: "Insula (13)",
  17: "PrimVisual (17)",
  18: "VisualAssoc (18)",
  19: "BA19",
  20: "BA20",
  21: "BA21",
  22: "BA22",
  23: "BA23",
  24: "BA24",
  25: "BA25",
  30: "BA30",
  31: "BA31",
  32: "BA32",
  34: "BA34",
  36: "Parahip (36)",
  37: "Fusiform (37)",
  38: "BA38",
  39: "BA39",
  40: "BA40",
  41: "PrimAuditory (41)",
  44: "BA44",
  45: "BA45",
  46: "BA46",
  47: "BA47",
  48: "Caudate (48)",
  49: "Putamen (49)",
  50: "Thalamus (50)",
  51: "GlobPal (51)",
  52: "NucAccumb (52)",
  53: "Amygdala (53)",
  54: "Hippocampus (54)",
  55: "Hypothalamus (55)",
};

export const BRODMANINDICES = Object.keys(BRODMANNLABELS).map(Number);

/**
 * The middle of each area, seven numbers a row: the area, then x, y and z on the right and on the
 * left. Here x counts from the left side, and y and z are slice indices.
 */
// prettier-ignore
export const BRODLOCATIONS = [
  1, 131, 117, 119, 50, 117, 119,
  4, 128, 108, 117, 54, 109, 120,
  5, 105, 123, 120, 76, 123, 120,
  6, 118, 91, 123, 62, 92, 124,
  7, 113, 150, 133, 72, 151, 127,
  8, 112, 64, 117, 67, 66, 116,
  9, 125, 51, 103, 51, 56, 109,
  10, 113, 35, 79, 67, 35, 76,
  11, 102, 53, 53, 79, 52, 53,
  13, 134, 86, 72, 48, 86, 71,
  17, 101, 168, 81, 79, 171, 79,
  18, 119, 182, 74, 71, 182, 74,
  19, 134, 165, 77, 45, 165, 83,
  20, 138, 107, 41, 43, 104, 38,
  21, 150, 117, 63, 31, 115, 59,
  22, 144, 109, 73, 33, 110, 73,
  23, 99, 135, 96, 80, 135, 96,
  24, 95, 85, 103, 85, 89, 104,
  25, 97, 73, 58, 85, 73, 59,
  30, 102, 135, 80, 78, 133, 80,
  31, 98, 138, 111, 82, 139, 110,
  32, 96, 57, 88, 85, 51, 92,
  34, 121, 87, 57, 62, 87, 55,
  36, 116, 109, 47, 64, 110, 50,
  37, 137, 141, 58, 43, 142, 60,
  38, 130, 79, 42, 47, 77, 42,
  39, 136, 149, 103, 44, 150, 105,
  40, 141, 123, 106, 37, 122, 105,
  41, 140, 111, 79, 38, 109, 79,
  44, 139, 78, 89, 42, 77, 89,
  45, 136, 64, 79, 43, 63, 78,
  46, 133, 52, 84, 44, 52, 80,
  47, 128, 60, 60, 50, 59, 59,
  48, 104, 77, 83, 79, 77, 82,
  49, 115, 87, 71, 64, 87, 71,
  50, 100, 109, 78, 81, 107, 78,
  51, 109, 90, 70, 70, 90, 70,
  52, 100, 80, 60, 79, 81, 61,
  53, 111, 91, 50, 66, 90, 51,
  54, 118, 112, 58, 61, 109, 57,
  55, 93, 91, 61, 86, 92, 61,
];

/**
 * The index of the slice that is nearest to a place in millimetres. It may lie outside the
 * template.
 */
export function convertMNIToSlice(plane: Plane, value: number): number {
  const distance = Math.round(value);
  return MNIFLIP[plane] ? MNI[plane] - distance : MNI[plane] + distance;
}

export function convertSliceToMNI(plane: Plane, value: number): number {
  const slice = Math.round(value);
  return MNIFLIP[plane] ? MNI[plane] - slice : slice - MNI[plane];
}
