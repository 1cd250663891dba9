import { fillGrid } from "./commongrid.js";
import { grow } from "./masks.js";

/** This much around the brain is always kept, in millimetres. */
const margin = 8;

/**
 * Makes a mask that is 100 where a head keeps its voxels. It is 0 at the eyes, nose, mouth and
 * ears, and below them.
 */
export function makeFaceMask(brain: Uint8Array): Uint8Array {
  const safe = grow(brain, margin);
  const isRemoved = fillGrid((x, y, z) => {
    // The plane rises from the neck to the brows.
    const isFace = z < -5 - (85 - y) / 2;
    const isEar = Math.abs(x) > 74 && y > -55 && y < 10 && z < 5;
    return isFace || isEar ? 1 : 0;
  });
  return safe.map((isSafe, place) => (isSafe || !isRemoved[place] ? 100 : 0));
}
