import { readElement } from "../base/elements";
import { ImageBlock } from "../base/image";

/** A prime, so that voxels of all rows and columns come to be looked at. */
const SAMPLES: i32 = 30011;

/** As few voxels, at either end, may be no part of what an image shows. */
export const WILD: f64 = 0.001;

/**
 * What lies further outside of a volume's usual intensities than these are wide is no part of what
 * it shows. Smoothing would spread it, and to all other voxels it would leave few bins of a
 * histogram.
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
