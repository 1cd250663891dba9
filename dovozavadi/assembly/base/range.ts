import { CHUNK, Chunks } from "./chunks";
import { ImageBlock } from "./image";

const BINS: i32 = 256;

/** If a robust range spans fewer bins than this, it is measured again with finer bins. */
const FEW: i32 = 16;

/** The lowest and the highest value of an image, apart from infinite values and NaN. */
export class IntensityRange {
  low: f64 = Infinity;
  high: f64 = -Infinity;

  /** Also leaves out values below `least` or above `most`. */
  constructor(image: ImageBlock, least: f64 = -f64.MAX_VALUE, most: f64 = f64.MAX_VALUE) {
    const chunks = new Chunks<f64>(image);
    for (let start: u32 = 0; start < image.length; start += CHUNK) {
      const count = min(CHUNK, image.length - start);
      const from = chunks.read(start, count);
      for (let i: u32 = 0; i < count; i++) {
        const value = load<f64>(from + 8 * i);
        if (value < this.low && value >= least) this.low = value;
        if (value > this.high && value <= most) this.high = value;
      }
    }
    if (this.low > this.high) this.low = this.high = 0;
  }
}

/**
 * The range of an image's values without its outliers. It runs from where the cumulative histogram
 * passes `lowFraction` to where it passes `highFraction`: each end is the lower edge of the first
 * of 256 bins beyond. Fractions of 0 and 1 give the lowest and the highest value.
 */
export class RobustRange extends IntensityRange {
  /** Width of the bin that begins at `high`. */
  binWidth: f64 = 0;

  constructor(image: ImageBlock, lowFraction: f64, highFraction: f64) {
    super(image);
    const first = min(max(lowFraction, 0), 0.999);
    const last = min(max(highFraction, first + 0.001), 1);
    if (first > 0 || last < 1) this.narrow(image, first, last);
  }

  private narrow(image: ImageBlock, first: f64, last: f64): void {
    let all: f64 = 0;
    while (this.high > this.low) {
      const least = this.low;
      const scale = (BINS - 1) / (this.high - least);
      // The span of 64-bit floats can be too large or too small for a number.
      if (!(scale > 0 && scale < Infinity)) return;
      const upTo = countUpTo(image, least, scale);
      if (all === 0) all = upTo[BINS - 1];
      let low = 0;
      while (low < BINS - 1 && upTo[low] / all <= first) low++;
      let high = low;
      while (high < BINS - 1 && upTo[high] / all <= last) high++;
      if (high - low >= FEW) {
        this.low = least + low / scale;
        if (high < BINS - 1) this.high = least + high / scale;
        this.binWidth = 1 / scale;
        return;
      }
      const from = least + (low - 0.5) / scale;
      const to = least + (high + 1.5) / scale;
      const near = new IntensityRange(image, from, to);
      this.low = near.low;
      this.high = near.high;
    }
  }
}

/** For each bin, how many voxels lie in it or below. */
function countUpTo(image: ImageBlock, least: f64, scale: f64): StaticArray<f64> {
  const counts = new StaticArray<f64>(BINS);
  const chunks = new Chunks<f64>(image);
  for (let start: u32 = 0; start < image.length; start += CHUNK) {
    const count = min(CHUNK, image.length - start);
    const from = chunks.read(start, count);
    for (let i: u32 = 0; i < count; i++) {
      const bin = Math.floor(scale * (load<f64>(from + 8 * i) - least));
      if (bin < BINS && bin > -Infinity) unchecked(counts[<i32>max(bin, 0)]++);
    }
  }
  for (let bin = 1; bin < BINS; bin++) counts[bin] += counts[bin - 1];
  return counts;
}
