import { rangeOf } from "../../core/voxelblocks.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/**
 * The neighbours of a voxel: the distance to each in the voxel array, and the weight of its label.
 */
interface GridSpec {
  increments: Int32Array;
  /** The weights are larger for nearer neighbours. Their sum is 1. */
  weights: Float64Array;
}

function computeMRFGridSpec(volume: QivWebImage): GridSpec {
  const [x, y, z] = volume.getDimensions();
  const [sx, sy, sz] = volume.getSpacing();
  const steps = [-1, 0, 1];
  const offsets = (z > 1 ? steps : [0])
    .flatMap((dz) => steps.flatMap((dy) => steps.map((dx) => [dx, dy, dz])))
    .filter((offset) => offset.some((step) => step !== 0));
  const weights = Float64Array.from(
    offsets,
    ([dx, dy, dz]) => 1 / Math.hypot(dx * sx, dy * sy, dz * sz),
  );
  const sum = weights.reduce((total, weight) => total + weight);
  return {
    increments: Int32Array.from(offsets, ([dx, dy, dz]) => dx + x * (dy + y * dz)),
    weights: weights.map((weight) => weight / sum),
  };
}

/** Costs that differ by less count as equal. */
const tolerance = 0.000001;

/**
 * Finds the label with the lowest cost for a voxel. A label costs 1 if the voxel had another one in
 * `input`, plus the smoothness times the share of neighbours that had another one after the last
 * sweep. Possible labels are the voxel's own and those of its neighbours in `input`. If several
 * cost the same, the last one found is taken.
 */
function classifyVoxel(
  voxel: number,
  input: Int16Array,
  previous: Int16Array,
  { increments, weights }: GridSpec,
  smoothness: number,
  candidates: Int16Array,
): number {
  const current = previous[voxel];
  candidates[0] = current;
  let count = 1;
  for (let n = 0; n < increments.length; n++) {
    const label = input[voxel + increments[n]];
    if (label === candidates[count - 1]) continue;
    let known = 0;
    while (known < count && candidates[known] !== label) known++;
    if (known === count) candidates[count++] = label;
  }
  if (count === 1) return current;

  let best = current;
  let lowest = Infinity;
  for (let c = 0; c < count; c++) {
    const label = candidates[c];
    let differing = 0;
    for (let n = 0; n < increments.length; n++)
      if (previous[voxel + increments[n]] !== label) differing += weights[n];
    const cost = (smoothness > 0.001 ? smoothness * differing : 0) + Number(label !== input[voxel]);
    if (cost - lowest < tolerance) {
      best = label;
      lowest = cost;
    }
  }
  return best;
}

/**
 * Smooths the borders of a label map and removes single voxels. It goes over the first volume in
 * sweeps, and ends when fewer than `convergence` percent of the voxels change. There is one sweep
 * more than `numberofiterations`. The outermost voxels stay as they are. Arguments of 0 mean the
 * defaults.
 */
export function regularizeObjectmap(
  volume: QivWebImage,
  numberofiterations = 4,
  smoothness = 4.0,
  convergence = 0.2,
): QivWebImage {
  const sweeps = (numberofiterations || 4) + 1;
  const weight = smoothness || 4.0;
  const enough = convergence || 0.2;
  console.log(`convergence=${enough} numberofiterations=${sweeps - 1} smoothness=${weight}`);

  const [lowest, highest] = rangeOf(volume.voxels);
  if (highest > 0x7fff || lowest < -0x8000)
    throw new Error(`Labels must not be above 32767; this objectmap has ${lowest} to ${highest}.`);
  const output = deriveImage(volume, { type: "short" });
  const labels = output.voxels as Int16Array;
  labels.set(volume.voxels);

  const [x, y, z] = volume.getDimensions();
  const input = labels.slice(0, x * y * z);
  const previous = new Int16Array(input.length);
  const gridSpec = computeMRFGridSpec(volume);
  const candidates = new Int16Array(gridSpec.increments.length + 1);
  const [first, last] = z > 1 ? [1, z - 2] : [0, 0];
  const visited = Math.max(x - 2, 0) * Math.max(y - 2, 0) * (last - first + 1);

  for (let sweep = 1; sweep <= sweeps && visited > 0; sweep++) {
    console.log(`+++++ regularizing objectmap, sweep ${sweep}, smoothness=${weight}`);
    previous.set(labels.subarray(0, input.length));
    let changes = 0;
    for (let k = first; k <= last; k++)
      for (let j = 1; j < y - 1; j++) {
        const row = x * (j + y * k);
        for (let voxel = row + 1; voxel < row + x - 1; voxel++) {
          const label = classifyVoxel(voxel, input, previous, gridSpec, weight, candidates);
          if (label === previous[voxel]) continue;
          labels[voxel] = label;
          changes++;
        }
      }
    const share = (100 * changes) / visited;
    console.log(`+++++ ${share.toFixed(2)}% of the voxels changed`);
    if (share < enough) break;
  }
  output.computeIntensityRange();
  return output;
}
