import type { Mesh, OrthographicCamera, Scene, Vector3 } from "three";
import type { Plane } from "../core/types.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import { aimAtPatient } from "./patientview.js";
import type { Qiv2DImageSlice } from "./qiv_3dorthogonalslice.js";
import { createImageFrame, createOutline, disposeMeshes } from "./sceneparts.js";
import type { Viewer3DElement } from "./viewer3delement.js";

const outlineColor = 0xaa6622;

/**
 * Shows an image in a 3D view by three cards, one for each of its slices. The slices belong to the
 * caller, who also frees them.
 */
export class Qiv3DCardSlice implements Viewer3DElement {
  private cards: Mesh[] = [];
  private outlines: Mesh[] = [];
  private frame: Mesh[] = [];

  constructor(
    private readonly volume: QivWebImage,
    private readonly slices: readonly Qiv2DImageSlice[],
    private readonly hasdecorations: boolean,
    private readonly istransparent: boolean,
    private readonly hasimageplane: boolean,
  ) {}

  initialize(): void {
    if (!this.hasimageplane) return;
    this.cards = this.slices.map((slice) => slice.createPicture(this.istransparent));
    if (!this.hasdecorations) return;
    this.outlines = this.slices.map((slice) => createOutline(slice.getplanepoints(), outlineColor));
    this.frame = createImageFrame(this.slices);
    for (const plane of [0, 1, 2] as const) this.updatecoordinates(plane);
  }

  private getMeshes(): Mesh[] {
    return [...this.cards, ...this.outlines, ...this.frame];
  }

  cleanup(): void {
    disposeMeshes(this.getMeshes());
  }

  addtoscene(scene: Scene): void {
    for (const mesh of this.getMeshes()) scene.add(mesh);
  }

  removefromscene(scene: Scene): void {
    scene.remove(...this.getMeshes());
  }

  updatecoordinates(plane: Plane): void {
    this.updatecoordinatesinmm(this.slices[plane], plane);
  }

  updatecoordinatesinmm(master: Qiv2DImageSlice, plane: Plane): void {
    const offset = master.getsliceoffset();
    this.cards[plane]?.position.set(...offset);
    this.outlines[plane]?.position.set(...offset);
  }

  positioncamera(camera: OrthographicCamera, plane: Plane = 1, fromback = true): Vector3 {
    return aimAtPatient(camera, this.volume, this.slices, plane, fromback);
  }

  /** These do nothing: the cards show the slices' own pictures, with their colours and filter. */
  setnexttimeforce(): void {}
  interpolate(): void {}
  updateColormap(): void {}

  showimage(flag = false): void {
    for (const card of this.cards) card.visible = flag;
    if (!flag) for (const outline of this.outlines) outline.visible = false;
  }

  showdecorations(flag = false): void {
    for (const mesh of [...this.outlines, ...this.frame]) mesh.visible = flag;
  }
}

/**
 * Shows three slices of an image as cards in its 3D view. `slices` holds those in planes 0, 1 and
 * 2. Without `imageplane` nothing is shown, not even decorations.
 */
export function create3cardslice(
  volume: QivWebImage,
  slices: readonly Qiv2DImageSlice[],
  decorations = false,
  transparent = false,
  imageplane = true,
): Viewer3DElement {
  const element = new Qiv3DCardSlice(volume, slices, decorations, transparent, imageplane);
  element.initialize();
  return element;
}
