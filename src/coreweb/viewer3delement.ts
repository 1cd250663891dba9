import type { OrthographicCamera, Scene, Vector3, WebGLRenderer } from "three";
import type { ColorMapperFunction } from "../core/qiv_util.js";
import type { Plane } from "../core/types.js";
import type { ColorMapControllerPayload } from "./colormappayload.js";
import type { Qiv2DImageSlice } from "./qiv_3dorthogonalslice.js";

/**
 * What a viewer shows of an image in its 3D view, be it three cards or a volume. The viewer calls
 * either the same way; what one kind has no use for does nothing there.
 */
export interface Viewer3DElement {
  /** Builds the scene objects; the factories have called it already. */
  initialize(): void;
  /** Frees the scene objects, once they have left their scene. */
  cleanup(): void;
  addtoscene(scene: Scene, renderer?: WebGLRenderer, camera?: OrthographicCamera): void;
  removefromscene(scene: Scene): void;
  /** Follows the slice of this plane. */
  updatecoordinates(plane: Plane): void;
  /** Follows a slice of the image beneath, for an overlay. */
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
