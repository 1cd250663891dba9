import type { Vec3 } from "../../core/types.js";
import { areaName, isKnownExactly, type CoordinateLookups } from "./coordinatelookups.js";

export interface ConvertedPoint {
  /** The point's line in the output, without a line break. */
  line: string;
  /** The point in MNI space. Null if it is invalid or lies outside the template. */
  mni: Vec3 | null;
}

export function makeHeader(mni2tal: boolean): string {
  return mni2tal ? "#MNIX,MNIY,MNIZ,BA,TALX,TALY,TALZ" : "#TALX,TALY,TALZ,BA,MNIX,MNIY,MNIZ";
}

/** Converts a point from MNI to Talairach space, or back. Fractions of a millimetre are cut off. */
export function convertPoint(
  lookups: CoordinateLookups,
  coordinates: number[],
  mni2tal: boolean,
): ConvertedPoint {
  // Adding 0 turns −0 into 0.
  const point = coordinates.map((value) => Math.trunc(value) + 0) as Vec3;
  const found = mni2tal ? lookups.toTalairach(point) : lookups.toMNI(point);
  const result = found && isKnownExactly(found) ? found : null;
  const mni = result && (mni2tal ? point : result);
  const area = mni && lookups.areaAt(mni);
  const fields = [...point, areaName(area), ...(result ?? [NaN, NaN, NaN])];
  return { line: fields.join(","), mni };
}
