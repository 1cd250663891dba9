/** Carries painted regions to another image of the same head. */
import type { Vec3, VoxelArray } from "../../core/types.js";
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { edgeRounding, type VoxelMapping } from "../../dataobjects/voxelmapping.js";

/** Makes an empty objectmap with the grid of an image. */
export function createObjectmap(image: QivWebImage, type = "short", numframes = 1): QivWebImage {
  return forgetIntensities(deriveImage(image, { type, numframes, numcomponents: 1 }));
}

function volumesOf(objectmap: QivWebImage): VoxelArray[] {
  const [x, y, z, frames, components] = objectmap.getDimensions();
  const length = x * y * z;
  return Array.from({ length: frames * components }, (_, i) =>
    objectmap.voxels.subarray(i * length, (i + 1) * length),
  );
}

/** Whether anything is painted in an objectmap. */
export function hasRegions({ voxels }: QivWebImage): boolean {
  // On a large image the array's own `some` takes half a second.
  for (let i = 0; i < voxels.length; i++) if (voxels[i] !== 0) return true;
  return false;
}

/** The index of the voxel in which voxel i, j, k of the other image lies; -1 if it lies outside. */
function findVoxel(mapping: VoxelMapping, counts: number[], i: number, j: number, k: number) {
  const [x, y, z] = mapping.matrix;
  const half = 0.5 + edgeRounding;
  const a = Math.floor(x[0] * i + x[1] * j + x[2] * k + x[3] + half);
  const b = Math.floor(y[0] * i + y[1] * j + y[2] * k + y[3] + half);
  const c = Math.floor(z[0] * i + z[1] * j + z[2] * k + z[3] + half);
  const isInside = a >= 0 && b >= 0 && c >= 0 && a < counts[0] && b < counts[1] && c < counts[2];
  return isInside ? a + counts[0] * (b + counts[1] * c) : -1;
}

/** The corners of a box around all regions, as voxels of `mapping.to`. Null if there are no regions. */
function boxOfRegions(objectmap: QivWebImage, mapping: VoxelMapping): [Vec3, Vec3] | null {
  const [width, height] = objectmap.getDimensions();
  const first: Vec3 = [Infinity, Infinity, Infinity];
  const last: Vec3 = [-Infinity, -Infinity, -Infinity];
  for (const labels of volumesOf(objectmap)) {
    for (let row = 0; row < labels.length; row += width) {
      let [start, end] = [row, row + width - 1];
      while (start <= end && labels[start] === 0) start++;
      if (start > end) continue;
      while (labels[end] === 0) end--;
      const [j, k] = [(row / width) % height, Math.floor(row / width / height)];
      for (const i of [start - row, end - row]) {
        mapping.map([i, j, k]).forEach((place, axis) => {
          const index = Math.floor(place + 0.5 + edgeRounding);
          first[axis] = Math.min(first[axis], index);
          last[axis] = Math.max(last[axis], index);
        });
      }
    }
  }
  return first[0] === Infinity ? null : [first, last];
}

/** Whether all regions of an objectmap lie within the image `mapping.to`. */
export function hasRoomForRegions(objectmap: QivWebImage, mapping: VoxelMapping): boolean {
  const counts = mapping.to.getDimensions();
  const [first, last] = boxOfRegions(objectmap, mapping) ?? [[], []];
  return first.every((index) => index >= 0) && last.every((index, axis) => index < counts[axis]);
}

/**
 * Makes an objectmap for the image `mapping.to`, with all regions at their places in the head. Parts of
 * regions outside that image are left out.
 */
export function carryRegions(objectmap: QivWebImage, mapping: VoxelMapping): QivWebImage {
  const volumes = volumesOf(objectmap);
  const carried = createObjectmap(mapping.to, objectmap.getImageType(), volumes.length);
  carried.setFilename(objectmap.getFilename());
  carried.setCommentList(objectmap.getCommentList());
  const box = boxOfRegions(objectmap, mapping);
  if (!box) return carried;

  const [counts, others] = [objectmap, carried].map((image) => image.getDimensions());
  const [width, height] = others;
  const [x0, y0, z0] = box[0].map((index) => Math.max(index - 1, 0));
  const [x1, y1, z1] = box[1].map((index, axis) => Math.min(index + 1, others[axis] - 1));
  const back = mapping.inverse();
  const steps = [0, 1, -1, width, -width, width * height, -width * height];
  volumesOf(carried).forEach((labels, frame) => {
    const source = volumes[frame];
    for (let k = z0; k <= z1; k++) {
      for (let j = y0; j <= y1; j++) {
        for (let i = x0; i <= x1; i++) {
          const from = findVoxel(back, counts, i, j, k);
          if (from >= 0) labels[i + width * (j + height * k)] = source[from];
        }
      }
    }
    // A region of a single voxel may lie between the voxels of a tilted image. It would disappear, so
    // it gets the nearest voxel, unless its label is already there or beside it.
    for (let from = 0; from < source.length; from++) {
      const label = source[from];
      if (label === 0) continue;
      const row = Math.floor(from / counts[0]);
      const place = findVoxel(
        mapping,
        others,
        from % counts[0],
        row % counts[1],
        Math.floor(row / counts[1]),
      );
      if (place >= 0 && !steps.some((step) => labels[place + step] === label)) {
        labels[place] = label;
      }
    }
  });
  return carried;
}
