import { readElement } from "../base/elements";
import { ImageBlock } from "../base/image";

/** How many voxels are looked at. It is a prime, so that they come from all rows and columns. */
const SAMPLES: i32 = 30011;

/** This share of the voxels, at each end of the intensities, may be artefacts. */
export const WILD: f64 = 0.001;

/**
 * The limits beyond which intensities are artefacts: they lie farther outside the usual range than
 * it is wide. Smoothing would spread them, and they would leave few bins of a histogram to all
 * other voxels.
 */
export class Limits {
  low: f32 = -f32.MAX_VALUE;
  high: f32 = f32.MAX_VALUE;

  constructor(image: ImageBlock, volume: i32) {
    const samples = new StaticArray<f32>(min(SAMPLES, image.volume));
    const step = <f64>image.volume / samples.length;
    for (let n = 0; n < samples.length; n++) {
      const value = <f32>readElement(image.type, image.volumeData(volume), <usize>(n * step));
      samples[n] = isFinite(value) ? value : 0;
    }
    samples.sort();
    const wild = <i32>(WILD * samples.length);
    const low = samples[wild];
    const high = samples[samples.length - 1 - wild];
    if (high > low) {
      this.low = low - (high - low);
      this.high = high + (high - low);
    }
  }
}
