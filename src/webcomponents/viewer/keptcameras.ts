import type { Plane } from "../../core/types.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import type { CameraRecord } from "../../coreweb/viewgeometry.js";
import {
  fromCentre,
  isSameGrid,
  parallelAxis,
  type VoxelGrid,
} from "../../dataobjects/voxelgrid.js";

/** The cameras of a stored state, and the grid of the image they belong to. Older states have no grid. */
export interface KeptCameras {
  cameras: (CameraRecord | null)[];
  grid: VoxelGrid | null;
}

/** Moves and zooms a camera, which keeps its direction. `pan` is in millimetres. */
function moveCamera(rest: CameraRecord, zoomFactor: number, pan: readonly number[]): CameraRecord {
  const move = ({ x, y, z }: CameraRecord["target"]) => ({
    x: x + pan[0],
    y: y + pan[1],
    z: z + pan[2],
  });
  return { ...rest, zoomFactor, position: move(rest.position), target: move(rest.target) };
}

/** Whether both cameras show a slice from the same side, with the same edge on top. */
function areAlike(one: CameraRecord, other: CameraRecord, plane: Plane): boolean {
  const axis = "xyz"[plane] as "x" | "y" | "z";
  const sideOf = ({ position, target }: CameraRecord) => Math.sign(position[axis] - target[axis]);
  const isUp = (["x", "y", "z"] as const).every((key) => one.up[key] === other.up[key]);
  return isUp && sideOf(one) === sideOf(other);
}

/**
 * Restores the cameras of a state. The views must have been reset before. If the present image has
 * another grid than the stored one, its slices may be seen from other sides. Then only zoom and pan
 * are restored, and 3D views stay as they are. In a mosaic all views show the same plane, in other
 * viewers each view has its own.
 */
export function restoreCameras(
  views: readonly (Qiv_SubViewer | null)[],
  { cameras, grid }: KeptCameras,
  present: VoxelGrid,
  ismosaic: boolean,
): void {
  const isSame = grid
    ? isSameGrid(grid, present)
    : views.every((view, i) => {
        const camera = cameras[i];
        const plane = view?.controls.plane ?? 3;
        return plane === 3 || !camera || areAlike(camera, view!.controls.serializeCamera(), plane);
      });
  views.forEach((view, i) => {
    if (!view) return;
    const { controls } = view;
    const { plane } = controls;
    if (isSame) {
      if (cameras[i]) controls.parseCamera(cameras[i]);
      return;
    }
    if (plane === 3) return;
    const kept = cameras[ismosaic || !grid ? i : parallelAxis(plane, present, grid)];
    if (!kept) return;
    const { x, y, z } = kept.target;
    const pan = grid ? fromCentre([x, y, z], grid, present) : [0, 0, 0];
    pan[plane] = 0;
    controls.parseCamera(moveCamera(controls.serializeCamera(), kept.zoomFactor, pan));
  });
}
