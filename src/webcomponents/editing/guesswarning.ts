import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";
import { warnOfGuess } from "../viewer/placewarning.js";

/** Images for which the warning has been shown. */
const announced = new WeakSet<QivWebImage>();

/**
 * Warns, once for all tools, if painted regions and landmarks go to another image and the headers
 * don't tell how the two images lie to each other.
 */
export function announceGuess(mapping: VoxelMapping): void {
  const warning = warnOfGuess("Painted regions and landmarks", mapping);
  if (!warning || announced.has(mapping.to)) return;
  announced.add(mapping.to);
  webutil.createAlert(warning, true);
}
