import { CHUNK, Chunks } from "./chunks";
import { ImageBlock } from "./image";

const BINS: i32 = 256;

/** The lowest and highest value of an image; what is no finite number is left out. */
export class IntensityRange {
  low: f64 = Infinity;
  high: f64 = -Infinity;

  constructor(image: ImageBlock) {
    const chunks = new Chunks<f64>(image);
    for (let start: u32 = 0; start < image.length; start += CHUNK) {
      const count = min(CHUNK, image.length - start);
      const from = chunks.read(start, count);
      for (let i: u32 = 0; i < count; i++) {
        const value = load<f64>(from + 8 * i);
        if (value < this.low && value > -Infinity) this.low = value;
        if (value > this.high && value < Infinity) this.high = value;
      }
    }
    if (this.low > this.high) this.low = this.high = 0;
  }
}

/**
 * Where the cumulative histogram of an image's values passes two fractions: the lower edges of the
 * first of 256 bins beyond each. Fractions of 0 and 1 give the lowest and highest value.
 */
export class RobustRange extends IntensityRange {
  constructor(image: ImageBlock, lowFraction: f64, highFraction: f64) {
    super(image);
    const first = min(max(lowFraction, 0), 0.999);
    const last = min(max(highFraction, first + 0.001), 1);
    if (first > 0 || last < 1) this.narrow(image, first, last);
  }

  private narrow(image: ImageBlock, first: f64, last: f64): void {
    const least = this.low;
    const scale = 255 / max(this.high - least, 0.001);
    const counts = countBins(image, least, scale);
    let before: f64 = 0;
    let lowFound = false;
    for (let bin = 0; bin < BINS; bin++) {
      before += counts[bin];
      const fraction = before / <f64>image.length;
      if (!lowFound && fraction > first) {
        this.low = bin / scale + least;
        lowFound = true;
      }
      if (fraction > last) {
        this.high = bin / scale + least;
        return;
      }
    }
  }
}

function countBins(image: ImageBlock, least: f64, scale: f64): StaticArray<u32> {
  const counts = new StaticArray<u32>(BINS);
  const chunks = new Chunks<f64>(image);
  for (let start: u32 = 0; start < image.length; start += CHUNK) {
    const count = min(CHUNK, image.length - start);
    const from = chunks.read(start, count);
    for (let i: u32 = 0; i < count; i++) {
      const bin = Math.floor(scale * (load<f64>(from + 8 * i) - least));
      if (bin >= 0 && bin < BINS) unchecked(counts[<i32>bin]++);
    }
  }
  return counts;
}
