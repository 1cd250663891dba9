/**
 * Passes long series to the library in parts, so that its memory holds only as much as an entry
 * needs at a time.
 */
import {
  blockHeadBytes,
  get_array_view,
  imageHeaderBytes,
  packStructure,
  release_memory,
  unpackStructure,
} from "../core/qiv_wasmutils.js";
import type { Dimensions, LibraryModule, VoxelArray } from "../core/types.js";
import { findVoxelType } from "../core/voxeltypes.js";
import { deriveImage } from "../dataobjects/derivedimage.js";
import type { QivWebImage, Spacing } from "../dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";

/** Calls an entry on the image at an address. */
type EntryCall<Result = QivWebImage> = (address: number) => Result;

/**
 * The largest part of a series that is passed at once, in bytes as 32-bit floats. Larger parts
 * would only take more memory, smaller ones more calls.
 */
const groupBytes = 2 ** 24;

function countVolumes(series: QivWebImage): number {
  const [, , , frames, components] = series.getDimensions();
  return frames * components;
}

export function isSeries(image: QivWebImage): boolean {
  return countVolumes(image) > 1;
}

export function isTooLongForOneCall(series: QivWebImage): boolean {
  return isSeries(series) && 4 * series.voxels.length > groupBytes;
}

/** Calls an entry with voxels, which are in the library's memory only during the call. */
function callOnVoxels<Result>(
  library: LibraryModule,
  voxels: VoxelArray,
  dimensions: number[],
  spacing: number[],
  callEntry: EntryCall<Result>,
): Result {
  const address = packStructure(library, voxels, dimensions, spacing);
  try {
    return callEntry(address);
  } finally {
    release_memory(library, address);
  }
}

type Stretch = [first: number, end: number];

function callOnVolumes<Result>(
  library: LibraryModule,
  series: QivWebImage,
  [first, end]: Stretch,
  callEntry: EntryCall<Result>,
): Result {
  const volume = series.voxels.length / countVolumes(series);
  const voxels = series.voxels.subarray(first * volume, end * volume);
  const dimensions = [...series.getDimensions().slice(0, 3), end - first];
  return callOnVoxels(library, voxels, dimensions, series.getSpacing(), callEntry);
}

/** Reads an index from the parameters, where it may also be a text. */
function indexOf(value: unknown): number {
  return Math.trunc(Number(value)) || 0;
}

/** Calls an entry that uses only one volume of a series, which `frame` and `component` select. */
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

/** Splits `count` items of `voxels` voxels each into stretches of at most `bytesAtOnce` bytes. */
function stretchesOf(count: number, voxels: number, bytesAtOnce: number): Stretch[] {
  const atOnce = Math.max(1, Math.floor(bytesAtOnce / (4 * voxels)));
  const stretches: Stretch[] = [];
  for (let first = 0; first < count; first += atOnce)
    stretches.push([first, Math.min(first + atOnce, count)]);
  return stretches;
}

/** The part of a result that `joinResults` uses. */
type Part = Pick<QivWebImage, "getDataType" | "getDimensions" | "getSpacing" | "voxels">;

/** Gives `use` access to an image in the library's memory, and frees the image afterwards. */
function lendBlock(library: LibraryModule, address: number, use: (part: Part) => void): void {
  try {
    const { datatype, dimensions, spacing, numvox } = unpackStructure(library, address, true);
    const type = findVoxelType(datatype!)!;
    const start = address + blockHeadBytes + imageHeaderBytes;
    use({
      getDataType: () => type.name,
      getDimensions: () => dimensions as Dimensions,
      getSpacing: () => spacing as Spacing,
      voxels: get_array_view(library, type.array, start, numvox!),
    });
  } finally {
    release_memory(library, address);
  }
}

/**
 * Calls an entry for one stretch of volumes after the other, and joins the results into a series.
 * They are images, or the addresses of their blocks, which saves a copy.
 */
function joinResults(
  library: LibraryModule,
  series: QivWebImage,
  stretches: Stretch[],
  callEntry: EntryCall<QivWebImage | number>,
): QivWebImage {
  const components = series.getDimensions()[4];
  const count = stretches.reduce((sum, [first, end]) => sum + end - first, 0);
  let result: QivWebImage | null = null;
  let next = 0;
  const add = (part: Part, volumes: number) => {
    if (!result) {
      const [x, y, z, frames] = part.getDimensions();
      result = deriveImage(series, {
        type: part.getDataType(),
        // Some entries make several frames from each frame.
        dimensions: [x, y, z, ((frames / volumes) * count) / components, components],
        spacing: part.getSpacing(),
      });
    }
    result.voxels.set(part.voxels, next);
    next += part.voxels.length;
  };
  for (const [first, end] of stretches) {
    const part = callOnVolumes(library, series, [first, end], callEntry);
    if (typeof part === "number") lendBlock(library, part, (lent) => add(lent, end - first));
    else add(part, end - first);
  }
  return result!;
}

/**
 * Calls an entry that treats every volume independently, with some volumes at a time. The input and
 * the result of a long series would not fit into the library together.
 */
export function callInGroups(
  library: LibraryModule,
  series: QivWebImage,
  callEntry: EntryCall<QivWebImage | number>,
  bytesAtOnce = groupBytes,
): QivWebImage {
  const count = countVolumes(series);
  const groups = stretchesOf(count, series.voxels.length / count, bytesAtOnce);
  return joinResults(library, series, groups, callEntry);
}

/** Calls an entry that gives a row of numbers for each frame, with some frames at a time. */
export function callForRows(
  library: LibraryModule,
  series: QivWebImage,
  callEntry: EntryCall<QivWebMatrix>,
  bytesAtOnce = groupBytes,
): QivWebMatrix {
  const [x, y, z, frames] = series.getDimensions();
  const parts = stretchesOf(frames, x * y * z, bytesAtOnce).map((stretch) =>
    callOnVolumes(library, series, stretch, callEntry),
  );
  const [, columns] = parts[0].getDimensions();
  const joined = new QivWebMatrix();
  joined.allocate(frames, columns);
  let next = 0;
  for (const { data } of parts) {
    joined.data.set(data, next);
    next += data.length;
  }
  return joined;
}

/**
 * Calls an entry that treats each voxel independently over time, with some voxels at a time. It
 * gets all their frames, and the same voxels of a mask.
 */
export function callOnSomeVoxels(
  library: LibraryModule,
  series: QivWebImage,
  mask: QivWebImage | 0,
  callEntry: (series: number, mask: number) => QivWebImage,
  bytesAtOnce = groupBytes,
): QivWebImage {
  const [x, y, z, frames, components] = series.getDimensions();
  const volume = x * y * z;
  const volumes = frames * components;
  if (mask && [0, 1, 2].some((axis) => mask.getDimensions()[axis] !== series.getDimensions()[axis]))
    throw new Error("The mask has another size than the image.");
  let result: QivWebImage | null = null;
  for (const [first, end] of stretchesOf(volume, volumes, bytesAtOnce)) {
    const count = end - first;
    const voxels = series.voxels.slice(0, count * volumes);
    for (let n = 0; n < volumes; n++)
      voxels.set(series.voxels.subarray(n * volume + first, n * volume + end), n * count);
    const callWithMask = (address: number) =>
      mask
        ? callOnVoxels(
            library,
            mask.voxels.subarray(first, end),
            [count, 1, 1],
            [1, 1, 1],
            (part) => callEntry(address, part),
          )
        : callEntry(address, 0);
    const size = [count, 1, 1, frames, components];
    const part = callOnVoxels(library, voxels, size, series.getSpacing(), callWithMask);
    const [, , , frameCount, componentCount] = part.getDimensions();
    result ??= deriveImage(series, {
      type: part.getDataType(),
      dimensions: [x, y, z, frameCount, componentCount],
    });
    for (let n = 0; n < frameCount * componentCount; n++)
      result.voxels.set(part.voxels.subarray(n * count, (n + 1) * count), n * volume + first);
  }
  return result!;
}

/** The parameters of a crop that select frames. The others describe the box. */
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
  // The library crops a series of volume numbers first. This shows which volumes are kept.
  const numbers = Int32Array.from({ length: countVolumes(series) }, (_, volume) => volume);
  const address = packStructure(library, numbers, [1, 1, 1, ...series.getDimensions().slice(3)]);
  try {
    const kept = [...crop(address, { t0, t1, dt }).voxels];
    const stretches = kept.map((volume): Stretch => [volume, volume + 1]);
    return joinResults(library, series, stretches, (volume) => crop(volume, box));
  } finally {
    release_memory(library, address);
  }
}
