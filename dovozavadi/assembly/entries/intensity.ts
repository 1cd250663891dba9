/** Filters that change each voxel independently of its neighbours. */
import { CHUNK, Chunks } from "../base/chunks";
import { INT16, fitsFloats } from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { Parameters } from "../base/parameters";
import { RobustRange } from "../base/range";
import { textResult } from "../base/text";

function threshold<T>(input: ImageBlock, output: ImageBlock, options: Parameters): void {
  const low = v128.splat<T>(<T>options.number("low", 50));
  const high = v128.splat<T>(<T>options.number("high", 100));
  const inValue = v128.splat<T>(<T>options.number("invalue", 100));
  const outValue = v128.splat<T>(<T>options.number("outvalue", 0));
  const keepIn = i32x4.splat(options.boolean("replacein", true) ? 0 : -1);
  const keepOut = i32x4.splat(options.boolean("replaceout", false) ? 0 : -1);
  const newIn = v128.andnot(inValue, keepIn);
  const newOut = v128.andnot(outValue, keepOut);
  const source = new Chunks<T>(input);
  const result = new Chunks<T>(output);
  for (let start: u32 = 0; start < input.length; start += CHUNK) {
    const count = min(CHUNK, input.length - start);
    const from = source.read(start, count);
    const to = result.place(start, count);
    const bytes = count * sizeof<T>();
    for (let at: usize = 0; at < bytes; at += 16) {
      const value = v128.load(from + at);
      const inside = v128.and(v128.ge<T>(value, low), v128.le<T>(value, high));
      const ifInside = v128.or(v128.and(value, keepIn), newIn);
      const ifOutside = v128.or(v128.and(value, keepOut), newOut);
      v128.store(to + at, v128.bitselect(ifInside, ifOutside, inside));
    }
    result.write(start, count);
  }
}

export function thresholdImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const output = createLike(input, options.type("datatype", input.type));
  if (fitsFloats(input.type)) threshold<f32>(input, output, options);
  else threshold<f64>(input, output, options);
  return output.address;
}

function shiftScale<T>(input: ImageBlock, output: ImageBlock, options: Parameters): void {
  const shift = v128.splat<T>(<T>options.number("shift", 0));
  const scale = v128.splat<T>(<T>options.number("scale", 1));
  const source = new Chunks<T>(input);
  const result = new Chunks<T>(output);
  for (let start: u32 = 0; start < input.length; start += CHUNK) {
    const count = min(CHUNK, input.length - start);
    const from = source.read(start, count);
    const to = result.place(start, count);
    const bytes = count * sizeof<T>();
    for (let at: usize = 0; at < bytes; at += 16) {
      v128.store(to + at, v128.mul<T>(v128.add<T>(v128.load(from + at), shift), scale));
    }
    result.write(start, count);
  }
}

export function shiftScaleImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const output = createLike(input, options.type("datatype", input.type));
  if (fitsFloats(input.type) && fitsFloats(output.type)) shiftScale<f32>(input, output, options);
  else shiftScale<f64>(input, output, options);
  return output.address;
}

function rangeBetween(input: ImageBlock, options: Parameters): RobustRange {
  return new RobustRange(input, options.number("perlow", 0), options.number("perhigh", 1));
}

/**
 * Finds the `low` and `high` for `normalizeImageWASM`. With them, parts of an image can be
 * normalised one by one, and the result is that of the whole image.
 */
export function findRangeWASM(image: usize, parameters: usize, _debug: i32): usize {
  const range = rangeBetween(new ImageBlock(image), new Parameters(parameters));
  return textResult(`{"low":${range.low},"high":${range.high}}`);
}

export function normalizeImageWASM(image: usize, parameters: usize, debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  let low = options.number("low", NaN);
  let high = options.number("high", NaN);
  if (!(low <= high)) {
    const range = rangeBetween(input, options);
    low = range.low;
    high = range.high;
  }
  if (debug > 0) console.log(`Normalizing from ${low} to ${high}`);
  const width = high - low;
  const scale = width > 0 ? options.number("outmaxvalue", 1024) / width : 0;

  const output = createLike(input, INT16);
  const source = new Chunks<f64>(input);
  const result = new Chunks<f64>(output);
  for (let start: u32 = 0; start < input.length; start += CHUNK) {
    const count = min(CHUNK, input.length - start);
    const from = source.read(start, count);
    const to = result.place(start, count);
    for (let i: u32 = 0; i < count; i++) {
      const above = load<f64>(from + 8 * i) - low;
      store<f64>(to + 8 * i, above > 0 ? min(above, width) * scale : 0);
    }
    result.write(start, count);
  }
  return output.address;
}
