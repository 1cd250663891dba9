import {
  DataTexture,
  LinearFilter,
  LinearMipmapNearestFilter,
  Mesh,
  NearestFilter,
  Vector3,
  type OrthographicCamera,
  type Scene,
  type Texture,
} from "three";
import * as util from "../core/qiv_util.js";
import type { ColorMapperFunction } from "../core/qiv_util.js";
import type { Plane, Vec3 } from "../core/types.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../dataobjects/voxelmapping.js";
import {
  QivImageSlicer,
  type QuadPoints,
  type SlicerOptions,
} from "../algorithms/slices/qiv_imageslicer.js";
import { qiv3dimageslicegeometry } from "./qiv_3dimageslicegeometry.js";
import type { qivOrthographicCameraControls } from "./qiv_3dorthographiccameracontrols.js";
import { createDecoration, createPictureMaterial, disposeMeshes } from "./sceneparts.js";

/** One view of a viewer: its scene, and the camera and controls that show it. */
export interface Qiv_SubViewer {
  scene: Scene;
  controls: qivOrthographicCameraControls;
  camera: OrthographicCamera;
}

/** 0 shows the picture only, 1 adds its outline, 2 also the cross-hairs. */
export type DecorationMode = 0 | 1 | 2;

/** The colours of lines along the image's axes i, j and k: red, green and blue. */
const axisColors = [0xfc0000, 0x00fc00, 0x0000fc];
const outlineColor = 0xff8000;

/** The axes along which the two cross-hairs of each plane run. */
const crosshairAxes: Record<Plane, [number, number]> = { 0: [1, 2], 1: [0, 2], 2: [0, 1] };

/**
 * Fits a picture to the largest size that the graphics processor takes, by leaving out columns and
 * rows.
 */
function fitPicture(
  data: Uint8ClampedArray,
  [width, height]: [number, number],
  largest: number,
): { data: Uint8ClampedArray; width: number; height: number } {
  if (width <= largest && height <= largest) return { data, width, height };
  const [columns, rows] = [Math.min(width, largest), Math.min(height, largest)];
  const pixels = new Uint32Array(data.buffer);
  const fitting = new Uint32Array(columns * rows);
  for (let row = 0, pixel = 0; row < rows; row++) {
    const first = width * Math.floor(((row + 0.5) * height) / rows);
    for (let column = 0; column < columns; column++) {
      fitting[pixel++] = pixels[first + Math.floor(((column + 0.5) * width) / columns)];
    }
  }
  return { data: new Uint8ClampedArray(fitting.buffer), width: columns, height: rows };
}

/**
 * Shows a slice of an image, or of its overlay, as a picture in a scene. Places are in millimetres
 * from the centre of the image's first voxel.
 *
 * The picture is coloured only when it is drawn: at most once a frame, and never in hidden views.
 */
export class Qiv2DImageSlice {
  private imageslicer!: QivImageSlicer;
  private texture!: DataTexture;
  private imageplane!: Mesh;
  private outline: Mesh | null = null;
  private crosshairs: Mesh[] = [];
  private slicecoord = 0;
  private frame = 0;
  private mapfunction: ColorMapperFunction | null = null;
  private isOutdated = true;
  private lastinterpolate: boolean | null = null;
  private readonly imagespa: Vec3;

  constructor(
    private readonly volume: QivWebImage,
    private readonly plane: Plane,
    private readonly decorationMode: DecorationMode,
    private readonly isobjectmap: boolean,
    private readonly options: Pick<SlicerOptions, "overlay" | "detail"> = {},
  ) {
    this.imagespa = volume.getSpacing().slice(0, 3) as Vec3;
  }

  /** Builds the scene objects and shows the middle slice. `create2dslice` calls this itself. */
  initialize(): void {
    const { volume, plane, decorationMode, isobjectmap: objectmap } = this;
    this.imageslicer = new QivImageSlicer(volume, { ...this.options, plane, objectmap });
    this.texture = new DataTexture(null, ...this.imageslicer.getslicedims());
    // Smaller copies of the picture keep details visible that are thinner than a pixel. If one side
    // of the voxels is much longer, they would blur the picture along it.
    const [across, up] = crosshairAxes[plane].map((axis) => this.imagespa[axis]);
    this.texture.generateMipmaps = Math.max(across, up) < 1.5 * Math.min(across, up);
    this.interpolate(!objectmap);
    this.imageplane = this.createPicture(true);
    if (decorationMode > 0) {
      this.outline = createDecoration(this.imageslicer.getoutlineplanepoints(), outlineColor);
    }
    if (decorationMode === 2) {
      this.crosshairs = this.imageslicer
        .getaxispoints()
        .map((points, i) => createDecoration(points, axisColors[crosshairAxes[plane][i]]));
    }
    this.show(Math.floor(volume.getDimensions()[plane] / 2), 0, null);
    this.moveTo(this.getsliceoffset());
  }

  /**
   * Makes a quad with the picture of this slice. When another slice is chosen, the quad shows that
   * one.
   */
  createPicture(isBlended: boolean): Mesh {
    const geometry = new qiv3dimageslicegeometry(...this.getplanepoints());
    const material = createPictureMaterial(this.texture, isBlended);
    const picture = new Mesh(geometry, material);
    picture.onBeforeRender = ({ capabilities }) => {
      this.paint(capabilities.maxTextureSize);
      if (isBlended) material.color.setScalar(this.getOpacity());
      else material.opacity = 1 / this.getOpacity();
    };
    return picture;
  }

  /** The opacity of all pixels that aren't fully transparent, from 0 to 1. */
  private getOpacity(): number {
    return this.mapfunction ? this.mapfunction.mapping.palette[7] / 255 : 1;
  }

  private paint(largest: number): void {
    if (!this.isOutdated) return;
    this.isOutdated = false;
    const { imageslicer, texture } = this;
    const picture = imageslicer.paint(this.mapfunction) as Uint8ClampedArray;
    texture.image = fitPicture(picture, imageslicer.getslicedims(), largest);
    texture.needsUpdate = true;
  }

  private show(slice: number, frame: number, mapfunction: ColorMapperFunction | null): void {
    this.imageslicer.moveTo(slice, frame);
    [this.slicecoord, this.frame] = this.imageslicer.getsliceframecoords();
    this.mapfunction = mapfunction;
    this.isOutdated = true;
  }

  private moveTo(offset: Vec3): void {
    this.imageplane.position.set(...offset);
    this.outline?.position.set(...offset);
  }

  private getMeshes(): Mesh[] {
    return [this.imageplane, ...(this.outline ? [this.outline] : []), ...this.crosshairs];
  }

  /** Frees the scene objects. Remove them from their scene first. */
  cleanup(): void {
    disposeMeshes(this.getMeshes());
    this.texture.dispose();
  }

  getplane(): Plane {
    return this.plane;
  }

  /** @public */
  getsliceno(): number {
    return this.slicecoord;
  }

  /** @public */
  getframeno(): number {
    return this.frame;
  }

  getimagesize(): Vec3 {
    return this.volume.getImageSize();
  }

  /** Shows a slice and gives its number. Without a mapping function the slice is grey. */
  setsliceno(
    slice: number,
    frame = 0,
    mapfunction: ColorMapperFunction | null = null,
    force = false,
  ): number {
    if (force || this.imageslicer.doineedtoupdate(slice, frame)) {
      this.show(slice, frame, mapfunction);
      this.moveTo(this.getsliceoffset());
    }
    return this.slicecoord;
  }

  /**
   * Makes the camera show only what lies within `thickness` millimetres of the slice, and the
   * decorations.
   */
  updatecameraclip(camera: OrthographicCamera, thickness = 0): void {
    const { plane } = this;
    const half = thickness || 0.1 * this.imagespa[plane];
    const distance = Math.abs(camera.position.getComponent(plane) - this.getsliceoffset()[plane]);
    camera.near = distance - half;
    camera.far = distance + half;
  }

  /**
   * Shows an overlay's slice at or below a position in millimetres. It lies just in front of
   * `master`, the slice of the image.
   */
  setsliceinmm(
    master: Qiv2DImageSlice,
    position: number,
    frame = 0,
    mapfunction: ColorMapperFunction | null = null,
    force = false,
  ): void {
    const { plane, imageslicer } = this;
    const spacing = this.imagespa[plane];
    // Spacings are rounded, and so a position on a slice may come out a little below it.
    const slice = Math.floor(position / spacing + 0.000001);
    if (force || imageslicer.doineedtoupdate(slice, frame)) this.show(slice, frame, mapfunction);
    const offset = master.getsliceoffset();
    offset[plane] += (imageslicer.getcamerabelow() ? -0.05 : 0.05) * spacing;
    this.moveTo(offset);
  }

  /** Moves the cross-hairs to a voxel, given by its indices. */
  drawcrosshairs(voxel: ArrayLike<number>): void {
    const place = this.imagespa.map((spacing, axis) => spacing * voxel[axis]);
    this.crosshairs.forEach((line, i) => {
      line.position.fromArray(place).setComponent(crosshairAxes[this.plane][i], 0);
    });
  }

  addtoscene(scene: Scene): void {
    scene.add(...this.getMeshes());
  }

  removefromscene(scene: Scene): void {
    scene.remove(...this.getMeshes());
  }

  getcamerapos(): Vec3 {
    return this.imageslicer.getcamerapos();
  }

  getscenecenter(): Vec3 {
    return this.imageslicer.getslicecenter();
  }

  getupvector(): Vec3 {
    return this.imageslicer.getcameraup();
  }

  /** Aims the camera at this slice, and gives the point that it looks at. */
  positioncamera(camera: OrthographicCamera, fromback = false): Vector3 {
    const center = new Vector3(...this.getscenecenter());
    camera.position.set(...this.getcamerapos());
    if (fromback) camera.position.sub(center).negate().add(center);
    camera.up.set(...this.getupvector());
    camera.lookAt(center);
    return center;
  }

  getplanepoints(): QuadPoints {
    return this.imageslicer.getplanepoints();
  }

  /** @public */
  gettexture(): Texture {
    return this.texture;
  }

  /** Draws the present picture on a new canvas. */
  getcanvas(): HTMLCanvasElement {
    const [width, height] = this.imageslicer.getslicedims();
    const canvas = Object.assign(document.createElement("canvas"), { width, height });
    const bytes = this.imageslicer.paint(this.mapfunction) as Uint8ClampedArray<ArrayBuffer>;
    canvas.getContext("2d")!.putImageData(new ImageData(bytes, width, height), 0, 0);
    return canvas;
  }

  getsliceoffset(): Vec3 {
    return this.imageslicer.getsliceoffset();
  }

  setnexttimeforce(): void {
    this.imageslicer.setnexttimeforce();
  }

  showimage(flag = false): void {
    this.imageplane.visible = flag;
    if (!flag) this.showdecorations(false);
  }

  showdecorations(flag = false): void {
    const isVisible = flag && this.imageplane.visible && !this.imageslicer.getoutofrange();
    for (const mesh of this.getMeshes()) {
      if (mesh !== this.imageplane) mesh.visible = isVisible;
    }
  }

  /** Blends neighbouring voxels, or shows each as a square. */
  interpolate(flag = false): void {
    if (flag === this.lastinterpolate) return;
    this.lastinterpolate = flag;
    this.imageslicer.setBlending(flag);
    this.isOutdated = true;
    const { texture } = this;
    const reducing = texture.generateMipmaps ? LinearMipmapNearestFilter : LinearFilter;
    texture.magFilter = flag ? LinearFilter : NearestFilter;
    texture.minFilter = flag ? reducing : NearestFilter;
    texture.needsUpdate = true;
  }
}

/**
 * Makes a slice of an image. `plane` is 0, 1 or 2; other numbers become the nearest of these.
 * `objectmap` says whether the image holds labels. The last argument has no effect: things behind
 * transparent pixels can always be seen.
 */
export function create2dslice(
  volume: QivWebImage,
  plane = 0,
  decorationMode: DecorationMode | boolean = 0,
  objectmap = false,
  _transparent = true,
): Qiv2DImageSlice {
  const mode = Number(decorationMode) as DecorationMode;
  const slice = new Qiv2DImageSlice(volume, util.range(plane, 0, 2) as Plane, mode, objectmap);
  slice.initialize();
  return slice;
}

/**
 * Makes a slice of an overlay, in a plane of its image. `setsliceinmm` puts it on the image's
 * slice. `detail` is the number of pixels along a side of a large view.
 */
export function createOverlaySlice(
  overlay: VoxelMapping,
  plane: Plane,
  detail = 0,
): Qiv2DImageSlice {
  const slice = new Qiv2DImageSlice(overlay.from, plane, 0, true, { overlay, detail });
  slice.initialize();
  return slice;
}
