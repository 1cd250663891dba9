import type { OrthographicCamera, Scene, Texture, Vector3 } from "three";
import type { ColorMapperFunction } from "../core/qiv_util.js";
import type { Plane, Vec3 } from "../core/types.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { qivOrthographicCameraControls } from "./qiv_3dorthographiccameracontrols.js";
import type { Viewer3DElement } from "./viewer3delement.js";

/** One view of a viewer: its scene, and the camera and controls that show it. */
export interface Qiv_SubViewer {
  scene: Scene;
  controls: qivOrthographicCameraControls;
  camera: OrthographicCamera;
}

/** 0 the picture only, 1 with an outline, 2 with an outline and cross-hairs. */
export type DecorationMode = 0 | 1 | 2;

/** One plane of an image, as a picture in a scene. Positions are in millimetres unless they say voxels. */
export interface Qiv2DImageSlice {
  initialize(): void;
  cleanup(): void;
  getplane(): Plane;
  getsliceno(): number;
  getframeno(): number;
  getimagesize(): Vec3;
  setsliceno(
    slice: number,
    frame?: number,
    mapfunction?: ColorMapperFunction | null,
    force?: boolean,
  ): number;
  updatecameraclip(camera: OrthographicCamera, thickness?: number): void;
  setsliceinmm(
    master: Qiv2DImageSlice,
    position: number,
    frame?: number,
    mapfunction?: ColorMapperFunction | null,
    force?: boolean,
  ): void;
  /** Takes voxel indices. */
  drawcrosshairs(voxel: ArrayLike<number>): void;
  addtoscene(scene: Scene): void;
  removefromscene(scene: Scene): void;
  getcamerapos(): Vec3;
  getscenecenter(): Vec3;
  getupvector(): Vec3;
  positioncamera(camera: OrthographicCamera, fromback?: boolean): Vector3;
  getplanepoints(): [Vec3, Vec3, Vec3];
  gettexture(): Texture;
  getcanvas(): HTMLCanvasElement;
  getsliceoffset(): Vec3;
  setnexttimeforce(): void;
  showimage(flag?: boolean): void;
  showdecorations(flag?: boolean): void;
  interpolate(flag?: boolean): void;
}

export function create2dslice(
  _volume: QivWebImage,
  _plane: number = 0,
  _decorationmode: DecorationMode | boolean = 0,
  _objectmap = false,
  _transparent = true,
): Qiv2DImageSlice {
  throw new Error("not built yet");
}

/** `slices` are those of planes 0, 1 and 2. */
export function create3cardslice(
  _volume: QivWebImage,
  _slices: readonly Qiv2DImageSlice[],
  _decorations = false,
  _transparent = false,
  _imageplane = true,
): Viewer3DElement {
  throw new Error("not built yet");
}
