import { Mesh, MeshBasicMaterial } from "three";
import * as util from "../../core/qiv_util.js";
import type { Vec3 } from "../../core/types.js";
import { createcrosshair } from "../../coreweb/qiv_3dcrosshairgeometry.js";
import {
  create3cardslice,
  type Qiv2DImageSlice,
  type Qiv_SubViewer,
} from "../../coreweb/qiv_3dorthogonalslice.js";
import { Qiv3DVolume, qiv_3dvolume } from "../../coreweb/qiv_3dvolume.js";
import { disposeMeshes } from "../../coreweb/sceneparts.js";
import type { Viewer3DElement } from "../../coreweb/viewer3delement.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { ArrowButtons } from "./arrowbuttons.js";
import {
  displayModeNames,
  limitDisplayMode,
  makeSquare,
  viewportsOf,
  type PlacedViewport,
  type ViewportRow,
} from "./displaymodes.js";
import type { DragListeners, DragMode } from "../page/draggableline.js";
import { createOrthogonalFields, shown } from "./orthogonalfields.js";
import { BaseViewerElement, type ViewerMode } from "../viewer/qivweb_baseviewerelement.js";
import { createDivider } from "./viewdivider.js";
import { drawLabels, drawReadout } from "./viewerdecorations.js";

/** What the views show at least, in millimetres. */
export interface ViewScale {
  /** Half the width. */
  width: number;
  depth: number;
}

/**
 * The four views of an orthogonal viewer: what stands in them, where they stand, and what is written
 * around them.
 */
export abstract class OrthogonalViewsElement extends BaseViewerElement {
  override readonly internal = createOrthogonalFields();
  /** The 3D view shows a volume, else three cards. */
  volumeRendering = false;

  abstract override setcoordinates(coords?: readonly number[] | null, plane?: number): void;
  /** Shows in the core controls what changed without them. */
  abstract updateDatGUIControllers(): void;

  // Scenes

  createsliceview(slice: Qiv2DImageSlice, { width, depth }: ViewScale): Qiv_SubViewer {
    const plane = slice.getplane();
    return this.createview(slice, {
      plane,
      width,
      far: 2 * depth,
      viewport: viewportsOf(1, this.cleararea)[plane],
      rotateSpeed: 10,
      zoomSpeed: this.internal.simplemode ? 0.5 : 1,
    });
  }

  create3dview(
    image: QivWebImage,
    element: Viewer3DElement,
    { width, depth }: ViewScale,
  ): Qiv_SubViewer {
    const { simplemode } = this.internal;
    const view = this.createview(element, {
      plane: 3,
      width,
      far: 2 * depth,
      viewport: viewportsOf(1, this.cleararea)[3],
      rotateSpeed: 4,
      zoomSpeed: simplemode ? 3 : 1,
    });
    if (!simplemode) view.scene.add(this.createorigin(image));
    return view;
  }

  private createorigin(image: QivWebImage): Mesh {
    const { internal } = this;
    if (internal.origin) disposeMeshes([internal.origin]);
    const [size] = image.getSpacing();
    const material = new MeshBasicMaterial({ color: 0xffffff });
    internal.origin = new Mesh(createcrosshair(4 * size, size), material);
    internal.origin.position.set(...this.getplacein3dview([0, 0, 0]));
    return internal.origin;
  }

  create3DElement(
    image: QivWebImage,
    slices: readonly Qiv2DImageSlice[],
    decorations: boolean,
    transparent: boolean,
    drawimages: boolean,
    isoverlay = false,
  ): Viewer3DElement {
    // An overlay takes after its image, since volumes have left and right exchanged.
    const asvolume = isoverlay ? this.showsvolume() : this.volumeRendering;
    const create = asvolume ? qiv_3dvolume : create3cardslice;
    return create(image, slices, decorations, transparent, drawimages, isoverlay);
  }

  /** Images too large for a volume are shown as cards. */
  private showsvolume(): boolean {
    return this.internal.slices[3] instanceof Qiv3DVolume;
  }

  /**
   * Where a place of the image, in millimetres, belongs in the scene of the 3D view: volumes are
   * shown with left and right exchanged.
   */
  getplacein3dview([x, y, z]: Vec3): Vec3 {
    const { imagedim, imagespa } = this.internal;
    return [this.showsvolume() ? (imagedim[0] - 1) * imagespa[0] - x : x, y, z];
  }

  /** Turns the 3D view to face a plane; other numbers than 0 and 2 stand for 1. */
  set3dview(plane: number, back = false): void {
    const view = this.internal.subviewers?.[3];
    const element = this.internal.slices[3];
    if (!view || !element) return;
    const faced = plane === 0 || plane === 2 ? plane : 1;
    view.controls.target.copy(element.positioncamera(view.camera, faced, back));
    this.requestDraw();
  }

  drawcrosshairs(): void {
    const { slices, slicecoord, datgui } = this.internal;
    const objects = shown(slices);
    if (!objects) return;
    for (const plane of [0, 1, 2] as const) objects[plane].drawcrosshairs(slicecoord);
    if (datgui.gui) {
      const [xcoord, ycoord, zcoord, tcoord] = slicecoord;
      Object.assign(datgui.data, { xcoord, ycoord, zcoord, tcoord });
      this.updateDatGUIControllers();
    }
    this.drawtext();
  }

  // Display modes

  setrendermodeinternal(mode = 0, force = false): void {
    const { internal } = this;
    if ((mode === internal.rendermode && !force) || !internal.subviewers?.[0]) return;
    internal.rendermode = limitDisplayMode(mode);
    internal.datgui.data.displaymode = displayModeNames[internal.rendermode];
    this.getplacedviewports().forEach((place, view) => {
      const subviewer = internal.subviewers?.[view];
      if (subviewer) subviewer.controls.normViewport = place;
    });
    this.drawlabels();
    this.requestDraw();
  }

  /** Applies a display mode, and gives the places of its views and of the area left free. */
  setRenderMode(mode = 3): ViewportRow {
    this.setrendermodeinternal(mode, true);
    this.updateDatGUIControllers();
    return viewportsOf(this.internal.rendermode, this.cleararea);
  }

  override setViewerMode(mode: ViewerMode = "full", size = 0.5): ViewerMode {
    const used = super.setViewerMode(mode, size);
    this.setRenderMode(this.internal.rendermode);
    return used;
  }

  override handleresize(): void {
    super.handleresize();
    this.setrendermodeinternal(this.internal.rendermode, true);
    this.drawcrosshairs();
    this.updateResizeObservers();
  }

  /** Where the views stand now: those of planes 0, 1 and 2, then the 3D view. */
  getplacedviewports(): PlacedViewport[] {
    const { rendermode, volume, layoutcontroller } = this.internal;
    const row = viewportsOf(rendermode, this.cleararea);
    const columns = [...(volume?.getOrientation().invaxis ?? [0, 1, 2]), 3];
    return columns.map((column) => makeSquare(row[column], layoutcontroller!.canvas));
  }

  // What is written around the views

  /** The cursor's place in the overlay, in millimetres. */
  getobjectmapcoordinates(): Vec3 {
    const { slicecoord, imagespa, objectmapshift } = this.internal;
    return imagespa.map(
      (spacing, axis) => slicecoord[axis] * spacing + objectmapshift[axis],
    ) as Vec3;
  }

  drawtext(): void {
    drawReadout(this);
  }

  /** Clears the viewer's part of the canvas and writes everything anew. */
  drawlabels(): void {
    drawLabels(this);
  }

  /** Makes the buttons in `base` unless they exist, and gives the size of their glyphs in pixels. */
  createarrowbuttons(base: HTMLElement, fontsize: number): number {
    const { internal } = this;
    if (internal.simplemode) return fontsize;
    internal.arrowbuttons ??= new ArrowButtons(base, {
      step: (axis, by) => this.stepcursor(axis, by),
      playStopMovie: (play) => this.playStopMovie(play),
      changeRate: (by) => {
        const { data } = internal.datgui;
        data.rate = util.range((data.rate || 20) + by, 5, 50);
      },
    });
    const size = util.range(Math.round(2 * fontsize), 20, 30);
    internal.arrowbuttons.setSize(size);
    return size;
  }

  hidearrowbuttons(from = 0): void {
    this.internal.arrowbuttons?.hide(from);
  }

  private stepcursor(axis: number, by: number): void {
    const { slicecoord, maxnumframes } = this.internal;
    const next = slicecoord.map((index, i) => (i === axis ? index + by : index));
    next[3] = util.cyclicrange(next[3], maxnumframes);
    this.setcoordinates(next);
  }

  // The line between two viewers

  /** Shows it where two viewers meet, and only there. */
  createmidline(): void {
    const { internal } = this;
    const [start, share] = this.cleararea;
    if (!this.is_slave_viewer || share <= 0.05 || share >= 0.95) {
      internal.midline?.hide();
      return;
    }
    internal.midline ??= createDivider(this);
    const layout = internal.layoutcontroller!;
    const left = start * layout.getviewerwidth() + layout.getviewerleft();
    internal.midline.show(left, layout.getviewertop(), layout.getviewerheight());
  }

  /** Gives whether the event had to do with the line. */
  handleSeparator(event: MouseEvent, mode: DragMode, listeners: DragListeners): boolean {
    return this.internal.midline?.handle(event, mode, listeners) ?? false;
  }
}
