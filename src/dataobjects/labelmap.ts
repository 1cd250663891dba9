import { blockLength, forEachBlock, integerLimits } from "../core/voxelblocks.js";
import type { QivWebImage } from "./qivweb_image.js";

/** How many blocks of the first frame are looked at. They are spread evenly over it. */
const blocksSeen = 2000;

/**
 * Whether the voxels look like numbers of regions rather than intensities: whole numbers from 0 on
 * that rarely change from one voxel to the next. Even in small regions, nine of ten neighbours are
 * equal. In a scan with 200 grey levels it is one of ten.
 */
export function holdsLabels(image: QivWebImage): boolean {
  const { voxels } = image;
  if (!integerLimits(voxels)) return false;
  const [x, y, z] = image.getDimensions();
  const frame = voxels.subarray(0, x * y * z);
  const step = blockLength * Math.max(Math.floor(frame.length / blockLength / blocksSeen), 1);
  let pairs = 0;
  let equal = 0;
  for (let start = 0; start < frame.length; start += step) {
    forEachBlock([frame.subarray(start, start + blockLength)], ([values]) => {
      for (let i = 1; i < values.length; i++) {
        if (values[i] === 0 || values[i - 1] === 0) continue;
        pairs++;
        if (values[i] === values[i - 1]) equal++;
      }
    });
  }
  return equal > 0.5 * pairs && image.getIntensityRange()[0] >= 0;
}
