/** Long series: no more of them goes into the library's memory than an entry needs at a time. */
import { packStructure, release_memory } from "../core/qiv_wasmutils.js";
import type { LibraryModule } from "../core/types.js";
import { deriveImage } from "../dataobjects/derivedimage.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";

/** Calls an entry on the image at an address. */
type EntryCall = (address: number) => QivWebImage;

/** A series that takes more than this as 32-bit floats goes through the library in groups. */
const mostBytes = 2 ** 30;

function countVolumes(series: QivWebImage): number {
  const [, , , frames, components] = series.getDimensions();
  return frames * components;
}

export function isSeries(image: QivWebImage): boolean {
  return countVolumes(image) > 1;
}

export function isTooLongForOneCall(series: QivWebImage): boolean {
  return isSeries(series) && 4 * series.voxels.length > mostBytes;
}

function callOnVolumes(
  library: LibraryModule,
  series: QivWebImage,
  [first, end]: [first: number, end: number],
  callEntry: EntryCall,
): QivWebImage {
  const volume = series.voxels.length / countVolumes(series);
  const voxels = series.voxels.subarray(first * volume, end * volume);
  const dimensions = [...series.getDimensions().slice(0, 3), voxels.length / volume];
  const address = packStructure(library, voxels, dimensions, series.getSpacing());
  try {
    return callEntry(address);
  } finally {
    release_memory(library, address);
  }
}

/** An index among the parameters, which may also come as a text. */
function indexOf(value: unknown): number {
  return Math.trunc(Number(value)) || 0;
}

/** For entries that work on one volume of a series, which `frame` and `component` name. */
export function callOnOneVolume(
  library: LibraryModule,
  series: QivWebImage,
  { frame, component }: { frame?: unknown; component?: unknown },
  callEntry: EntryCall,
): QivWebImage {
  const [, , , frames, components] = series.getDimensions();
  const named = indexOf(frame) + indexOf(component) * frames;
  const volume = Math.max(0, Math.min(named, frames * components - 1));
  const part = callOnVolumes(library, series, [volume, volume + 1], callEntry);
  const result = deriveImage(series, {
    type: part.getDataType(),
    dimensions: part.getDimensions(),
    spacing: part.getSpacing(),
  });
  result.voxels.set(part.voxels);
  return result;
}

/** Lets an entry work on some volumes after the others, and makes a series of all that it gives. */
function joinResults(
  library: LibraryModule,
  series: QivWebImage,
  stretches: [first: number, end: number][],
  callEntry: EntryCall,
): QivWebImage {
  const components = series.getDimensions()[4];
  const count = stretches.reduce((sum, [first, end]) => sum + end - first, 0);
  let result: QivWebImage | null = null;
  let next = 0;
  for (const [first, end] of stretches) {
    const part = callOnVolumes(library, series, [first, end], callEntry);
    if (!result) {
      const [x, y, z, frames] = part.getDimensions();
      result = deriveImage(series, {
        type: part.getDataType(),
        // Some entries make several frames of each.
        dimensions: [x, y, z, ((frames / (end - first)) * count) / components, components],
        spacing: part.getSpacing(),
      });
    }
    result.voxels.set(part.voxels, next);
    next += part.voxels.length;
  }
  return result!;
}

/**
 * For entries that treat every volume by itself: lets them work on some volumes at a time. Input and
 * result of a long series would not fit into the library at once.
 */
export function callInGroups(
  library: LibraryModule,
  series: QivWebImage,
  callEntry: EntryCall,
  bytesAtOnce = mostBytes / 64,
): QivWebImage {
  const count = countVolumes(series);
  const volumesAtOnce = Math.max(1, Math.floor((bytesAtOnce * count) / (4 * series.voxels.length)));
  const groups: [number, number][] = [];
  for (let first = 0; first < count; first += volumesAtOnce)
    groups.push([first, Math.min(first + volumesAtOnce, count)]);
  return joinResults(library, series, groups, callEntry);
}

/** The parameters that choose frames, beside those of the box that is cut out of each. */
interface CropParameters {
  t0?: unknown;
  t1?: unknown;
  dt?: unknown;
}

/** Crops the volumes of a long series one by one. */
export function cropEachVolume(
  library: LibraryModule,
  series: QivWebImage,
  { t0, t1, dt, ...box }: CropParameters,
  crop: (address: number, parameters: object) => QivWebImage,
): QivWebImage {
  // Which volumes stay shows when the library crops a series of their numbers.
  const numbers = Int32Array.from({ length: countVolumes(series) }, (_, volume) => volume);
  const address = packStructure(library, numbers, [1, 1, 1, ...series.getDimensions().slice(3)]);
  try {
    const left = [...crop(address, { t0, t1, dt }).voxels];
    const stretches = left.map((volume): [number, number] => [volume, volume + 1]);
    return joinResults(library, series, stretches, (volume) => crop(volume, box));
  } finally {
    release_memory(library, address);
  }
}
