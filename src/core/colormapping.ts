import { f2map, f4map, objectmapcolormap, type RGB } from "./colortables.js";
import type { VoxelArray } from "./types.js";

/**
 * What a mapping function does, for callers that colour whole slices: every value takes one entry
 * of a short palette. A caller can so make a table for 8- and 16-bit voxels once per setting, or
 * call `entryOf` in a loop of its own.
 */
export interface ColorMapping {
  /**
   * Red, green, blue and alpha of one entry after another, from 0 to 255. They may hold fractions:
   * a clamped byte array rounds them as a canvas does. Entry 0 is transparent black.
   */
  readonly palette: Float64Array;
  /** The voxels that decide the colours, when they aren't the displayed image's own. */
  readonly voxels?: VoxelArray;
  entryOf(value: number): number;
}

/**
 * Writes red, green, blue and alpha (0 to 255) of the value at an index of `data` into `color`.
 * With a negative index it colours the first value, whatever `mapping.voxels` says.
 */
export interface ColorMapperFunction {
  (data: ArrayLike<number>, index: number, color: Record<number, number>): void;
  readonly mapping: ColorMapping;
}

function makePalette(colors: readonly (readonly number[])[], opacity: number): Float64Array {
  return Float64Array.from([0, 0, 0, 0, ...colors.flatMap(([r, g, b]) => [r, g, b, opacity])]);
}

function makeMapper(mapping: ColorMapping): ColorMapperFunction {
  const { palette, voxels } = mapping;
  const mapper = (data: ArrayLike<number>, index: number, color: Record<number, number>) => {
    const value = index < 0 ? data[0] : (voxels ?? data)[index];
    const first = 4 * mapping.entryOf(value);
    color[0] = palette[first];
    color[1] = palette[first + 1];
    color[2] = palette[first + 2];
    color[3] = palette[first + 3];
  };
  return Object.assign(mapper, { mapping });
}

function opacityOrFull(opacity: number | null | undefined): number {
  return opacity === null || opacity === undefined || Number.isNaN(opacity) ? 255 : opacity;
}

/** Rounds halves upwards, in a sixth of the time that Math.round takes. */
function nearest(value: number): number {
  return Math.floor(value + 0.5);
}

/** Labels beyond the table use its colours again, without the one of label 1. */
class LabelMapping implements ColorMapping {
  readonly palette: Float64Array;

  constructor(opacity: number) {
    this.palette = makePalette(objectmapcolormap.slice(1, 119), opacity);
  }

  entryOf(value: number): number {
    const label = nearest(value);
    if (label > 0 && label <= 118) return label;
    return label > 118 && label < Infinity ? 2 + ((label - 2) % 117) : 0;
  }
}

/** A linear window: grey levels or shades of one hue, and nothing below it. */
class WindowMapping implements ColorMapping {
  readonly palette: Float64Array;
  private readonly scale: number;

  constructor(
    private readonly low: number,
    high: number,
    hue: RGB,
    opacity: number,
  ) {
    this.scale = 255 / (high - low);
    const shades = Array.from({ length: 256 }, (_, level) => hue.map((part) => part * level));
    this.palette = makePalette(shades, opacity);
  }

  entryOf(value: number): number {
    if (!(value >= this.low)) return 0;
    const level = nearest(this.scale * (value - this.low));
    return level < 255 ? 1 + level : 256;
  }
}

/** Two-sided colours from a lower threshold to an upper one, and nothing between the lower ones. */
class OverlayMapping implements ColorMapping {
  readonly palette: Float64Array;
  private readonly half: number;
  private readonly positive: boolean;
  private readonly negative: boolean;

  constructor(
    private readonly low: number,
    private readonly range: number,
    mode: number,
    colors: readonly RGB[],
    opacity: number,
    readonly voxels?: VoxelArray,
  ) {
    this.positive = mode !== 2;
    this.negative = mode !== 1;
    this.half = colors.length / 2;
    this.palette = makePalette(colors, opacity);
  }

  entryOf(value: number): number {
    if (value > 0 ? !this.positive : value < 0 && !this.negative) return 0;
    const strength = (Math.abs(value) - this.low) / this.range;
    if (!(strength >= 0)) return 0;
    const part = strength < 1 ? strength : 1;
    const steps = this.half - 1;
    return 1 + Math.floor(value > 0 ? this.half + steps * part : steps * (1 - part));
  }
}

/** Colours of label maps. An absent opacity means 255. */
export function mapobjectmapfactory(opacity?: number | null): ColorMapperFunction {
  return makeMapper(new LabelMapping(opacityOrFull(opacity)));
}

const hues: readonly RGB[] = [
  [1, 0, 0],
  [0, 1, 0],
  [1, 0.5, 0],
  [0, 0, 1],
  [1, 0, 1],
  [0, 0.5, 1],
  [1, 1, 1],
];

function modeBetween1And(last: number, mode: number | undefined): number {
  return Math.min(Math.max(mode || last, 1), last);
}

/**
 * Shades between two intensities; values below them are transparent. `mode`: 1 red, 2 green,
 * 3 orange, 4 blue, 5 magenta, 6 azure, 7 grey.
 */
export function mapstepcolormapfactory(
  minint: number,
  maxint: number,
  opacity?: number | null,
  mode?: number,
): ColorMapperFunction {
  const low = Math.min(minint, maxint);
  const high = minint === maxint ? low + 1 : Math.max(minint, maxint);
  const alpha = Math.min(Math.max(opacityOrFull(opacity), 0), 255);
  return makeMapper(new WindowMapping(low, high, hues[modeBetween1And(7, mode) - 1], alpha));
}

/**
 * Colours of signed functional overlays, by the distance from zero between two thresholds. `mode`:
 * 1 positive values only, 2 negative values only, 3 both. `internalarray` holds values to colour in
 * place of the image's own, voxel by voxel.
 */
export function mapoverlayfactory(
  minthreshold: number,
  maxthreshold: number,
  opacity?: number | null,
  mode?: number,
  usef4 = false,
  internalarray?: VoxelArray | null,
): ColorMapperFunction {
  const [low, high] = [Math.abs(minthreshold), Math.abs(maxthreshold)].sort((a, b) => a - b);
  const range = high - low < 0.0001 ? 1 : high - low;
  return makeMapper(
    new OverlayMapping(
      low,
      range,
      modeBetween1And(3, mode),
      usef4 ? f4map : f2map,
      opacityOrFull(opacity),
      internalarray ?? undefined,
    ),
  );
}

/** "#" and two lower-case hexadecimal digits each; takes whole numbers from 0 to 255. */
export function rgbToHex(r: number, g: number, b: number): string {
  return "#" + [r, g, b].map((part) => part.toString(16).padStart(2, "0")).join("");
}

/** @public */
export function hexToRgb(hex: string): { r: number; g: number; b: number } | null {
  const digits = /^#?([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(hex);
  if (!digits) return null;
  const [r, g, b] = digits.slice(1).map((pair) => parseInt(pair, 16));
  return { r, g, b };
}
