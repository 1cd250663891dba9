import * as util from "../../core/qiv_util.js";
import type { Vec3 } from "../../core/types.js";

/** The cursor as voxel indices and frame. */
export type Cursor = [i: number, j: number, k: number, frame: number];

/** The parts of an image or overlay that the read-out needs. */
export interface ReadableImage {
  getVoxel(voxel: Cursor): number;
  /** The number of voxels along x, y and z, and of frames. Components count as frames. */
  dimensions: readonly number[];
}

/** The voxel that is nearest to a place. It always lies inside the image. */
export function nearestVoxel(
  positionInMm: readonly number[],
  spacing: readonly number[],
  dimensions: readonly number[],
): Vec3 {
  return [0, 1, 2].map((axis) =>
    util.range(Math.round(positionInMm[axis] / spacing[axis]), 0, dimensions[axis] - 1),
  ) as Vec3;
}

function limitFrame([i, j, k, frame]: Cursor, { dimensions }: ReadableImage): Cursor {
  return [i, j, k, Math.min(frame, dimensions[3] - 1)];
}

function placeText(voxel: Cursor, withFrame: boolean): string {
  return `(${voxel.slice(0, withFrame ? 4 : 3).join(",")})`;
}

/**
 * Writes a value with two decimals. Small values that would become 0, as in maps of diffusion, get two
 * significant digits instead.
 */
function valueText(image: ReadableImage, voxel: Cursor): string {
  const value = image.getVoxel(voxel);
  return String(util.scaledround(value, 100) || Number(value.toPrecision(2)));
}

/**
 * Describes in one line where the cursor is, and the values there. `overlayvoxel` is the voxel of the
 * overlay at this place; null if the overlay doesn't reach it.
 */
export function describeCursor(
  image: ReadableImage,
  cursor: Cursor,
  overlay: ReadableImage | null,
  overlayvoxel: Vec3 | null = null,
): string {
  const voxel = limitFrame(cursor, image);
  const frames = image.dimensions[3];
  const text = ` Img ${placeText(voxel, frames > 1)} =${valueText(image, voxel)}`;
  if (!overlay || !overlayvoxel) return text;

  const over = limitFrame([...overlayvoxel, cursor[3]], overlay);
  const value = valueText(overlay, over);
  const overlayFrames = overlay.dimensions[3];
  if (frames === overlayFrames && over.every((index, axis) => index === voxel[axis])) {
    return `${text}, Ovr:${value}`;
  }
  return `${text}, Ovr: ${placeText(over, frames > 1 || overlayFrames > 1)}=${value}`;
}
