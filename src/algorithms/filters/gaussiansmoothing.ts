/** Gaussian filters, one axis after the other. */
import type { VoxelArray } from "../../core/types.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/**
 * Makes a kernel of 2 · `radius` + 1 weights with the sum 1. With a sigma of 0 it changes nothing.
 */
export function generateKernel(sigma: number, radius: number): Float32Array {
  const kernel = Float32Array.from({ length: 2 * radius + 1 }, (_, i) =>
    i === radius ? 1 : Math.exp(-0.5 * ((i - radius) / sigma) ** 2),
  );
  const sum = kernel.reduce((total, weight) => total + weight, 0);
  return kernel.map((weight) => weight / sum);
}

/** How many lines are filtered together at most, so that they fit into the cache. */
const bundleWidth = 256;

/**
 * Filters all lines along an axis. Beyond their ends the last voxel is repeated. `sizes` are the
 * dimensions of the first three axes. Input and output may be the same array.
 */
function oneDConvolution(
  imagedata_in: VoxelArray,
  imagedata_out: VoxelArray,
  sizes: readonly number[],
  kernel: Float32Array,
  axis: 0 | 1 | 2,
): void {
  const radius = (kernel.length - 1) / 2;
  const count = sizes[axis];
  /** The distance in memory from a voxel to the next one on its line. */
  const step = sizes.slice(0, axis).reduce((product, size) => product * size, 1);
  const widest = Math.min(bundleWidth, step);
  /**
   * The voxels of a bundle: the first one of each line, then the second one of each, and so on.
   * Doubles can hold all voxel types.
   */
  const lines = new Float64Array((count + 2 * radius) * widest);
  const filtered = new Float64Array(count * widest);

  for (let start = 0; start < imagedata_in.length; start += count * step) {
    for (let first = 0; first < step; first += widest) {
      const width = Math.min(widest, step - first);
      // A bundle of all lines already has this order in memory, so it is copied in one go.
      const places = width === step ? count : 1;
      const length = places * width;
      for (let place = 0; place < count; place += places) {
        const from = start + first + place * step;
        lines.set(imagedata_in.subarray(from, from + length), (radius + place) * width);
      }
      const end = (radius + count) * width;
      for (let place = 0; place < radius; place++) {
        lines.copyWithin(place * width, radius * width, (radius + 1) * width);
        lines.copyWithin(end + place * width, end - width, end);
      }
      convolve(lines, kernel, width, filtered, count * width);
      for (let place = 0; place < count; place += places) {
        const values = filtered.subarray(place * width, place * width + length);
        imagedata_out.set(values, start + first + place * step);
      }
    }
  }
}

function convolve(
  values: Float64Array,
  kernel: Float32Array,
  step: number,
  result: Float64Array,
  count: number,
): void {
  for (let i = 0; i < count; i++) {
    let sum = 0;
    for (let tap = 0, at = i; tap < kernel.length; tap++, at += step) {
      sum += kernel[tap] * values[at];
    }
    result[i] = sum;
  }
}

/**
 * Smooths every frame of the first component on its own, and gives floats. `sigmas` are the
 * standard deviations along x, y and z, in voxels or with `inmm` in millimetres. The kernels reach
 * `radiusfactor` deviations to each side. `outdata` gets the deviations in voxels.
 */
export function smoothImage(
  input: QivWebImage,
  sigmas: ArrayLike<number> = [1.0, 1.0, 1.0],
  inmm = false,
  radiusfactor = 1.5,
  outdata: { sigmas?: number[] } = {},
): QivWebImage {
  const output = deriveImage(input, { type: "float" });
  const [x, y, z, frames] = input.getDimensions();
  const spacing = input.getSpacing();
  const axes = z > 1 ? ([0, 1, 2] as const) : ([0, 1] as const);
  if (z === 1) console.log("2d smoothing ...");
  outdata.sigmas = [0, 1, 2].map((axis) => (inmm ? sigmas[axis] / spacing[axis] : sigmas[axis]));
  const series = output.voxels.subarray(0, x * y * z * frames);
  let source = input.voxels.subarray(0, series.length);
  for (const axis of axes) {
    const sigma = outdata.sigmas[axis];
    const radius = Math.max(Math.floor(sigma * (radiusfactor || 1.5)), 1);
    oneDConvolution(source, series, [x, y, z], generateKernel(sigma, radius), axis);
    source = series;
  }
  return output;
}
