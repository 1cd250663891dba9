/** Draws images through transformations. */
import { FLOAT32, elementBytes, writeDoubles, writeFloats } from "./elements";
import { ImageBlock } from "./image";
import { cubic, linear, nearest } from "./interpolate";
import { allocate } from "./memory";
import { SampleLine, SourceVolume } from "./sampling";
import { Transformation, VoxelMap } from "./transform";

/** Memory for the places of a series' voxels. They are found once and used for all volumes. */
const PLACES_BYTES: i32 = 1 << 28;

/**
 * Height of a band of rows. A band is done in all slices before the next one begins, so that the
 * source stays in the cache.
 */
const BAND: i32 = 32;

/**
 * Reslices every volume of `input` into `output`, whose voxels `map` leads to their places. These
 * places are the same for all volumes of a series, so they are computed once, for many rows at a
 * time.
 */
export function resliceVolumes(
  map: VoxelMap,
  input: ImageBlock,
  output: ImageBlock,
  interpolation: i32,
  outside: f64,
): void {
  const rows = output.ny * output.nz;
  const together = input.volumes > 1 ? max(1, min(rows, PLACES_BYTES / (20 * output.nx))) : 1;
  const places: SampleLine[] = [];
  for (let n = 0; n < together; n++) places.push(new SampleLine(output.nx));
  const source = new SourceVolume(input.type, input.nx, input.ny, input.nz);
  const values = allocate((output.nx + 4) * (source.isDouble ? 8 : 4));
  const isFloat = output.type === FLOAT32 && !source.isDouble;
  const interpolate = interpolation === 0 ? nearest : interpolation === 3 ? cubic : linear;
  if (input.volumes === 1) source.fill(input.data);

  for (let start = 0; start < rows; start += together) {
    const end = min(start + together, rows);
    for (let n = start; n < end; n++) {
      const k = sliceOf(n, output);
      const j = rowOf(n, output);
      if (input.volumes === 1 && j % BAND === 0) map.fetch(j, k, BAND, source);
      map.locate(j, k, source, places[n - start]);
    }
    for (let volume = 0; volume < input.volumes; volume++) {
      if (input.volumes > 1) source.fill(input.volumeData(volume));
      for (let n = start; n < end; n++) {
        const j = rowOf(n, output);
        const row = sliceOf(n, output) * output.ny + j;
        const to = output.volumeData(volume) + <usize>row * output.nx * elementBytes(output.type);
        // Up to three extra values may run over into the next row, which is filled later.
        const isDirect = isFloat && j < output.ny - 1 && output.nx >= 3;
        interpolate(source, places[n - start], isDirect ? to : values, outside);
        if (isDirect) continue;
        if (source.isDouble) writeDoubles(output.type, values, to, output.nx);
        else writeFloats(output.type, values, to, output.nx);
      }
    }
  }
}

/** The number of rows in the band to which the n-th row belongs, in the order of the work. */
function bandHeight(n: i32, image: ImageBlock): i32 {
  const first = (n / (BAND * image.nz)) * BAND;
  return min(BAND, image.ny - first);
}

function sliceOf(n: i32, image: ImageBlock): i32 {
  return (n % (BAND * image.nz)) / bandHeight(n, image);
}

function rowOf(n: i32, image: ImageBlock): i32 {
  const place = n % (BAND * image.nz);
  return (n / (BAND * image.nz)) * BAND + (place % bandHeight(n, image));
}

/** Where the voxels of `output` lie in `input`. */
export function mapBetween(output: ImageBlock, input: ImageBlock, chain: Transformation): VoxelMap {
  return new VoxelMap(
    chain,
    output.nx,
    output.sx,
    output.sy,
    output.sz,
    input.sx,
    input.sy,
    input.sz,
  );
}
