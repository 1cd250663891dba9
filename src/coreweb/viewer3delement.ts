import type { OrthographicCamera, Scene, Vector3, WebGLRenderer } from "three";
import type { ColorMapperFunction } from "../core/qiv_util.js";
import type { Plane } from "../core/types.js";
import type { ColorMapControllerPayload } from "./colormappayload.js";
import type { Qiv2DImageSlice } from "./qiv_3dorthogonalslice.js";

/**
 * An image in the 3D view of a viewer: three cards or a volume. The viewer treats both alike;
 * functions that one of them doesn't need do nothing there.
 */
export interface Viewer3DElement {
  /** Builds the scene objects. `create3cardslice` and `qiv_3dvolume` call this themselves. */
  initialize(): void;
  /** Frees the scene objects. Remove them from their scene first. */
  cleanup(): void;
  addtoscene(scene: Scene, renderer?: WebGLRenderer, camera?: OrthographicCamera): void;
  removefromscene(scene: Scene): void;
  /** Moves the card of this plane to the slice that is on show. */
  updatecoordinates(plane: Plane): void;
  /** Moves an overlay's card of this plane to the image's slice `master`. */
  updatecoordinatesinmm(master: Qiv2DImageSlice, plane: Plane): void;
  /**
   * Aims the camera at the patient's sagittal, coronal or axial plane, from the left, from behind and
   * from above, or with `fromback` from the other side. Gives the point that it looks at.
   */
  positioncamera(camera: OrthographicCamera, plane?: Plane, fromback?: boolean): Vector3;
  setnexttimeforce(): void;
  interpolate(flag?: boolean): void;
  showimage(flag?: boolean): void;
  showdecorations(flag?: boolean): void;
  updateColormap(
    payload: ColorMapControllerPayload,
    transferfunction?: ColorMapperFunction | null,
  ): void;
}
