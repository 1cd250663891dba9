/** Filters with Gaussian kernels. */
import { FLOAT32 } from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { Parameters } from "../base/parameters";
import { Kernel, derivativeKernel, filterVolume, gaussianKernel } from "../base/smooth";

/** A smoothing kernel for each axis, and if wanted a kernel for the slope along it. */
class Kernels {
  readonly smooth: Kernel[] = [];
  /**
   * Stays empty unless the constructor is called with `slopes` true, so only then may it be
   * indexed.
   */
  readonly slope: Kernel[] = [];

  constructor(image: ImageBlock, options: Parameters, slopes: bool) {
    const factor = options.number("radiusfactor", 1.5);
    const inMm = options.boolean("inmm", true);
    for (let axis = 0; axis < 3; axis++) {
      // With `inmm` the sigmas are in millimetres and dividing by the voxel spacing turns them
      // into voxels: a sigma of 6 at a spacing of 2 gives 3. Otherwise the step of 1 leaves them
      // as they are.
      const step: f64 = inMm ? image.spacing(axis) : 1;
      const sigma = options.element("sigmas", axis, 1) / step;
      this.smooth.push(gaussianKernel(sigma, factor));
      if (slopes) this.slope.push(derivativeKernel(sigma, factor, step));
    }
  }
}

/**
 * The sizes and element type come from `from`, so `to` must have room for a volume of the same
 * grid.
 */
function filter(from: ImageBlock, volume: i32, to: usize, x: Kernel, y: Kernel, z: Kernel): void {
  filterVolume(from.type, from.volumeData(volume), to, from.nx, from.ny, from.nz, x, y, z);
}

export function gaussianSmoothImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const smooth = new Kernels(input, new Parameters(parameters), false).smooth;
  // The output holds floats whatever the type of the input, so fractions survive the filtering.
  const output = createLike(input, FLOAT32);
  for (let n = 0; n < input.volumes; n++) {
    filter(input, n, output.volumeData(n), smooth[0], smooth[1], smooth[2]);
  }
  return output.address;
}

/** Gives three frames for each frame of the input: the slopes along x, y and z. */
export function gradientImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const kernels = new Kernels(input, new Parameters(parameters), true);
  const smooth = kernels.smooth;
  const slope = kernels.slope;
  // Input volume n fills output volumes 3n to 3n + 2, so volume 2 goes to 6, 7 and 8.
  const output = createLike(input, FLOAT32, 3 * input.frames);
  for (let n = 0; n < input.volumes; n++) {
    // Each slope uses the derivative kernel along its own axis and plain smoothing along the other
    // two.
    filter(input, n, output.volumeData(3 * n), slope[0], smooth[1], smooth[2]);
    filter(input, n, output.volumeData(3 * n + 1), smooth[0], slope[1], smooth[2]);
    filter(input, n, output.volumeData(3 * n + 2), smooth[0], smooth[1], slope[2]);
  }
  return output.address;
}
