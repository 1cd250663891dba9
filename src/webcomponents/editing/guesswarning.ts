import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";
import { warnOfGuess } from "../viewer/placewarning.js";

/** Images about which people have been told. */
const announced = new WeakSet<QivWebImage>();

/** Tells people, once for all tools, when their marks come to an image whose place nobody knows. */
export function announceGuess(mapping: VoxelMapping): void {
  const warning = warnOfGuess("Painted regions and landmarks", mapping);
  if (!warning || announced.has(mapping.to)) return;
  announced.add(mapping.to);
  webutil.createAlert(warning, true);
}
