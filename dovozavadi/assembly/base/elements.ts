/**
 * Element types, named by their NIfTI-1 codes, and conversion of their elements to floats or
 * doubles and back.
 */

export const UINT8: u32 = 2;
export const INT16: u32 = 4;
export const INT32: u32 = 8;
export const FLOAT32: u32 = 16;
export const FLOAT64: u32 = 64;
export const INT8: u32 = 256;
export const UINT16: u32 = 512;
export const UINT32: u32 = 768;

export function elementBytes(type: u32): u32 {
  switch (type) {
    case UINT8:
    case INT8:
      return 1;
    case INT16:
    case UINT16:
      return 2;
    case INT32:
    case UINT32:
    case FLOAT32:
      return 4;
    case FLOAT64:
      return 8;
    default:
      throw new Error("Unknown element type.");
  }
}

function smallestOf(type: u32): f64 {
  switch (type) {
    case INT8:
      return -128;
    case INT16:
      return -32768;
    case INT32:
      return -2147483648;
    case UINT8:
    case UINT16:
    case UINT32:
      return 0;
    default:
      return -Infinity;
  }
}

export function largestOf(type: u32): f64 {
  switch (type) {
    case UINT8:
      return 255;
    case INT8:
      return 127;
    case INT16:
      return 32767;
    case UINT16:
      return 65535;
    case INT32:
      return 2147483647;
    case UINT32:
      return 4294967295;
    default:
      return Infinity;
  }
}

/** The vector loops take eight elements at a time; plain loops do the rest. */
const LANES: usize = 8;

/** Stores eight floats, given as two vectors. */
function storeEight(low: v128, high: v128, to: usize): void {
  v128.store(to, low);
  v128.store(to, high, 16);
}

function widenBytes(from: usize, to: usize, count: usize): usize {
  const whole = count & ~(LANES - 1);
  for (let i: usize = 0; i < whole; i += LANES) {
    const eight = v128.load8x8_u(from + i);
    storeEight(
      f32x4.convert_i32x4_s(i32x4.extend_low_i16x8_s(eight)),
      f32x4.convert_i32x4_s(i32x4.extend_high_i16x8_s(eight)),
      to + 4 * i,
    );
  }
  return whole;
}

function widenShorts(from: usize, to: usize, count: usize): usize {
  const whole = count & ~(LANES - 1);
  for (let i: usize = 0; i < whole; i += LANES) {
    const eight = v128.load(from + 2 * i);
    storeEight(
      f32x4.convert_i32x4_s(i32x4.extend_low_i16x8_s(eight)),
      f32x4.convert_i32x4_s(i32x4.extend_high_i16x8_s(eight)),
      to + 4 * i,
    );
  }
  return whole;
}

/** Rounds four floats to integers, halves upwards. NaN becomes 0. */
function roundFour(from: usize): v128 {
  return i32x4.trunc_sat_f32x4_s(f32x4.floor(f32x4.add(v128.load(from), f32x4.splat(0.5))));
}

function narrowToBytes(from: usize, to: usize, count: usize): usize {
  const whole = count & ~(LANES - 1);
  for (let i: usize = 0; i < whole; i += LANES) {
    const eight = i16x8.narrow_i32x4_s(roundFour(from + 4 * i), roundFour(from + 4 * i + 16));
    v128.store64_lane(to + i, i8x16.narrow_i16x8_u(eight, eight), 0);
  }
  return whole;
}

function narrowToShorts(from: usize, to: usize, count: usize): usize {
  const whole = count & ~(LANES - 1);
  for (let i: usize = 0; i < whole; i += LANES) {
    const eight = i16x8.narrow_i32x4_s(roundFour(from + 4 * i), roundFour(from + 4 * i + 16));
    v128.store(to + 2 * i, eight);
  }
  return whole;
}

function widen<From, To>(from: usize, to: usize, start: usize, count: usize): void {
  for (let i = start; i < count; i++) {
    store<To>(to + i * sizeof<To>(), <To>load<From>(from + i * sizeof<From>()));
  }
}

/** Rounds halves up and clamps to the range of the type. NaN becomes 0. */
function narrow<From, To>(type: u32, from: usize, to: usize, start: usize, count: usize): void {
  const low = smallestOf(type);
  const high = largestOf(type);
  for (let i = start; i < count; i++) {
    const value = Math.floor(<f64>load<From>(from + i * sizeof<From>()) + 0.5);
    const inside = value === value ? min(max(value, low), high) : 0;
    store<To>(to + i * sizeof<To>(), <To>inside);
  }
}

function readAs<To>(type: u32, from: usize, to: usize, start: usize, count: usize): void {
  switch (type) {
    case UINT8:
      return widen<u8, To>(from, to, start, count);
    case INT8:
      return widen<i8, To>(from, to, start, count);
    case UINT16:
      return widen<u16, To>(from, to, start, count);
    case INT16:
      return widen<i16, To>(from, to, start, count);
    case UINT32:
      return widen<u32, To>(from, to, start, count);
    case INT32:
      return widen<i32, To>(from, to, start, count);
    case FLOAT32:
      return widen<f32, To>(from, to, start, count);
    case FLOAT64:
      return widen<f64, To>(from, to, start, count);
    default:
      throw new Error("Unknown element type.");
  }
}

function writeFrom<From>(type: u32, from: usize, to: usize, start: usize, count: usize): void {
  switch (type) {
    case UINT8:
      return narrow<From, u8>(type, from, to, start, count);
    case INT8:
      return narrow<From, i8>(type, from, to, start, count);
    case UINT16:
      return narrow<From, u16>(type, from, to, start, count);
    case INT16:
      return narrow<From, i16>(type, from, to, start, count);
    case UINT32:
      return narrow<From, u32>(type, from, to, start, count);
    case INT32:
      return narrow<From, i32>(type, from, to, start, count);
    case FLOAT32:
      return widen<From, f32>(from, to, start, count);
    case FLOAT64:
      return widen<From, f64>(from, to, start, count);
    default:
      throw new Error("Unknown element type.");
  }
}

/** Copies eight floats at a time: faster than `memory.copy` for the lengths of image rows. */
function copyFloats(from: usize, to: usize, count: usize): usize {
  const whole = count & ~(LANES - 1);
  for (let i: usize = 0; i < whole; i += LANES) {
    storeEight(v128.load(from + 4 * i), v128.load(from + 4 * i, 16), to + 4 * i);
  }
  return whole;
}

/** Copies `count` elements of a type from the address `from` as 32-bit floats to `to`. */
export function readFloats(type: u32, from: usize, to: usize, count: usize): void {
  let done: usize = 0;
  if (type === FLOAT32) done = copyFloats(from, to, count);
  if (type === UINT8) done = widenBytes(from, to, count);
  if (type === INT16) done = widenShorts(from, to, count);
  readAs<f32>(type, from, to, done, count);
}

/** Copies elements as 64-bit floats, which hold every 32-bit integer exactly. */
export function readDoubles(type: u32, from: usize, to: usize, count: usize): void {
  readAs<f64>(type, from, to, 0, count);
}

/** Stores 32-bit floats as elements of a type; integers are rounded and clamped to their range. */
export function writeFloats(type: u32, from: usize, to: usize, count: usize): void {
  let done: usize = 0;
  if (type === FLOAT32) done = copyFloats(from, to, count);
  if (type === UINT8) done = narrowToBytes(from, to, count);
  if (type === INT16) done = narrowToShorts(from, to, count);
  writeFrom<f32>(type, from, to, done, count);
}

export function writeDoubles(type: u32, from: usize, to: usize, count: usize): void {
  writeFrom<f64>(type, from, to, 0, count);
}

/** Whether 32-bit floats hold every element of a type exactly. */
export function fitsFloats(type: u32): bool {
  return elementBytes(type) < 4 || type === FLOAT32;
}

/** One element as a number. To read many, `readDoubles` is much faster. */
export function readElement(type: u32, data: usize, index: usize): f64 {
  switch (type) {
    case UINT8:
      return load<u8>(data + index);
    case INT8:
      return load<i8>(data + index);
    case UINT16:
      return load<u16>(data + 2 * index);
    case INT16:
      return load<i16>(data + 2 * index);
    case UINT32:
      return load<u32>(data + 4 * index);
    case INT32:
      return load<i32>(data + 4 * index);
    case FLOAT32:
      return load<f32>(data + 4 * index);
    case FLOAT64:
      return load<f64>(data + 8 * index);
    default:
      throw new Error("Unknown element type.");
  }
}
