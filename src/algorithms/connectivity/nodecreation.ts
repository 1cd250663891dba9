/** Makes node definitions from regions or points. The atlas of the brain gives their codes. */
import { templateOrigin, templateSize } from "../../core/braintemplate.js";
import * as util from "../../core/qiv_util.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { NodeDefinitions, NodeEntry } from "./nodedefinitions.js";

/**
 * createNodesFromImage makes a table entry for each number up to the largest label, so this limits
 * its memory.
 */
const largestLabel = 999;

/** The reason why an image's regions can't become nodes; null if they can. */
export function objectionToLabels(image: QivWebImage): string | null {
  const size = image.getDimensions().slice(0, 3);
  const spacing = image.getSpacing().slice(0, 3);
  const orientation = image.getOrientationName();
  // Sizes must match exactly, while a spacing of 1.005 mm still passes. createNodesFromImage
  // compares just the sizes, so spacing and orientation have to be tested here beforehand.
  const fits =
    size.join() === templateSize.join() &&
    spacing.every((length) => Math.abs(length - 1) <= 0.01) &&
    orientation === "RAS";
  if (fits) return null;
  return (
    "Bad Parcellation Image for creating a Parcellation file." +
    `Must be RAS ${templateSize.join("x")} and 1x1x1 mm (i.e. MNI 1mm space).` +
    `This image has orientation ${orientation}, dimensions=${size.join()}` +
    ` voxel size=${spacing.map((length) => util.scaledround(length, 10)).join()}`
  );
}

/** The most frequent value. If several are equally frequent, the smallest; 0 without any. */
function mostFrequent(counts: Map<number, number>): number {
  let best = 0;
  let most = 0;
  for (const [value, count] of counts) {
    // The rule for ties makes the result independent of the order in which voxels were counted: 5
    // and 2 with three voxels each give 2.
    if (count > most || (count === most && value < best)) [best, most] = [value, count];
  }
  return best;
}

/** Gives nodes outside all lobes the codes of the nearest node that has a lobe. */
function lendLobes(nodes: NodeEntry[]): NodeEntry[] {
  // The first code is the lobe, and 0 means none. The lenders are picked before anything is lent,
  // so borrowed codes aren't passed on.
  const placed = nodes.filter(({ attr }) => attr[0] > 0);
  return nodes.map((node) => {
    if (node.attr[0] > 0 || placed.length === 0) return node;
    const distance = (to: NodeEntry) => Math.hypot(to.x - node.x, to.y - node.y, to.z - node.z);
    const nearest = placed.reduce((best, to) => (distance(to) < distance(best) ? to : best));
    // The nearest node lends its whole list of codes, as a copy so that the two nodes don't share
    // an array.
    return { ...node, attr: [...nearest.attr] };
  });
}

/** Makes a node for each label that has voxels, at the centre of its voxels. */
export function createNodesFromImage(
  labels: QivWebImage,
  atlas: QivWebImage,
  description: string,
): NodeDefinitions {
  const [columns, rows, slices] = labels.getDimensions();
  const atlasSize = atlas.getDimensions();
  if ([columns, rows, slices].some((size, axis) => size !== atlasSize[axis])) {
    throw new Error(
      "---- Cannot create node definition from parcellation image. Image is not RAS 181x217x181 1mm",
    );
  }
  const voxelCount = columns * rows * slices;
  const values = labels.getImageData()!.subarray(0, voxelCount);
  const [min, max] = rangeOf(values);
  // Without voxels, the range is Infinity to -Infinity, which fails this test too.
  if (!(max <= largestLabel && max >= 2 && min >= 0)) {
    throw new Error(
      `Bad Node definition image. It has largest value > 999 (max=${max}) or max value < 2 or min value <0 ( min=${min})`,
    );
  }

  const codes = atlas.getImageData()!;
  const frames = atlasSize[3] * atlasSize[4];
  // A rounded label is the index of its region, so entry 0 exists but stays empty. A largest label
  // of 2.6 needs entries 0 to 3.
  const regions = Array.from({ length: Math.round(max) + 1 }, () => ({
    count: 0,
    sum: [0, 0, 0],
    codes: Array.from({ length: frames }, () => new Map<number, number>()),
  }));
  let voxel = 0;
  for (let k = 0; k < slices; k++) {
    for (let j = 0; j < rows; j++) {
      // The voxel number advances in the loop's head, so it stays in step even when the body skips
      // a voxel.
      for (let i = 0; i < columns; i++, voxel++) {
        const label = Math.round(values[voxel]);
        if (label < 1) continue;
        const region = regions[label];
        region.count++;
        region.sum[0] += i;
        region.sum[1] += j;
        region.sum[2] += k;
        for (let frame = 0; frame < frames; frame++) {
          // The atlas holds its frames one after another. Voxels without a code don't vote: a
          // region with 90 of them and 10 of code 3 gets code 3.
          const code = Math.round(codes[frame * voxelCount + voxel]);
          if (code < 1) continue;
          const counts = region.codes[frame];
          counts.set(code, (counts.get(code) ?? 0) + 1);
        }
      }
    }
  }

  const [x0, y0, z0] = templateOrigin;
  // Labels without voxels give no node, so nodes keep the order of the labels but not their
  // numbers: labels 1 and 3 become the first and second node.
  const nodes = regions
    .filter(({ count }) => count > 0)
    .map(({ count, sum, codes }) => ({
      x: util.scaledround(sum[0] / count - x0, 100),
      y: util.scaledround(sum[1] / count - y0, 100),
      z: util.scaledround(sum[2] / count - z0, 100),
      attr: codes.map(mostFrequent),
    }));
  return { nodes: lendLobes(nodes), description: description || "unknown" };
}

function rangeOf(values: ArrayLike<number>): [min: number, max: number] {
  let [min, max] = [Infinity, -Infinity];
  // This is a loop because spreading millions of voxels into Math.min would exceed the limit on
  // arguments.
  for (let i = 0; i < values.length; i++) {
    if (values[i] < min) min = values[i];
    if (values[i] > max) max = values[i];
  }
  return [min, max];
}

/** Makes a node for each line of three numbers, which are MNI millimetres. */
export function createNodesFromText(
  text: string,
  filename: string,
  atlas: QivWebImage,
  description: string,
): NodeDefinitions {
  const [columns, rows, slices, frames, components] = atlas.getDimensions();
  const codes = atlas.getImageData()!;
  // The last columns and slices of the grid contain no brain.
  const last = [templateSize[0] - 2, templateSize[1] - 1, templateSize[2] - 2];
  const nodes = util.parseMatrix(text, filename, false, 3).map((row, number) => {
    const [x, y, z] = row.map((cell) => util.numberIn(cell) ?? NaN);
    if (![x, y, z].every(Number.isFinite)) {
      throw new Error(`${filename} has no three numbers in point ${number + 1}`);
    }
    // Points outside the grid take the codes at its edge, while the node keeps the place that was
    // given. Rounding can't leave the range because its ends are whole numbers.
    const [i, j, k] = [x, y, z].map((mm, axis) =>
      Math.round(util.range(mm + templateOrigin[axis], 1, last[axis])),
    );
    const voxel = i + columns * (j + rows * k);
    // A negative code becomes 0, which lendLobes reads as no lobe.
    const attr = Array.from({ length: frames * components }, (_, frame) =>
      Math.max(0, Math.round(codes[frame * columns * rows * slices + voxel])),
    );
    return { x, y, z, attr };
  });
  return { nodes: lendLobes(nodes), description: description || "unknown" };
}
