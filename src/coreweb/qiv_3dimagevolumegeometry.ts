import { BoxGeometry } from "three";
import type { Vec3 } from "../core/types.js";

/**
 * The box around all voxels of an image. It reaches half a voxel beyond the centres of the outermost
 * voxels; the centre of the first one is at 0, 0, 0.
 */
export class ImageVolumeGeometry extends BoxGeometry {
  constructor(dim: Vec3, spa: Vec3) {
    const size = dim.map((count, axis) => count * spa[axis]) as Vec3;
    super(...size);
    Object.assign(this.parameters, { dim, spa });
    const [x, y, z] = dim.map((count, axis) => 0.5 * (count - 1) * spa[axis]);
    this.translate(x, y, z);
  }
}
