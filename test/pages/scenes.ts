/** Scenes as the viewers build them, for tests that look at pixels and steer cameras. */
import { OrthographicCamera, Scene } from "three";
import * as util from "../../src/core/qiv_util.js";
import type { ColorMapperFunction } from "../../src/core/qiv_util.js";
import type { Plane, Vec3 } from "../../src/core/types.js";
import { create3cardslice } from "../../src/coreweb/cardslice.js";
import {
  create2dslice,
  createOverlaySlice,
  type Qiv2DImageSlice,
  type Qiv_SubViewer,
} from "../../src/coreweb/qiv_3dorthogonalslice.js";
import { qivOrthographicCameraControls } from "../../src/coreweb/qiv_3dorthographiccameracontrols.js";
import { qiv_3dvolume } from "../../src/coreweb/qiv_3dvolume.js";
import { setSides } from "../../src/coreweb/patientview.js";
import { createRenderer } from "../../src/coreweb/scenerenderer.js";
import type { Viewer3DElement } from "../../src/coreweb/viewer3delement.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import { mapVoxels, type VoxelMapping } from "../../src/dataobjects/voxelmapping.js";
import { QivImageSlicer } from "../../src/algorithms/slices/qiv_imageslicer.js";
import { colorsAt, pixelOf } from "./viewpixels.js";

async function loadImage(name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(`/images/${name}`, "None");
  return image;
}

/** Left and bottom of each view's quarter: planes 0, 1 and 2, and the 3D view. */
const corners = [
  [0.5, 0.5],
  [0, 0.5],
  [0, 0],
  [0.5, 0],
];

/**
 * One image with what shows it: `slices[n]` belongs to view n for planes 0 to 2, and `element` to
 * the 3D view at index 3. `show` relies on this order.
 */
interface Layer {
  image: QivWebImage;
  slices: Qiv2DImageSlice[];
  element: Viewer3DElement;
  mapper?: ColorMapperFunction;
}

/** The three slice views and the 3D view of an image, on a canvas of its own. */
class Stage {
  readonly renderer = createRenderer();
  readonly views: Qiv_SubViewer[] = [];
  readonly layers: Layer[] = [];
  readonly picks: unknown[] = [];
  readonly plainPayload = {
    image: null,
    objectmap: null,
    interpolate: false,
    objinterpolate: false,
    isfunctional: false,
  };
  /**
   * Voxel indices the slices were last shown at. They start at half of each dimension, rounded
   * down, so 91 voxels give 45.
   */
  cursor: Vec3;

  constructor(
    readonly image: QivWebImage,
    readonly asVolume = false,
    readonly size = 800,
  ) {
    const { domElement } = this.renderer;
    document.body.replaceChildren(domElement);
    Object.assign(document.body.style, { margin: "0", background: "black" });
    this.renderer.setSize(size, size);
    this.cursor = image
      .getDimensions()
      .slice(0, 3)
      .map((count) => Math.floor(count / 2)) as Vec3;
    const slices = [0, 1, 2].map((plane) => create2dslice(image, plane, 2));
    // The first layer must exist before the views are made, because each camera is positioned by
    // the element that its view shows.
    const layer = this.addLayer(image, slices);
    // The largest extent sizes the cameras alike, so that the four views share one scale: a reach
    // of 200 makes them 240 wide, with the far plane at 800.
    const reach = Math.max(...image.getImageSize());
    corners.forEach(([x0, y0], plane) => {
      const scene = new Scene();
      const width = 0.6 * reach;
      const camera = new OrthographicCamera(-width, width, -width, width, 0.01, 4 * reach);
      const shown = plane === 3 ? layer.element : layer.slices[plane];
      shown.addtoscene(scene);
      if (plane === 3) setSides(scene, image);
      const target = shown.positioncamera(camera);
      const controls = new qivOrthographicCameraControls(
        camera,
        plane as Plane | 3,
        target,
        domElement,
      );
      controls.rotateSpeed = plane === 3 ? 4 : 10;
      controls.zoomSpeed = 1;
      // The four controls listen on one canvas, so each gets its quarter as fractions counted from
      // the left and from below. Plane 1 with [0, 0.5] is thus at the top left. `pixelOf` uses the
      // same numbers.
      controls.normViewport = { x0, y0, x1: x0 + 0.5, y1: y0 + 0.5 };
      // The place is copied into a new array, so that a caller that reuses its own array can't
      // change picks that are already recorded.
      controls.coordinateChangeCallback = (place, ...rest) =>
        this.picks.push([[...place], ...rest]);
      controls.addEventListener("redraw", () => this.requestDraw());
      this.views.push({ scene, camera, controls });
    });
  }

  private addLayer(
    image: QivWebImage,
    slices: Qiv2DImageSlice[],
    overlay: VoxelMapping | null = null,
  ): Layer {
    const create3d = this.asVolume ? qiv_3dvolume : create3cardslice;
    // The two flags in the middle are opposites: the base image passes true and false, an overlay
    // false and true.
    const element = create3d(image, slices, !overlay, overlay !== null, true, overlay);
    const layer = { image, slices, element };
    this.layers.push(layer);
    return layer;
  }

  /**
   * Call this after construction and at most once: `show` takes the overlay from `layers[1]` and
   * would not move a third layer.
   */
  setOverlay(image: QivWebImage): void {
    const mapping = mapVoxels(this.image, image);
    const planes = [0, 1, 2] as const;
    const { slices, element } = this.addLayer(
      image,
      planes.map((plane) => createOverlaySlice(mapping, plane)),
      mapping,
    );
    slices.forEach((slice, plane) => slice.addtoscene(this.views[plane].scene));
    element.addtoscene(this.views[3].scene);
  }

  /** Shows the slices through `cursor`, in voxels of the image. */
  show(cursor: Vec3, mapper: ColorMapperFunction, overlayMapper?: ColorMapperFunction): void {
    this.cursor = cursor;
    const [under, over] = this.layers;
    const spacing = this.image.getSpacing();
    for (const plane of [0, 1, 2] as Plane[]) {
      // The base slice moves first, because the overlay's slice and 3D element are then placed
      // with that slice as an argument.
      under.slices[plane].setsliceno(cursor[plane], 0, mapper, true);
      under.slices[plane].updatecameraclip(this.views[plane].camera, 0.5 * Math.max(...spacing));
      under.slices[plane].drawcrosshairs(cursor);
      under.element.updatecoordinates(plane);
      if (over) {
        // The overlay has voxels of its own, so it is placed in millimetres of the base image:
        // index 45 with a spacing of 2 becomes 90.
        const place = cursor[plane] * spacing[plane];
        over.slices[plane].setsliceinmm(under.slices[plane], place, 0, overlayMapper, true);
        over.element.updatecoordinatesinmm(under.slices[plane], plane);
      }
    }
  }

  /**
   * True from a request until its animation frame starts, so that several redraw events within a
   * frame lead to one draw.
   */
  private pending = false;
  draws = 0;

  requestDraw(): void {
    if (this.pending) return;
    this.pending = true;
    requestAnimationFrame(() => {
      // Cleared before drawing, so that a redraw requested by the controls during `draw` gets a
      // frame of its own instead of being dropped.
      this.pending = false;
      this.draw();
    });
  }

  draw(): void {
    this.draws++;
    this.renderer.clear();
    for (const { scene, camera, controls } of this.views) {
      // The result of `update` decides whether a view is drawn now; a view that is refused stays
      // blank, as the canvas was cleared before the loop.
      controls.enabled = controls.update(this.renderer);
      if (controls.enabled) this.renderer.render(scene, camera);
    }
  }

  /** Where a voxel appears: pixels from the top left corner. */
  placeOf(view: number, voxel: Vec3): [number, number] {
    const spacing = this.image.getSpacing();
    const place = voxel.map((index, axis) => index * spacing[axis]) as Vec3;
    return pixelOf(this.views[view], place);
  }

  /** Draws, and reads red, green, blue and alpha at places in pixels from the top left corner. */
  colorsAt(places: [number, number][]): number[][] {
    // WebGL may empty its drawing buffer once the browser has shown it, so pixels have to be read
    // in the same task that draws them.
    this.draw();
    return colorsAt(this.renderer, places);
  }
}

const scenes = { Stage, QivWebImage, QivImageSlicer, create2dslice, loadImage, util };
export type Scenes = typeof scenes;
// Code that a test evaluates in the page can't see the bindings of a module, so they go on the
// global object.
Object.assign(globalThis, { scenes });
