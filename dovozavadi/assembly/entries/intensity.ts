/** Filters that change each voxel by itself, whatever the image's shape. */
import {
  FLOAT32,
  FLOAT64,
  INT16,
  fitsFloats,
  readDoubles,
  readFloats,
  writeDoubles,
  writeFloats,
} from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { allocate } from "../base/memory";
import { Parameters } from "../base/parameters";
import { RobustRange } from "../base/range";

/** Voxels that are converted together; a multiple of every vector's length. */
const CHUNK: u32 = 4096;

/**
 * Address of `count` voxels as T, which is f32 or f64: where they lie, or converted into `line`.
 * Only whole chunks are used in place, since vectors reach past the end of others.
 */
function voxelsAs<T>(image: ImageBlock, start: u32, count: u32, line: usize): usize {
  const from = image.at(start);
  if (isLine<T>(image.type) && count === CHUNK) return from;
  if (sizeof<T>() === 4) readFloats(image.type, from, line, count);
  else readDoubles(image.type, from, line, count);
  return line;
}

function isLine<T>(type: u32): bool {
  return type === (sizeof<T>() === 4 ? FLOAT32 : FLOAT64);
}

/** Where a chunk of results of type T is to be written before `storeVoxels`. */
function placeFor<T>(image: ImageBlock, start: u32, count: u32, line: usize): usize {
  return isLine<T>(image.type) && count === CHUNK ? image.at(start) : line;
}

function storeVoxels<T>(image: ImageBlock, start: u32, count: u32, from: usize): void {
  const to = image.at(start);
  if (from === to) return;
  if (sizeof<T>() === 4) writeFloats(image.type, from, to, count);
  else writeDoubles(image.type, from, to, count);
}

function threshold<T>(input: ImageBlock, output: ImageBlock, options: Parameters): void {
  const low = v128.splat<T>(<T>options.number("low", 50));
  const high = v128.splat<T>(<T>options.number("high", 100));
  const inValue = v128.splat<T>(<T>options.number("invalue", 100));
  const outValue = v128.splat<T>(<T>options.number("outvalue", 0));
  const keepIn = i32x4.splat(options.boolean("replacein", true) ? 0 : -1);
  const keepOut = i32x4.splat(options.boolean("replaceout", false) ? 0 : -1);
  const newIn = v128.andnot(inValue, keepIn);
  const newOut = v128.andnot(outValue, keepOut);
  const line = allocate(CHUNK * sizeof<T>());
  for (let start: u32 = 0; start < input.length; start += CHUNK) {
    const count = min(CHUNK, input.length - start);
    const from = voxelsAs<T>(input, start, count, line);
    const to = placeFor<T>(output, start, count, line);
    const bytes = count * sizeof<T>();
    for (let at: usize = 0; at < bytes; at += 16) {
      const value = v128.load(from + at);
      const inside = v128.and(v128.ge<T>(value, low), v128.le<T>(value, high));
      const ifInside = v128.or(v128.and(value, keepIn), newIn);
      const ifOutside = v128.or(v128.and(value, keepOut), newOut);
      v128.store(to + at, v128.bitselect(ifInside, ifOutside, inside));
    }
    storeVoxels<T>(output, start, count, to);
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
  const line = allocate(CHUNK * sizeof<T>());
  for (let start: u32 = 0; start < input.length; start += CHUNK) {
    const count = min(CHUNK, input.length - start);
    const from = voxelsAs<T>(input, start, count, line);
    const to = placeFor<T>(output, start, count, line);
    const bytes = count * sizeof<T>();
    for (let at: usize = 0; at < bytes; at += 16) {
      v128.store(to + at, v128.mul<T>(v128.add<T>(v128.load(from + at), shift), scale));
    }
    storeVoxels<T>(output, start, count, to);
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

export function normalizeImageWASM(image: usize, parameters: usize, debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const range = new RobustRange(input, options.number("perlow", 0), options.number("perhigh", 1));
  const low = range.low;
  const width = range.high - low;
  const highest = options.number("outmaxvalue", 1024);
  const scale = width > 0 ? highest / width : 0;
  if (debug > 0) console.log(`Normalizing ${range.low} to ${range.high}`);
  const output = createLike(input, INT16);
  const line = allocate(8 * CHUNK);
  for (let start: u32 = 0; start < input.length; start += CHUNK) {
    const count = min(CHUNK, input.length - start);
    readDoubles(input.type, input.at(start), line, count);
    for (let i: u32 = 0; i < count; i++) {
      const above = load<f64>(line + 8 * i) - low;
      store<f64>(line + 8 * i, above > 0 ? min(above, width) * scale : 0);
    }
    writeDoubles(output.type, line, output.at(start), count);
  }
  return output.address;
}
