import type { Plane, Vec3 } from "../../core/types.js";
import { BRODMANNLABELS, convertMNIToSlice, DIMENSIONS } from "../../coreweb/qivweb_mni2talbase.js";
import type { BrainMosaic } from "./brainmosaic.js";

export const outsideAreas = "Outside defined BAs";

/** A colour of 0 in the lookup pictures stands for a coordinate of −128. */
const colorOffset = 128;

/**
 * Whether the coordinates lie inside the range of the colours. At its ends, the true place may lie
 * further out.
 */
export function isKnownExactly(place: Vec3): boolean {
  return place.every((value) => value > -colorOffset && value < 255 - colorOffset);
}

/** Codes above this number stand for areas on the right side. */
const rightCode = 100;

export interface BrodmannArea {
  number: number;
  isRight: boolean;
}

export function areaName(area: BrodmannArea | null): string {
  return area ? `${area.isRight ? "Right" : "Left"}-${BRODMANNLABELS[area.number]}` : outsideAreas;
}

/** The slice indices of a place in whole millimetres, or null outside the template. */
export function findVoxel(place: Vec3): Vec3 | null {
  const voxel = place.map((value, axis) => convertMNIToSlice(axis as Plane, value)) as Vec3;
  return voxel.every((index, axis) => index >= 0 && index < DIMENSIONS[axis]) ? voxel : null;
}

/**
 * Converts places between MNI and Talairach space, and finds the Brodmann area at a place. All
 * places are in millimetres.
 */
export class CoordinateLookups {
  private readonly color = new Uint8ClampedArray(3);

  constructor(
    private readonly talairach: BrainMosaic,
    private readonly mni: BrainMosaic,
    private readonly areas: BrainMosaic,
  ) {}

  private read(mosaic: BrainMosaic, place: Vec3): Uint8ClampedArray | null {
    const voxel = findVoxel(place);
    if (!voxel) return null;
    mosaic.copyColor(...voxel, this.color);
    return this.color;
  }

  private convert(mosaic: BrainMosaic, place: Vec3): Vec3 | null {
    const color = this.read(mosaic, place);
    return color && (Array.from(color, (value) => value - colorOffset) as Vec3);
  }

  /** Converts an MNI place. Here and below, null means that the place lies outside the template. */
  toTalairach(mni: Vec3): Vec3 | null {
    return this.convert(this.talairach, mni);
  }

  toMNI(talairach: Vec3): Vec3 | null {
    return this.convert(this.mni, talairach);
  }

  areaAt(mni: Vec3): BrodmannArea | null {
    const code = this.read(this.areas, mni)?.[0] ?? 0;
    const number = code > rightCode ? code - rightCode : code;
    return number in BRODMANNLABELS ? { number, isRight: code > rightCode } : null;
  }
}
