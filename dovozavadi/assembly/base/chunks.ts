import { FLOAT32, FLOAT64, readDoubles, readFloats, writeDoubles, writeFloats } from "./elements";
import { ImageBlock } from "./image";
import { allocate } from "./memory";

/** How many voxels are handled at once; a multiple of every vector's length. */
export const CHUNK: u32 = 4096;

/**
 * Reads and writes the voxels of an image chunk by chunk, whatever its shape, as numbers of type T
 * (f32 or f64). Voxels of this type are used in place, without a copy. Vectors may reach past the
 * end of a chunk.
 */
export class Chunks<T> {
  private readonly line: usize = allocate(CHUNK * sizeof<T>());
  private readonly isSame: bool;

  constructor(private readonly image: ImageBlock) {
    this.isSame = image.type === (sizeof<T>() === 4 ? FLOAT32 : FLOAT64);
  }

  /** Address of the voxels from an index on. */
  read(start: u32, count: u32): usize {
    const to = this.place(start, count);
    if (to === this.line) {
      if (sizeof<T>() === 4) readFloats(this.image.type, this.image.at(start), to, count);
      else readDoubles(this.image.type, this.image.at(start), to, count);
    }
    return to;
  }

  /** The address at which to put results before `write`. */
  place(start: u32, count: u32): usize {
    return this.isSame && count === CHUNK ? this.image.at(start) : this.line;
  }

  /** Rounds and clamps the results to the image's type. */
  write(start: u32, count: u32): void {
    if (this.place(start, count) !== this.line) return;
    if (sizeof<T>() === 4) writeFloats(this.image.type, this.line, this.image.at(start), count);
    else writeDoubles(this.image.type, this.line, this.image.at(start), count);
  }
}
