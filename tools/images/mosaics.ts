/**
 * Makes pictures of the whole grid for the converter between MNI and Talairach coordinates. They
 * show all axial slices side by side, the lowest first. In each slice the right side is on the left
 * and the front is on top.
 */
import { inverse, Matrix } from "ml-matrix";
import type { Vec3 } from "../../src/core/types.js";
import { codeAreas, type Atlas } from "./atlas.js";
import { forEachVoxel, origin, size, voxelCount } from "./commongrid.js";
import { encodePNG } from "./png.js";

const width = size[0] * size[2];
const height = size[1];

/**
 * The matrix from MNI to Talairach space: the pooled transformation of Lancaster and others, "Bias
 * between MNI and Talairach coordinates analyzed using the ICBM-152 brain template", Human Brain
 * Mapping 2007.
 */
const toTalairach = new Matrix([
  [0.9357, 0.0029, -0.0072, -1.0423],
  [-0.0065, 0.9396, -0.0726, -1.394],
  [0.0103, 0.0752, 0.8967, 3.6475],
  [0, 0, 0, 1],
]);

/** The index of the pixel that shows a place in millimetres. */
function pixelAt(x: number, y: number, z: number): number {
  return (z + origin[2]) * size[0] + (origin[0] - x) + width * (size[1] - 1 - origin[1] - y);
}

/** Arranges voxels as pixels, with one byte for each. */
function arrange(voxels: Uint8Array): Uint8Array {
  const pixels = new Uint8Array(voxelCount);
  forEachVoxel((place, x, y, z) => (pixels[pixelAt(x, y, z)] = voxels[place]));
  return pixels;
}

/** Encodes to which place a transformation maps each voxel: x, y and z in millimetres, plus 128. */
function encodePlaces(transformation: Matrix): Uint8Array {
  const rows = transformation.to2DArray().slice(0, 3);
  const pixels = new Uint8Array(3 * voxelCount);
  forEachVoxel((_, x, y, z) => {
    const start = 3 * pixelAt(x, y, z);
    rows.forEach(([a, b, c, shift], axis) => {
      const value = Math.round(a * x + b * y + c * z + shift) + 128;
      pixels[start + axis] = Math.min(Math.max(value, 0), 255);
    });
  });
  return pixels;
}

const hueCount = 10;
const shadeCount = 20;
const greyCount = 256 - hueCount * shadeCount;

/** Makes a palette of grey levels, followed by the shades of each hue. */
function makePalette(): Uint8Array {
  const colors: Vec3[] = Array.from({ length: greyCount }, (_, i) => {
    const level = Math.round((255 * i) / (greyCount - 1));
    return [level, level, level];
  });
  for (let hue = 0; hue < hueCount; hue++)
    for (let shade = 1; shade <= shadeCount; shade++) {
      const color = [0, 1, 2].map((part) => {
        const wave = Math.cos(2 * Math.PI * (hue / hueCount - part / 3));
        return Math.round((255 * shade * (0.7 + 0.3 * wave)) / shadeCount);
      });
      colors.push(color as Vec3);
    }
  return Uint8Array.from(colors.flat());
}

/** Makes the files, by their names. `brain` is the T1 template. */
export function makeMosaics(brain: Uint8Array, atlas: Atlas): Record<string, Uint8Array> {
  const brightest = brain.reduce((most, value) => Math.max(most, value), 0);
  const encode = (pixels: Uint8Array, palette?: Uint8Array) =>
    encodePNG({ width, height, pixels, palette });

  const areaNumbers = [...new Set(atlas.areas)].toSorted((a, b) => a - b);
  const blend = brain.map((value, place) => {
    const area = areaNumbers.indexOf(atlas.areas[place]);
    if (area === 0) return Math.round(((greyCount - 1) * value) / brightest);
    // Areas with neighbouring numbers are often neighbours in the brain. Steps of three give them
    // different hues.
    const hue = (3 * area) % hueCount;
    const shade = Math.round(((shadeCount - 1) * value) / brightest);
    return greyCount + hue * shadeCount + shade;
  });
  return {
    "MNI_T1_1mm_stripped_xy.png": encode(
      arrange(brain.map((value) => Math.round((255 * value) / brightest))),
    ),
    "blend_xy.png": encode(arrange(blend), makePalette()),
    "colin_talairach_lookup_xy.png": encode(encodePlaces(toTalairach)),
    "tal2mni_lookup_xy.png": encode(encodePlaces(inverse(toTalairach))),
    "velmor_brod_xy.png": encode(arrange(codeAreas(atlas))),
  };
}
