/*
 * Checks the numbering of clusters and the filter that keeps those of a minimum size. Small images
 * are numbered first, and the resulting record then goes to the filter together with its image.
 * Random data is compared with a slow independent search, while hand-made images settle signs,
 * borders, frames and large cluster numbers.
 */
import { expect, test, vi } from "vitest";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { clusterFilter, createClusterNumberImage } from "./clusters.js";

vi.spyOn(console, "log").mockImplementation(() => {});

function makeImage(dimensions: number[], values: number[], type = "short"): QivWebImage {
  const image = new QivWebImage();
  image.createImage({ type, dimensions, numframes: dimensions[3] });
  image.voxels.set(values);
  return image;
}

/**
 * Finds the clusters in another way: merges the labels of touching voxels until nothing changes.
 */
function sizesByMerging(image: QivWebImage, threshold: number, reach: number): number[] {
  const [width, height] = image.getDimensions();
  const { voxels } = image;
  // A voxel starts with its index plus 1, so that 0 can mean below the threshold. Labels only ever
  // fall, so the loop ends, with the lowest label of each cluster on all its voxels.
  const labels = [...voxels].map((value, i) => (value >= threshold ? i + 1 : 0));
  for (let changed = true; changed;) {
    changed = false;
    labels.forEach((label, i) => {
      if (!label) return;
      const [x, y, z] = [i % width, Math.floor(i / width) % height, Math.floor(i / width / height)];
      labels.forEach((other, j) => {
        const [u, v, w] = [
          j % width,
          Math.floor(j / width) % height,
          Math.floor(j / width / height),
        ];
        const steps = [x - u, y - v, z - w].map(Math.abs);
        // No axis may differ by more than 1. A reach of 1 then allows shared faces only, and 3
        // also allows edges and corners.
        const touches = Math.max(...steps) === 1 && steps[0] + steps[1] + steps[2] <= reach;
        // The comparison reads `labels[i]` again because an earlier neighbour may have lowered it,
        // while `label` keeps the old value.
        if (other && touches && other < labels[i]) {
          labels[i] = other;
          changed = true;
        }
      });
    });
  }
  const sizes = new Map<number, number>();
  for (const label of labels) if (label) sizes.set(label, (sizes.get(label) ?? 0) + 1);
  return [...sizes.values()].sort((a, b) => a - b);
}

test("clusters are those that touching voxels make, whatever their shape", () => {
  const dimensions = [7, 6, 5];
  let seed = 7;
  // The fixed seed gives the same digits from 0 to 9 in each run, beginning with 117649 % 10 = 9.
  const values = Array.from({ length: 210 }, () => (seed = (seed * 16807) % 2147483647) % 10);
  const image = makeImage(dimensions, values);
  for (const [oneconnected, threshold, reach] of [
    [true, 6, 1],
    [false, 8, 3],
  ] as const) {
    const record = createClusterNumberImage(image, threshold, oneconnected);
    // Entry 0 of the histogram belongs to no cluster, which is also why `numclusters` is one more
    // than the number of sizes.
    const sizes = record.clusterhist.slice(1).sort((a, b) => a - b);
    expect(sizes).toEqual(sizesByMerging(image, threshold, reach));
    expect(sizes.length).toBeGreaterThan(3);
    expect(record.maxsize).toBe(sizes.at(-1));
    expect(record.numclusters).toBe(sizes.length + 1);
  }
});

test("clusters hold one sign, end at the border, and are filtered by size", () => {
  // Two frames of one slice; the second frame must not count.
  const slice = [...[3, 3, 0, 0, -4], ...[0, 0, -3, 0, 0], ...[3, 0, 0, -3, 0], ...[0, 0, 0, 0, 2]];
  const image = makeImage([5, 4, 1, 2], [...slice, ...slice]);
  const record = createClusterNumberImage(image, 3);
  // The −3 beside the first cluster was skipped and is never looked at again, so its neighbour is a
  // cluster of its own.
  const marks = [
    ...[1, 1, -1, -1, 2],
    ...[-1, -1, -1, -1, -1],
    ...[3, -1, -1, 4, -1],
    ...[-1, -1, -1, -1, -1],
  ];
  // Voxels of the first frame outside all clusters are marked -1, whereas the second frame keeps
  // 0.
  expect([...record.clusterimage.voxels]).toEqual([...marks, ...slice.map(() => 0)]);
  expect(record.clusterhist).toEqual([0, 2, 1, 1, 1]);
  // Only cluster 1 has two voxels, so its values stay and the other 38 of the 40 voxels become 0.
  const kept = clusterFilter(image, record, 2).voxels;
  expect([...kept]).toEqual([3, 3, ...Array<number>(38).fill(0)]);

  // The largest magnitude is 4, so a threshold of 5 finds nothing. Even a minimum size of 0 must
  // not let voxels outside clusters through.
  const nothing = createClusterNumberImage(image, 5);
  expect([nothing.maxsize, nothing.numclusters]).toEqual([0, 1]);
  expect(clusterFilter(image, nothing, 0).voxels.every((value) => value === 0)).toBe(true);
});

test("cluster numbers beyond 16 bits keep their clusters apart", () => {
  const dimensions = [300, 300, 1];
  // A chessboard sets 45,000 voxels that touch only at corners. As only faces connect here, each
  // is its own cluster.
  const values = Array.from({ length: 90_000 }, (_, i) =>
    Number(i % 2 === Math.floor(i / 300) % 2),
  );
  const record = createClusterNumberImage(makeImage(dimensions, values, "uchar"), 1, true);
  expect(record.numclusters).toBe(45_001);
  // The distinct values are the 45,000 cluster numbers and the mark for voxels outside them.
  expect(new Set(record.clusterimage.voxels).size).toBe(45_001);
});
