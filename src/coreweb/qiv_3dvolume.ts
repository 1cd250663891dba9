import {
  AlwaysDepth,
  Data3DTexture,
  DataTexture,
  DoubleSide,
  GLSL3,
  LinearFilter,
  Matrix4,
  Mesh,
  NearestFilter,
  RedFormat,
  ShaderMaterial,
  Vector2,
  Vector3,
  type OrthographicCamera,
  type Scene,
  type WebGLRenderer,
} from "three";
import type { ColorMapperFunction } from "../core/qiv_util.js";
import type { Plane, Vec3, VoxelArray } from "../core/types.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../dataobjects/voxelmapping.js";
import { aimAtPatient } from "./patientview.js";
import type { ColorMapControllerPayload } from "./colormappayload.js";
import { ImageVolumeGeometry } from "./qiv_3dimagevolumegeometry.js";
import { create3cardslice } from "./cardslice.js";
import type { Qiv2DImageSlice } from "./qiv_3dorthogonalslice.js";
import { getVolumeLimit, VolumeRenderShader } from "./qiv_3dvolrenutils.js";
import { createAlert } from "./qiv_webutil.js";
import { createImageFrame, disposeMeshes } from "./sceneparts.js";
import type { Viewer3DElement } from "./viewer3delement.js";
import {
  chooseByteMapping,
  cropBounds,
  makeLabelBytes,
  makeVolumeBytes,
  type ByteMapping,
} from "./volumebytes.js";

/** The length of a ray's steps in voxels, for a quality of 1, 2 or 3. */
function stepSizeOf(quality: number): number {
  if (quality < 2) return 3;
  return quality > 2 ? 0.5 : 1;
}

/** Makes a table of greys for the values of an image. Small values are dark and transparent. */
function makeColorTable(): DataTexture {
  const colors = Uint8Array.from({ length: 4 * 256 }, (_, i) => Math.floor(i / 4));
  const table = new DataTexture(colors, 256, 1);
  table.magFilter = table.minFilter = LinearFilter;
  table.needsUpdate = true;
  return table;
}

/**
 * The matrix that turns a place in an image into a place in its overlay. Both run from 0 to 1 along
 * each axis.
 */
function placeInOverlay({ from, to, matrix }: VoxelMapping): Matrix4 {
  const [counts, others] = [from, to].map((image) => image.getDimensions());
  const rows = matrix.map((row, r) => {
    const shift = row[3] + 0.5 - 0.5 * (row[0] + row[1] + row[2]);
    return [...row.slice(0, 3).map((step, c) => step * counts[c]), shift].map((v) => v / others[r]);
  });
  const [x, y, z] = rows as [number, number, number, number][];
  return new Matrix4(...x, ...y, ...z, 0, 0, 0, 1);
}

/** The number of an overlay's voxels along one voxel of its image, for each axis of the image. */
function finenessOf({ matrix }: VoxelMapping): number[] {
  return [0, 1, 2].map((axis) => Math.hypot(...matrix.map((row) => row[axis])));
}

/**
 * Shows the first frame of an image, or of its overlay, by casting rays through the image's box.
 */
export class Qiv3DVolume implements Viewer3DElement {
  private readonly isoverlay: boolean;
  /** The dimensions of the image, also for an overlay. */
  private readonly dimensions: Vec3;
  private readonly fineness: number[];
  private mapping!: ByteMapping;
  private data!: Data3DTexture;
  /** The voxels from which `data` was made. */
  private voxels!: VoxelArray;
  /** Whether `data` holds places in a palette, as it does for labels, and not intensities. */
  private showsLabels = false;
  private colors!: DataTexture;
  private material!: ShaderMaterial;
  private box!: Mesh;
  private frame: Mesh[] = [];
  private lastTransferFunction: ColorMapperFunction | null = null;
  private view: { scene: Scene; renderer: WebGLRenderer; camera: OrthographicCamera } | null = null;

  constructor(
    private readonly volume: QivWebImage,
    private readonly slices: readonly Qiv2DImageSlice[],
    private readonly hasdecorations: boolean,
    private readonly overlay: VoxelMapping | null,
  ) {
    this.isoverlay = overlay !== null;
    this.dimensions = (overlay?.from ?? volume).getDimensions().slice(0, 3) as Vec3;
    this.fineness = overlay ? finenessOf(overlay) : [1, 1, 1];
  }

  initialize(): void {
    if (this.hasdecorations) this.frame = createImageFrame(this.slices);
  }

  createVolume(): void {
    const { volume, overlay, dimensions, isoverlay, fineness } = this;
    this.mapping = chooseByteMapping(volume, isoverlay);
    this.voxels = volume.voxels;
    const [x, y, z] = volume.getDimensions();
    this.data = new Data3DTexture(makeVolumeBytes(volume, this.mapping), x, y, z);
    this.data.format = RedFormat;
    this.data.unpackAlignment = 1;
    this.data.magFilter = this.data.minFilter = isoverlay ? NearestFilter : LinearFilter;
    this.data.needsUpdate = true;
    this.colors = makeColorTable();

    const spacing = (overlay?.from ?? volume).getSpacing().slice(0, 3) as Vec3;
    const reach = dimensions.map((count, axis) => 1.5 / Math.min(fineness[axis], 1) / count);
    const uniforms = {
      u_size: new Vector3(...dimensions),
      u_spacing: new Vector3(1, 1, 1).divide(new Vector3(...spacing)),
      u_todata: overlay ? placeInOverlay(overlay) : new Matrix4(),
      u_reach: new Vector3(...reach),
      u_renderstyle: 1,
      u_renderthreshold: isoverlay ? 0 : 0.15,
      u_clim: new Vector2(0, 1),
      u_zero: isoverlay ? this.toValue(0) : 0,
      u_haslabels: false,
      u_opacity: isoverlay ? 1 : 0.5,
      u_stepsize: isoverlay ? 2 : 1,
      u_boundsmin: new Vector3(0, 0, 0),
      u_boundsmax: new Vector3(1, 1, 1),
      u_data: this.data,
      u_cmdata: this.colors,
    };
    this.material = new ShaderMaterial({
      ...VolumeRenderShader,
      glslVersion: GLSL3,
      uniforms: Object.fromEntries(
        Object.entries(uniforms).map(([name, value]) => [name, { value }]),
      ),
      // Mirrored scenes turn triangles round, so both sides are drawn. On the faces towards the
      // camera the shader draws nothing.
      side: DoubleSide,
    });
    this.box = new Mesh(new ImageVolumeGeometry(dimensions, spacing), this.material);
    // An overlay shows through its image, and both lie behind whatever else stands in the box.
    this.box.renderOrder = isoverlay ? -1 : -2;
    if (isoverlay) this.material.depthFunc = AlwaysDepth;
  }

  cleanup(): void {
    disposeMeshes([this.box, ...this.frame]);
    this.data.dispose();
    this.colors.dispose();
    this.view = null;
  }

  addtoscene(scene: Scene, renderer?: WebGLRenderer, camera?: OrthographicCamera): void {
    this.view = renderer && camera ? { scene, renderer, camera } : null;
    scene.add(this.box, ...this.frame);
  }

  removefromscene(scene: Scene): void {
    scene.remove(this.box, ...this.frame);
  }

  /** These do nothing: a volume always shows all slices. */
  updatecoordinates(): void {}
  updatecoordinatesinmm(): void {}
  setnexttimeforce(): void {}

  positioncamera(camera: OrthographicCamera, plane: Plane = 1, fromback = true): Vector3 {
    return aimAtPatient(camera, this.volume, this.slices, plane, fromback);
  }

  showdecorations(show = false): void {
    for (const mesh of this.frame) mesh.visible = show;
  }

  /**
   * Blends neighbouring voxels, or shows each as a block. A change sends the whole volume to the
   * graphics processor again, and is drawn at once.
   */
  interpolate(flag = false): void {
    const filter = flag ? LinearFilter : NearestFilter;
    if (filter === this.data.magFilter) return;
    this.data.magFilter = this.data.minFilter = filter;
    this.data.needsUpdate = true;
    this.view?.renderer.render(this.view.scene, this.view.camera);
  }

  showimage(mode = true): void {
    this.box.visible = mode;
  }

  updateColormap(
    payload: ColorMapControllerPayload,
    transferfunction?: ColorMapperFunction | null,
  ): void {
    const { mip, min, max, isothreshold, quality, crop } = payload.volumerendering;
    const { uniforms } = this.material;
    if (!this.isoverlay) {
      const [low, high, threshold] = [min, max, isothreshold].map((v) => this.toValue(v));
      uniforms.u_renderstyle.value = mip ? 0 : 1;
      uniforms.u_clim.value.set(low, high > low ? high : low + 1 / 255);
      uniforms.u_renderthreshold.value = threshold;
    }
    uniforms.u_stepsize.value = stepSizeOf(quality) / Math.max(...this.fineness, 1);
    const [low, high] = cropBounds(crop, this.dimensions);
    uniforms.u_boundsmin.value.set(...low);
    uniforms.u_boundsmax.value.set(...high);
    if (this.isoverlay && transferfunction) this.recolor(transferfunction, payload);
  }

  /** Turns an intensity into the value that the shader reads, from 0 to 1. */
  private toValue(intensity: number): number {
    return ((intensity - this.mapping.minintensity) * this.mapping.intensityscale) / 255;
  }

  /**
   * Makes the bytes of the volume again if needed: when other voxels are shown, since small
   * clusters may be left out, or when the voxels have become labels. For labels the bytes hold
   * places in the palette, since the labels' own numbers may not fit.
   */
  private fill(transferfunction: ColorMapperFunction, showsLabels: boolean): void {
    const { mapping } = transferfunction;
    const voxels = mapping.voxels ?? this.volume.voxels;
    if (voxels === this.voxels && showsLabels === this.showsLabels) return;
    Object.assign(this, { voxels, showsLabels });
    this.data.image.data = showsLabels
      ? makeLabelBytes(this.volume, mapping)
      : makeVolumeBytes(this.volume, this.mapping, voxels);
    this.data.needsUpdate = true;
    const { uniforms } = this.material;
    uniforms.u_haslabels.value = showsLabels;
    uniforms.u_zero.value = showsLabels ? 0 : this.toValue(0);
  }

  private recolor(
    transferfunction: ColorMapperFunction,
    { isfunctional, objinterpolate }: ColorMapControllerPayload,
  ): void {
    if (transferfunction === this.lastTransferFunction) return;
    this.lastTransferFunction = transferfunction;
    this.fill(transferfunction, !objinterpolate);
    const { minintensity, intensityscale } = this.mapping;
    const { palette } = transferfunction.mapping;
    const table = this.colors.image.data as Uint8Array;
    const color = [0, 0, 0, 0];
    const colorOf = (byte: number): Iterable<number> => {
      if (this.showsLabels) return palette.subarray(4 * byte, 4 * byte + 3);
      // Index -1 asks for the colour of a value itself, even if small clusters are hidden.
      transferfunction([byte / intensityscale + minintensity], -1, color);
      return color;
    };
    for (let byte = 0; byte < 256; byte++) {
      const [red = 0, green = 0, blue = 0] = colorOf(byte);
      table.set([red, green, blue, red + green + blue > 0 ? 255 : 0], 4 * byte);
    }
    this.colors.magFilter = this.colors.minFilter = isfunctional ? LinearFilter : NearestFilter;
    this.colors.needsUpdate = true;
  }
}

/**
 * Shows the first frame of an image as a volume. `slices` holds the image's slices in planes 0, 1
 * and 2. For an overlay, `overlay` says where it lies in its image. If the image is too large for
 * the graphics processor, its slices are shown as cards instead, and the user is told.
 */
export function qiv_3dvolume(
  volume: QivWebImage,
  slices: readonly Qiv2DImageSlice[],
  decorations = false,
  transparent = false,
  imageplane = true,
  overlay: VoxelMapping | null = null,
): Viewer3DElement {
  if (Math.max(...volume.getDimensions().slice(0, 3)) > getVolumeLimit()) {
    createAlert("This image is too large to be shown as a volume. The 3D view shows its slices.");
    return create3cardslice(volume, slices, decorations, transparent, imageplane);
  }
  const element = new Qiv3DVolume(volume, slices, decorations, overlay);
  element.initialize();
  element.createVolume();
  return element;
}
