import { forEachBlock } from "../../core/voxelblocks.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";

export interface ClusterRecord {
  /**
   * The number of each voxel's cluster, from 1; −1 outside clusters. Only the first volume is
   * filled.
   */
  clusterimage: QivWebImage;
  /** The number of voxels in each cluster, by the cluster's number. */
  clusterhist: number[];
  maxsize: number;
  /** The number that the next cluster would have had. */
  numclusters: number;
}

/**
 * Classes of voxels: which clusters a voxel can join, and the sign of a cluster that begins with
 * it.
 */
const joinsPositive = 1;
const joinsNegative = 2;
const isNegative = 4;

function classify(image: QivWebImage, count: number, threshold: number): Uint8Array {
  const classes = new Uint8Array(count);
  forEachBlock([image.voxels.subarray(0, count)], ([values], start) => {
    for (let i = 0; i < values.length; i++) {
      const value = values[i];
      classes[start + i] =
        (value >= threshold ? joinsPositive : 0) |
        (-value >= threshold ? joinsNegative : 0) |
        (value < 0 && -value >= threshold ? isNegative : 0);
    }
  });
  return classes;
}

type Neighbour = [dx: number, dy: number, dz: number];

function neighboursIn(depth: number, oneconnected: boolean): Neighbour[] {
  const steps = [-1, 0, 1];
  return (depth > 1 ? steps : [0])
    .flatMap((dz) => steps.flatMap((dy) => steps.map((dx): Neighbour => [dx, dy, dz])))
    .filter((offset) => {
      const distance = offset.reduce((sum, step) => sum + Math.abs(step), 0);
      return distance === 1 || (distance > 1 && !oneconnected);
    });
}

/**
 * Numbers the clusters in `marks` and counts their voxels. Once a voxel was looked at, its class is
 * cleared. So a voxel of the other sign beside a cluster belongs to none.
 */
function label(
  classes: Uint8Array,
  [width, height, depth]: number[],
  oneconnected: boolean,
): { marks: Int16Array | Int32Array; clusterhist: number[] } {
  const neighbours = neighboursIn(depth, oneconnected);
  const shifts = Int32Array.from(neighbours, ([dx, dy, dz]) => dx + width * (dy + height * dz));
  const clusterhist = [0];
  let marks: Int16Array | Int32Array = new Int16Array(classes.length).fill(-1);
  let waiting = new Int32Array(1024);

  for (let seed = 0; seed < classes.length; seed++) {
    if (classes[seed] === 0) continue;
    const joins = classes[seed] & isNegative ? joinsNegative : joinsPositive;
    const cluster = clusterhist.length;
    if (cluster === 0x8000) marks = Int32Array.from(marks);
    classes[seed] = 0;
    marks[seed] = cluster;
    waiting[0] = seed;
    let left = 1;
    let size = 1;
    while (left > 0) {
      const voxel = waiting[--left];
      const x = voxel % width;
      const row = (voxel - x) / width;
      const y = row % height;
      const z = (row - y) / height;
      const isInside = x > 0 && x < width - 1 && y > 0 && y < height - 1 && z > 0 && z < depth - 1;
      if (left + shifts.length > waiting.length) {
        const longer = new Int32Array(2 * waiting.length);
        longer.set(waiting);
        waiting = longer;
      }
      for (let i = 0; i < shifts.length; i++) {
        if (!isInside) {
          const [dx, dy, dz] = neighbours[i];
          if (x + dx < 0 || x + dx >= width || y + dy < 0 || y + dy >= height) continue;
          if (z + dz < 0 || z + dz >= depth) continue;
        }
        const next = voxel + shifts[i];
        if (classes[next] & joins) {
          marks[next] = cluster;
          waiting[left++] = next;
          size++;
        }
        classes[next] = 0;
      }
    }
    clusterhist.push(size);
  }
  return { marks, clusterhist };
}

/**
 * Numbers the clusters of connected voxels whose absolute value reaches the threshold. All voxels
 * of a cluster have the same sign. Voxels touch by faces, edges and corners, or with `oneconnected`
 * only by faces.
 */
export function createClusterNumberImage(
  input: QivWebImage,
  threshold: number,
  oneconnected = false,
): ClusterRecord {
  const dimensions = input.getDimensions().slice(0, 3);
  const clusterimage = new QivWebImage();
  let clusterhist = [0];
  if (input.getImageData()) {
    const classes = classify(input, dimensions[0] * dimensions[1] * dimensions[2], threshold);
    const labelled = label(classes, dimensions, oneconnected);
    clusterhist = labelled.clusterhist;
    const type = labelled.marks instanceof Int16Array ? "short" : "int";
    clusterimage.cloneImage(input, { type });
    clusterimage.voxels.set(labelled.marks);
  }
  const maxsize = clusterhist.reduce((largest, size) => Math.max(largest, size));
  const count = clusterhist.reduce((sum, size) => sum + size);
  const numclusters = clusterhist.length;
  console.log(
    `+++++ clustering at threshold${threshold}, numvoxels that pass=${count},` +
      ` maxsize=${maxsize}, numclusters= ${numclusters}`,
  );
  return { clusterimage, clusterhist, maxsize, numclusters };
}

/**
 * Keeps the clusters in the first volume of an image that have at least this many voxels, and sets
 * all other voxels to 0.
 */
export function clusterFilter(
  input: QivWebImage,
  clusterOutput: ClusterRecord,
  clustersizethreshold: number,
): QivWebImage {
  const { clusterimage, clusterhist, maxsize } = clusterOutput;
  const output = new QivWebImage();
  output.cloneImage(input);
  let numpass = 0;
  if (input.getImageData()) {
    const stays = Uint8Array.from(clusterhist, (size) => Number(size >= clustersizethreshold));
    const [x, y, z] = input.getDimensions();
    const volumes = [input, clusterimage].map((image) => image.voxels.subarray(0, x * y * z));
    forEachBlock(volumes, ([values, marks], start) => {
      for (let i = 0; i < values.length; i++) {
        if (marks[i] > 0 && stays[marks[i]]) numpass++;
        else values[i] = 0;
      }
      output.voxels.set(values, start);
    });
  }
  console.log(
    `+++++ cluster size masking biggest_cluster=${maxsize},` +
      ` threshold=${clustersizethreshold}, numpass=${numpass}`,
  );
  return output;
}
