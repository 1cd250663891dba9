/*
 * Turns the strips of an uncompressed page into one typed array with the first sample of every
 * pixel. What can't be read is rejected first, and the claimed size is compared with the file's
 * length before memory is allocated. The strips are then copied one after another as raw bytes,
 * whatever the samples mean. Only at the end are the samples of big-endian files swapped, in
 * place.
 */
import type { TiffIfd, TiffSamples } from "./tiffdirectory.js";
import { swapBytes } from "./voxeltypes.js";

function unsupported(what: string, value: unknown): Error {
  return new Error(`Unsupported ${what}: ${value ?? "none"}`);
}

/**
 * The common value of a field that has one value for each sample, as in RGB pages. Fails if they
 * differ.
 */
function onlyValue(what: string, values: number | number[] | undefined): number {
  // A single number and a list are treated alike: 8 and [8, 8, 8] both give 8. A missing field and
  // an empty list leave `first` undefined and fail.
  const [first, ...others] = [values].flat();
  if (first === undefined || others.some((value) => value !== first))
    throw unsupported(what, values);
  return first;
}

function sampleArray(depth: number, format: number): new (length: number) => TiffSamples {
  if (depth === 8) return Uint8Array;
  if (depth === 16) return format === 1 ? Uint16Array : Int16Array;
  if (depth === 32 && format === 3) return Float32Array;
  throw unsupported("bit depth / sample format", `${depth} / ${format}`);
}

function checkCompression(compression: number): void {
  if (compression === 5) {
    throw new Error("Compressed TIFF files can't be read. Please save the image uncompressed.");
  }
  if ([2, 32773].includes(compression)) throw unsupported("Compression", compression);
  if (compression !== 1) throw new Error(`invalid compression: ${compression}`);
}

/** Reads the first sample of every pixel. Pixels outside all strips stay 0. */
export function decodeSamples(page: TiffIfd, file: Uint8Array, littleEndian: boolean): TiffSamples {
  const { orientation, type, width, height, stripOffsets, stripByteCounts } = page;
  if (orientation !== undefined && orientation !== 1) throw unsupported("orientation", orientation);
  if (type !== 1 && type !== 2) throw unsupported("image type", type);
  const depth = onlyValue("bit depth", page.bitsPerSample);
  const Samples = sampleArray(depth, onlyValue("sample format", page.sampleFormat));
  if (page.isTiled) {
    throw new Error("Tiled TIFF files can't be read. Please save the image without tiles.");
  }
  if (!width || !height || !stripOffsets || !stripByteCounts)
    throw new Error("The TIFF page has no size or no strips.");
  if (stripOffsets.length > 0) checkCompression(page.compression);
  // Must come before the allocation, so that a damaged width or height can't ask for far more
  // memory than the file has bytes.
  if (page.size * (depth / 8) > file.length)
    throw new RangeError("The TIFF page is larger than its file.");

  const samples = new Samples(page.size);
  const bytes = new Uint8Array(samples.buffer);
  const sampleBytes = samples.BYTES_PER_ELEMENT;
  const { samplesPerPixel = 1 } = page;
  if (samplesPerPixel < 1 || page.size * samplesPerPixel * sampleBytes > file.length) {
    throw new Error(`The TIFF page can't have ${samplesPerPixel} samples per pixel.`);
  }
  // With three 16-bit samples stored together, a pixel takes 6 bytes, of which the copy skips 4.
  // In separate planes it takes 2, and the loop ends once the first plane has filled the page.
  const interleaved = page.planarConfiguration === 1 ? samplesPerPixel : 1;
  const pixelBytes = sampleBytes * interleaved;
  const pixelsPerStrip = (page.rowsPerStrip || height) * width;

  let done = 0;
  for (const [strip, offset] of stripOffsets.entries()) {
    // The last strip may hold fewer rows: 10 rows at 4 per strip give 4, 4 and 2.
    const pixels = Math.min(pixelsPerStrip, page.size - done);
    if (pixels === 0) break;
    const end = offset + stripByteCounts[strip];
    // A strip without a byte count makes `end` NaN. The negated test rejects that too, because
    // comparisons with NaN are false.
    if (!(end <= file.length && offset + pixels * pixelBytes <= end))
      throw new RangeError(`Strip ${strip + 1} of the TIFF page is cut off.`);
    copySamples(file.subarray(offset, end), bytes.subarray(done * sampleBytes), {
      pixels,
      pixelBytes,
      sampleBytes,
    });
    done += pixels;
  }
  if (!littleEndian) swapBytes(bytes, sampleBytes);
  return samples;
}

function copySamples(
  strip: Uint8Array,
  samples: Uint8Array,
  { pixels, pixelBytes, sampleBytes }: { pixels: number; pixelBytes: number; sampleBytes: number },
): void {
  if (pixelBytes === sampleBytes) {
    samples.set(strip.subarray(0, pixels * pixelBytes));
    return;
  }
  for (let pixel = 0; pixel < pixels; pixel++) {
    for (let byte = 0; byte < sampleBytes; byte++)
      samples[pixel * sampleBytes + byte] = strip[pixel * pixelBytes + byte];
  }
}
