import { AmbientLight, OrthographicCamera, Scene, type Vector3, type WebGLRenderer } from "three";
import type { Plane } from "../../core/types.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import {
  qivOrthographicCameraControls,
  type Qiv_Viewport,
} from "../../coreweb/qiv_3dorthographiccameracontrols.js";
import { ObservedViewerElement } from "./observedviewerelement.js";
import type { BaseViewerElement } from "./qivweb_baseviewerelement.js";
import type { SceneObject } from "./viewerfields.js";
import type { SnapShotController } from "./viewerobservers.js";

/** What a view shows and is aimed at. */
export interface ViewSubject {
  addtoscene(scene: Scene, renderer?: WebGLRenderer, camera?: OrthographicCamera): void;
  positioncamera(camera: OrthographicCamera): Vector3;
}

export interface ViewOptions {
  /** 3 for a 3D view, which alone can turn. */
  plane: Plane | 3;
  /** Half the width that the view shows, and how far its camera sees, in millimetres. */
  width: number;
  far: number;
  viewport: Qiv_Viewport;
  rotateSpeed: number;
  zoomSpeed: number;
}

/**
 * Draws the views of a viewer on the canvas of its layout when something changed, once in a frame:
 * whoever changes a scene calls `requestDraw`.
 */
export abstract class DrawnViewerElement extends ObservedViewerElement {
  is_slave_viewer = false;
  slave_viewer: BaseViewerElement | null = null;
  master_viewer: BaseViewerElement | null = null;
  enable_renderloop_flag = false;

  abstract playStopMovie(val?: boolean): void;
  abstract clearcolorscale(): void;
  /** Writes everything that stands around the views, in colours that suit the canvas. */
  abstract drawlabels(): void;

  /** Of the views, how many may be drawn. */
  getmaxviewers(): number {
    return this.internal.subviewers?.length ?? 0;
  }

  /** A new view with a camera aimed at its subject. */
  protected createview(subject: ViewSubject, options: ViewOptions): Qiv_SubViewer {
    const { renderer } = this.internal.layoutcontroller!;
    const { plane, width, far } = options;
    const scene = new Scene();
    // A surface gives back a πth of the light, in each direction.
    scene.add(new AmbientLight(0xffffff, Math.PI));
    // The picture stands on its head for the camera; controls and slices count on it.
    const camera = new OrthographicCamera(-width, width, -width, width, 0.01, far);
    subject.addtoscene(scene, renderer, camera);
    const target = subject.positioncamera(camera);
    const controls = new qivOrthographicCameraControls(camera, plane, target, renderer.domElement);
    controls.rotateSpeed = options.rotateSpeed;
    controls.zoomSpeed = options.zoomSpeed;
    controls.panSpeed = 5;
    controls.normViewport = options.viewport;
    controls.addEventListener("redraw", () => this.requestDraw());
    return { scene, camera, controls };
  }

  /** Stops drawing, and the movie, while scenes are rebuilt. */
  disable_renderloop(): void {
    this.enable_renderloop_flag = false;
    this.playStopMovie(false);
    this.internal.play_movie_controller?.updateDisplay();
  }

  /** Allows drawing again; `requestDraw` or `renderloop` then draws. */
  enable_renderloop(): void {
    this.enable_renderloop_flag = true;
  }

  /** Draws in the next animation frame, however often it is asked to. */
  requestDraw(): void {
    if (this.master_viewer) {
      this.master_viewer.requestDraw();
      return;
    }
    const { internal } = this;
    if (internal.pending_render || !(this.enable_renderloop_flag || this.slave_viewer)) return;
    internal.pending_render = true;
    requestAnimationFrame(() => {
      internal.pending_render = false;
      this.renderloop();
    });
  }

  /** Draws at once, with the other viewer of the layout. */
  renderloop(): 0 {
    if (this.master_viewer) return this.master_viewer.renderloop();
    const layout = this.internal.layoutcontroller!;
    const draw = () => {
      if (this.enable_renderloop_flag || this.slave_viewer) layout.renderer.clear();
      this.drawviews();
      this.slave_viewer?.drawviews();
    };
    for (const viewer of [this, this.slave_viewer]) {
      if (viewer?.internal.preservesnapshot) viewer.handoverpicture(layout.takepicture(draw));
    }
    draw();
    return 0;
  }

  /** Draws the views over what is there. */
  protected drawviews(): void {
    if (!this.enable_renderloop_flag) return;
    const { renderer } = this.internal.layoutcontroller!;
    const count = this.getmaxviewers();
    this.internal.subviewers?.forEach((view, i) => {
      if (!view) return;
      const { x0, y0, x1, y1 } = view.controls.normViewport;
      const isShown =
        x1 - x0 > 0.01 && y1 - y0 > 0.01 && view.controls.update(renderer) && i < count;
      view.controls.enabled = isShown;
      if (isShown) renderer.render(view.scene, view.camera);
    });
  }

  private handoverpicture(address: string): void {
    const { internal } = this;
    internal.preservesnapshot = false;
    internal.snapshotcontroller?.update(address, !internal.simplemode);
  }

  setSnapShotController(controller: SnapShotController): void {
    this.internal.snapshotcontroller = controller;
  }

  getSnapShotController(): SnapShotController | null {
    return this.internal.snapshotcontroller;
  }

  /** Hands the next picture to `controller`. */
  savenextrender(controller: SnapShotController): true {
    this.internal.preservesnapshot = true;
    this.internal.snapshotcontroller = controller;
    this.requestDraw();
    return true;
  }

  /** Lays the page out for its present size. */
  handleresize(): void {
    const layout = this.internal.layoutcontroller;
    if (!layout || !(layout.getviewerwidth() >= 2)) return;
    if (!this.is_slave_viewer) layout.handleresize();
    for (const view of this.internal.subviewers ?? []) view?.controls.handleResize();
    this.requestDraw();
  }

  handleColorModeChange(dark = true): void {
    this.internal.layoutcontroller!.setDarkMode(dark);
    this.handleresize();
  }

  resetViewers(): void {
    for (const view of this.internal.subviewers ?? []) view?.controls.reset();
    this.requestDraw();
  }

  /** A factor below 1 magnifies. */
  zoomViewers(factor = 0.9): void {
    for (const view of this.internal.subviewers ?? []) {
      view?.controls.zoomCamera(factor);
      view?.controls.update();
    }
    this.requestDraw();
  }

  // Letting go of images

  /** Frees the overlay and what shows it. */
  deleteoldobjectmap(): void {
    this.clearcolorscale();
    const { internal } = this;
    this.releaseobjects(internal.overlayslices);
    internal.objectmap = null;
  }

  /** Frees what shows the image. Only with `samesize` do the views and the overlay stay. */
  deleteoldimage(samesize = false): void {
    if (!samesize) this.deleteoldobjectmap();
    const { volume, subviewers, slices } = this.internal;
    if (!volume || !subviewers) return;
    this.releaseobjects(slices);
    if (samesize) return;
    subviewers.forEach((view, i) => {
      view?.controls.remove();
      subviewers[i] = null;
    });
  }

  private releaseobjects(objects: (SceneObject | null)[] | null): void {
    const { subviewers } = this.internal;
    objects?.forEach((object, i) => {
      const scene = subviewers?.[i]?.scene;
      if (!object || !scene) return;
      object.removefromscene(scene);
      object.cleanup();
      objects[i] = null;
    });
  }
}
