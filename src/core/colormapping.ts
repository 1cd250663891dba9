import { f2map, f4map, objectmapcolormap, type RGB } from "./colortables.js";
import type { VoxelArray } from "./types.js";

/**
 * The colours behind a mapping function, for callers that colour whole slices. Every value has one
 * entry of a short palette. So a caller can make a table for 8- and 16-bit voxels once per setting,
 * or call `entryOf` in its own loop.
 */
export interface ColorMapping {
  /**
   * Red, green, blue and alpha of each entry in turn, from 0 to 255. They may be fractions; a
   * clamped byte array rounds them as a canvas does. Entry 0 is transparent black.
   */
  readonly palette: Float64Array;
  /** The voxels that decide the colours, if they are not those of the displayed image. */
  readonly voxels?: VoxelArray;
  entryOf(value: number): number;
}

/**
 * Writes the colour of `data[index]` into `color`, as red, green, blue and alpha from 0 to 255.
 * With a negative index it colours the first value of `data`, even if there are `mapping.voxels`.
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

/** Rounds halves upwards, six times as fast as Math.round. */
function nearest(value: number): number {
  return Math.floor(value + 0.5);
}

/**
 * Colours of labels. Labels beyond the end of the table repeat its colours, except that of label 1.
 */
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

/** Grey levels, or shades of one hue, between two intensities. Lower values are transparent. */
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

/**
 * Colours for positive and negative values, by their distance from zero. Values below the lower
 * threshold are transparent.
 */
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

/** Makes a function that colours label maps. Without `opacity` they are opaque (255). */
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
 * Makes a function that gives shades between two intensities. Lower values are transparent. `mode`:
 * 1 red, 2 green, 3 orange, 4 blue, 5 magenta, 6 azure, 7 grey.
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
 * Makes a function that colours signed functional overlays, by the distance from zero between two
 * thresholds. `mode`: 1 positive values only, 2 negative values only, 3 both. `internalarray` holds
 * values that decide the colours instead of the image's own, voxel by voxel.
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

/** A colour such as "#ff9e00". Takes whole numbers from 0 to 255. */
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
