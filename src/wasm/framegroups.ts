import { packStructure, release_memory } from "../core/qiv_wasmutils.js";
import type { LibraryModule } from "../core/types.js";
import { deriveImage } from "../dataobjects/derivedimage.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";

/** A series that takes more than this as 32-bit floats goes through the library in groups. */
const mostBytes = 2 ** 30;

export function isTooLongForOneCall(series: QivWebImage): boolean {
  const [, , , frames, components] = series.getDimensions();
  return frames * components > 1 && 4 * series.voxels.length > mostBytes;
}

/**
 * Lets an entry that treats every volume by itself work on some volumes at a time, and puts its
 * results together. Input and result of a long series would not fit into the library at once.
 */
export function callInGroups(
  library: LibraryModule,
  series: QivWebImage,
  callEntry: (address: number) => QivWebImage,
  bytesAtOnce = mostBytes / 4,
): QivWebImage {
  const { voxels } = series;
  const [x, y, z, frames, components] = series.getDimensions();
  const volume = x * y * z;
  const volumesAtOnce = Math.max(1, Math.floor(bytesAtOnce / (4 * volume)));
  let result: QivWebImage | null = null;
  for (let first = 0; first < frames * components; first += volumesAtOnce) {
    const group = voxels.subarray(first * volume, (first + volumesAtOnce) * volume);
    const dimensions = [x, y, z, group.length / volume];
    const address = packStructure(library, group, dimensions, series.getSpacing());
    let part: QivWebImage;
    try {
      part = callEntry(address);
    } finally {
      release_memory(library, address);
    }
    const size = part.getDimensions();
    result ??= deriveImage(series, {
      type: part.getDataType(),
      dimensions: [size[0], size[1], size[2], frames, components],
      spacing: part.getSpacing(),
    });
    result.voxels.set(part.voxels, first * size[0] * size[1] * size[2]);
  }
  return result!;
}
