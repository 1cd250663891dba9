import { AmbientLight, OrthographicCamera, Scene, type Vector3, type WebGLRenderer } from "three";
import type { Plane } from "../../core/types.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import {
  qivOrthographicCameraControls,
  type Qiv_Viewport,
} from "../../coreweb/qiv_3dorthographiccameracontrols.js";
import { drawScene } from "../../coreweb/scenerenderer.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";

/** What a viewer shows in one of its views: a slice, cards or a volume. */
export interface SceneObject {
  removefromscene(scene: Scene): void;
  cleanup(): void;
  setnexttimeforce(): void;
  interpolate(flag?: boolean): void;
}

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

/** A viewer that draws its scenes, perhaps with another one in the same layout. */
interface DrawingViewer {
  readonly internal: { layoutcontroller: ViewerLayoutElement | null };
  readonly links: { master: DrawingViewer | null; slave: DrawingViewer | null };
  readonly scenes: ViewerScenes;
  getmaxviewers(): number;
}

/**
 * The views of a viewer and what stands in them. Draws them on the canvas of the layout when something
 * changed, once in a frame: whoever changes a scene calls `requestDraw`.
 */
export class ViewerScenes<Shown extends SceneObject = SceneObject> {
  views: (Qiv_SubViewer | null)[] = [];
  /** Entry i of both shows in view i. An overlay is shown exactly when the first entry exists. */
  imageObjects: (Shown | null)[] = [];
  overlayObjects: (Shown | null)[] = [];
  /** Nothing is drawn while scenes are rebuilt. */
  isEnabled = false;
  private isRequested = false;
  private nextPicture: { scale: number; take: (address: string) => void } | null = null;

  constructor(private readonly viewer: DrawingViewer) {}

  /** A new view with a camera aimed at its subject. */
  createView(subject: ViewSubject, options: ViewOptions): Qiv_SubViewer {
    const { renderer } = this.viewer.internal.layoutcontroller!;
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
    controls.normViewport = options.viewport;
    controls.addEventListener("redraw", () => this.requestDraw());
    return { scene, camera, controls };
  }

  // Drawing

  /** Draws in the next animation frame, however often it is asked to. */
  requestDraw(): void {
    const { master, slave } = this.viewer.links;
    if (master) {
      master.scenes.requestDraw();
      return;
    }
    if (this.isRequested || !(this.isEnabled || slave)) return;
    this.isRequested = true;
    requestAnimationFrame(() => {
      this.isRequested = false;
      this.draw();
    });
  }

  /** Draws at once, with the other viewer of the layout. */
  draw(): void {
    const { links, internal } = this.viewer;
    const { master, slave } = links;
    if (master) {
      master.scenes.draw();
      return;
    }
    const layout = internal.layoutcontroller!;
    const draw = () => {
      if (this.isEnabled || slave) layout.renderer.clear();
      this.drawViews();
      slave?.scenes.drawViews();
    };
    for (const scenes of [this, slave?.scenes]) {
      const picture = scenes?.nextPicture;
      if (!picture) continue;
      scenes.nextPicture = null;
      picture.take(layout.takePicture(draw, picture.scale));
    }
    draw();
  }

  /** Draws the views over what is there. */
  private drawViews(): void {
    if (!this.isEnabled) return;
    const { renderer } = this.viewer.internal.layoutcontroller!;
    const count = this.viewer.getmaxviewers();
    this.views.forEach((view, i) => {
      if (!view) return;
      const { x0, y0, x1, y1 } = view.controls.normViewport;
      const isShown =
        x1 - x0 > 0.01 && y1 - y0 > 0.01 && view.controls.update(renderer) && i < count;
      view.controls.enabled = isShown;
      if (isShown) drawScene(renderer, view.scene, view.camera);
    });
  }

  /** Hands over the next picture, with both viewers of the layout, as the data address of a PNG. */
  requestPicture(scale: number, take: (address: string) => void): void {
    this.nextPicture = { scale, take };
    this.requestDraw();
  }

  // Cameras

  resetCameras(): void {
    for (const view of this.views) view?.controls.reset();
    this.requestDraw();
  }

  /** A factor below 1 magnifies. */
  zoom(factor: number): void {
    for (const view of this.views) {
      view?.controls.zoomCamera(factor);
      view?.controls.update();
    }
    this.requestDraw();
  }

  /** Whether mouse, touch and keys steer the cameras. */
  takeInput(isConnected: boolean): void {
    for (const view of this.views) {
      if (isConnected) view?.controls.connect();
      else view?.controls.remove();
    }
  }

  // Letting go of images

  releaseOverlay(): void {
    this.release(this.overlayObjects);
  }

  /** With `keepViews`, the next image shows in the same views. */
  releaseImage(keepViews: boolean): void {
    this.release(this.imageObjects);
    if (keepViews) return;
    this.views.forEach((view, i) => {
      view?.controls.remove();
      this.views[i] = null;
    });
  }

  private release(objects: (Shown | null)[]): void {
    objects.forEach((object, i) => {
      const scene = this.views[i]?.scene;
      if (!object || !scene) return;
      object.removefromscene(scene);
      object.cleanup();
      objects[i] = null;
    });
  }
}
