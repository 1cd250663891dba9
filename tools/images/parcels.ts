/** Divides the atlas into the nodes of a network. */
import type { Vec3 } from "../../src/core/types.js";
import type { Atlas } from "./atlas.js";
import { forEachVoxel, voxelCount } from "./commongrid.js";

export interface Parcel {
  /** The parcel's centre in MNI millimetres. */
  centre: Vec3;
  /** The codes of its lobe, region, network and Brodmann area. */
  codes: number[];
  places: number[];
}

/** The number of nodes on the right side and on the left side. */
const counts = [133, 135];

function mostFrequent(values: number[]): number {
  const found = new Map<number, number>();
  for (const value of values) found.set(value, (found.get(value) ?? 0) + 1);
  return [...found].reduce((best, next) => (next[1] > best[1] ? next : best))[0];
}

/** Divides voxels into pieces of equal size, always across their longest direction. */
function cut(places: number[], pieces: number, positions: readonly Int16Array[]): number[][] {
  if (pieces === 1) return [places];
  const spreads = positions.map((along) => {
    const mean = places.reduce((sum, place) => sum + along[place], 0) / places.length;
    return places.reduce((sum, place) => sum + (along[place] - mean) ** 2, 0);
  });
  const along = positions[spreads.indexOf(Math.max(...spreads))];
  const sorted = places.toSorted((a, b) => along[a] - along[b]);
  const first = Math.floor(pieces / 2);
  const end = Math.round((places.length * first) / pieces);
  return [
    ...cut(sorted.slice(0, end), first, positions),
    ...cut(sorted.slice(end), pieces - first, positions),
  ];
}

/**
 * Decides into how many pieces each region is divided. Each gets one; the remaining ones go to the
 * regions with the largest pieces.
 */
function shareOut(sizes: number[], pieces: number): number[] {
  const shares = sizes.map(() => 1);
  for (let given = sizes.length; given < pieces; given++) {
    const pieceSizes = sizes.map((size, i) => size / shares[i]);
    shares[pieceSizes.indexOf(Math.max(...pieceSizes))]++;
  }
  return shares;
}

/**
 * Makes the parcels in the order of the former nodes, which are recognised by their centres. Users
 * have matrices for this order, so it must not change, even if the codes do.
 */
export function makeParcels(atlas: Atlas, formerNodes: readonly Vec3[]): Parcel[] {
  // Both sides are divided in the same way, so the distance from the midline is used.
  const positions = [0, 1, 2].map(() => new Int16Array(voxelCount));
  const sides = counts.map(() => new Map<number, number[]>());
  forEachVoxel((place, x, y, z) => {
    [Math.abs(x), y, z].forEach((position, axis) => (positions[axis][place] = position));
    if (atlas.lobes[place] === 0) return;
    const regions = sides[x > 0 ? 0 : 1];
    const region = atlas.regions[place];
    if (!regions.has(region)) regions.set(region, []);
    regions.get(region)!.push(place);
  });

  const frames = [atlas.lobes, atlas.regions, atlas.networks, atlas.areas];
  const parcels = sides.flatMap((regions, side) => {
    const sorted = [...regions].toSorted(([a], [b]) => a - b).map(([, places]) => places);
    const shares = shareOut(
      sorted.map((places) => places.length),
      counts[side],
    );
    return sorted
      .flatMap((places, i) => cut(places, shares[i], positions))
      .map((places) => {
        const mean = positions.map(
          (along) => places.reduce((sum, place) => sum + along[place], 0) / places.length,
        );
        if (side === 1) mean[0] *= -1;
        return {
          centre: mean.map((value) => Math.round(value * 100) / 100) as Vec3,
          codes: frames.map((frame) => mostFrequent(places.map((place) => frame[place]))),
          places,
        };
      });
  });
  return formerNodes.map((node) => {
    const found = parcels.find(({ centre }) => centre.every((value, axis) => value === node[axis]));
    if (!found) throw new Error(`No parcel has its middle at ${node.join(", ")} any more.`);
    return found;
  });
}

/** Reads the centres of the nodes from a file that `describeParcels` has made. */
export function readCentres(text: string): Vec3[] {
  const { rois } = JSON.parse(text) as { rois: { x: number; y: number; z: number }[] };
  return rois.map(({ x, y, z }) => [x, y, z]);
}

/** Makes a file of node definitions. */
export function describeParcels(parcels: Parcel[]): string {
  const rois = parcels.map(({ centre: [x, y, z], codes }) => ({ x, y, z, attr: codes }));
  return JSON.stringify({
    qivformat: "Parcellation",
    numpoints: String(parcels.length),
    numattr: String(parcels[0].codes.length),
    description: "Tovan Atlas",
    rois,
  });
}

/** Labels each voxel with the number of its parcel, counted from 1. */
export function labelParcels(parcels: Parcel[]): Int16Array {
  const labels = new Int16Array(voxelCount);
  parcels.forEach(({ places }, i) => places.forEach((place) => (labels[place] = i + 1)));
  return labels;
}
