/** Entries that cut and flip images and draw on them. */
import { elementBytes, writeDoubles } from "../base/elements";
import { ImageBlock, createImage, createLike } from "../base/image";
import { allocate } from "../base/memory";
import { Parameters } from "../base/parameters";
import { IntensityRange } from "../base/range";

/** Copies elements that lie `step` elements apart, also backwards, into one line. */
function gather(from: usize, step: i32, to: usize, count: i32, bytes: u32): void {
  if (step === 1) memory.copy(to, from, count * bytes);
  else if (bytes === 1) gatherAs<u8>(from, step, to, count);
  else if (bytes === 2) gatherAs<u16>(from, step, to, count);
  else if (bytes === 4) gatherAs<u32>(from, step, to, count);
  else gatherAs<u64>(from, step, to, count);
}

function gatherAs<T>(from: usize, step: i32, to: usize, count: i32): void {
  for (let i = 0; i < count; i++) {
    store<T>(to + i * sizeof<T>(), load<T>(from));
    from += step * sizeof<T>();
  }
}

/**
 * Extracts one volume.
 * `frame` 0, `component` 0.
 */
export function extractImageFrameWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const index = input.volumeIndex(options.integer("frame", 0), options.integer("component", 0));
  const output = createLike(input, input.type, 1, 1);
  memory.copy(output.data, input.volumeData(index), output.dataBytes);
  return output.address;
}

/**
 * Extracts one slice of a volume. The two remaining axes keep their order.
 * `plane` 2: the axis across the slice; `slice` -1: the middle one; `frame` 0; `component` 0.
 */
export function extractImageSliceWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const plane = options.integer("plane", 2);
  if (plane < 0 || plane > 2) throw new Error("A plane is 0, 1 or 2.");
  const size = input.dimension(plane);
  const wanted = options.integer("slice", -1);
  const slice = wanted === -1 ? size / 2 : max(0, min(wanted, size - 1));

  const across = plane === 0 ? 1 : 0;
  const down = plane === 2 ? 1 : 2;
  const output = createImage(
    input.type,
    input.dimension(across),
    input.dimension(down),
    1,
    1,
    1,
    input.spacing(across),
    input.spacing(down),
    input.spacing(plane),
  );
  const index = input.volumeIndex(options.integer("frame", 0), options.integer("component", 0));
  const bytes = elementBytes(input.type);
  const first = input.volumeData(index) + <usize>slice * stepOf(input, plane) * bytes;
  for (let row = 0; row < output.ny; row++) {
    const from = first + <usize>row * stepOf(input, down) * bytes;
    gather(from, stepOf(input, across), output.at(row * output.nx), output.nx, bytes);
  }
  return output.address;
}

/** How many voxels apart in memory two neighbours on an axis lie. */
function stepOf(image: ImageBlock, axis: i32): i32 {
  if (axis === 0) return 1;
  return axis === 1 ? image.nx : image.nx * image.ny;
}

/** Every n-th index of an axis from a start to an end. Both may lie outside the axis. */
class Span {
  readonly start: i32;
  readonly count: i32;
  /** The first index that lies on the axis, and the first one behind the axis, counted in steps. */
  readonly first: i32;
  readonly end: i32;

  constructor(
    options: Parameters,
    axis: string,
    size: i32,
    readonly step: i32,
  ) {
    this.start = options.integer(axis + "0", 0);
    const end = options.integer(axis + "1", size - 1);
    if (this.step < 1) throw new Error("A step along " + axis + " is less than 1.");
    if (end < this.start) throw new Error("The end along " + axis + " lies before the start.");
    // 64 bits are needed, as the start may lie far below 0.
    const start = <i64>this.start;
    const count = (end - start) / this.step + 1;
    if (count > i32.MAX_VALUE) throw new Error("An image can't have this size.");
    const below = max(0, -start + this.step - 1) / this.step;
    const above = start < size ? (size - 1 - start) / this.step + 1 : 0;
    this.count = <i32>count;
    this.first = <i32>min(count, below);
    this.end = max(this.first, <i32>min(count, above));
  }
}

/**
 * Cuts a box out of the image. The box may reach beyond the image; voxels there are 0.
 * `i0` (0), `i1` (the last index) and `di` (1) are the first index, the last index and the step on
 * the x axis; `j0`, `j1`, `dj` and `k0`, `k1`, `dk` are those on the y and z axes. `t0`, `t1` and
 * `dt` select frames, but only existing ones.
 */
export function cropImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const i = new Span(options, "i", input.nx, options.integer("di", 1));
  const j = new Span(options, "j", input.ny, options.integer("dj", 1));
  const k = new Span(options, "k", input.nz, options.integer("dk", 1));
  const t = new Span(options, "t", input.frames, options.integer("dt", 1));
  const frames = max(1, t.end - t.first);
  const output = createImage(
    input.type,
    i.count,
    j.count,
    k.count,
    frames,
    input.components,
    input.sx * <f32>i.step,
    input.sy * <f32>j.step,
    input.sz * <f32>k.step,
  );
  memory.fill(output.data, 0, output.dataBytes);
  const bytes = elementBytes(input.type);
  for (let volume = 0; volume < output.volumes; volume++) {
    const wanted = t.start + (t.first + (volume % frames)) * t.step;
    const frame = max(0, min(wanted, input.frames - 1));
    const from = input.volumeData(input.volumeIndex(frame, volume / frames));
    for (let z = k.first; z < k.end; z++) {
      for (let y = j.first; y < j.end; y++) {
        const row = (k.start + z * k.step) * input.ny + j.start + y * j.step;
        const first = from + (<usize>row * input.nx + i.start + i.first * i.step) * bytes;
        const to =
          output.volumeData(volume) + ((<usize>z * j.count + y) * i.count + i.first) * bytes;
        gather(first, i.step, to, i.end - i.first, bytes);
      }
    }
  }
  return output.address;
}

/**
 * Flips an image along some of its axes.
 * `flipi`, `flipj`, `flipk` false.
 */
export function flipImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const flipI = options.boolean("flipi", false);
  const flipJ = options.boolean("flipj", false);
  const flipK = options.boolean("flipk", false);
  const output = createLike(input, input.type);
  const bytes = elementBytes(input.type);
  const nx = input.nx;
  for (let volume = 0; volume < input.volumes; volume++) {
    for (let k = 0; k < input.nz; k++) {
      for (let j = 0; j < input.ny; j++) {
        const y = flipJ ? input.ny - 1 - j : j;
        const z = flipK ? input.nz - 1 - k : k;
        const first = <usize>(z * input.ny + y) * nx + (flipI ? nx - 1 : 0);
        const to = output.volumeData(volume) + <usize>(k * input.ny + j) * nx * bytes;
        gather(input.volumeData(volume) + first * bytes, flipI ? -1 : 1, to, nx, bytes);
      }
    }
  }
  return output.address;
}

/**
 * Sets everything outside a box to 0.
 * The box reaches from `i0`, `j0`, `k0` (0) to `i1`, `j1`, `k1` (the last index), both included.
 */
export function blankImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const i = new Span(options, "i", input.nx, 1);
  const j = new Span(options, "j", input.ny, 1);
  const k = new Span(options, "k", input.nz, 1);
  const output = createLike(input, input.type);
  memory.fill(output.data, 0, output.dataBytes);
  const bytes = elementBytes(input.type);
  for (let volume = 0; volume < input.volumes; volume++) {
    for (let z = k.start + k.first; z < k.start + k.end; z++) {
      for (let y = j.start + j.first; y < j.start + j.end; y++) {
        const row = <usize>(z * input.ny + y) * input.nx + i.start + i.first;
        const from = input.volumeData(volume) + row * bytes;
        memory.copy(output.volumeData(volume) + row * bytes, from, (i.end - i.first) * bytes);
      }
    }
  }
  return output.address;
}

/**
 * Draws grid lines into the image, which show in slices of any direction.
 * `gap` 8: voxels from line to line; `value` 2: the lines' brightness, relative to the brightest
 * voxel.
 */
export function addGridToImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const gap = options.integer("gap", 8);
  if (gap < 1) throw new Error("Grid lines need a gap of at least one voxel.");
  const output = createLike(input, input.type);
  memory.copy(output.data, input.data, input.dataBytes);

  const intensity = options.number("value", 2) * new IntensityRange(input).high;
  const bytes = elementBytes(input.type);
  const line = allocate(8 * input.nx);
  const drawn = allocate(bytes * input.nx);
  for (let i = 0; i < input.nx; i++) store<f64>(line + 8 * i, intensity);
  writeDoubles(input.type, line, drawn, input.nx);

  for (let row = 0; row < input.ny * input.nz * input.volumes; row++) {
    const to = output.at(row * input.nx);
    const j = row % input.ny;
    const k = (row / input.ny) % input.nz;
    if (isOnLine(j, input.ny, gap) || isOnLine(k, input.nz, gap)) {
      memory.copy(to, drawn, bytes * input.nx);
    } else if (input.nx > 1) {
      for (let i = gap / 2; i < input.nx; i += gap) memory.copy(to + i * bytes, drawn, bytes);
    }
  }
  return output.address;
}

/**
 * Whether a grid line passes through an index. The first line stands half a gap from the border.
 * Single slices are never covered by one.
 */
function isOnLine(index: i32, size: i32, gap: i32): bool {
  return size > 1 && index % gap === gap / 2;
}
