import { AmbientLight, OrthographicCamera, Scene, type Vector3, type WebGLRenderer } from "three";
import type { Plane } from "../../core/types.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import {
  qivOrthographicCameraControls,
  type Qiv_Viewport,
} from "../../coreweb/qiv_3dorthographiccameracontrols.js";
import { drawScene } from "../../coreweb/scenerenderer.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";

/** An object that shows an image or an overlay in one view: a slice, cards or a volume. */
export interface SceneObject {
  removefromscene(scene: Scene): void;
  cleanup(): void;
  setnexttimeforce(): void;
  interpolate(flag?: boolean): void;
}

/** The object at which the camera of a view is aimed. */
export interface ViewSubject {
  addtoscene(scene: Scene, renderer?: WebGLRenderer, camera?: OrthographicCamera): void;
  positioncamera(camera: OrthographicCamera): Vector3;
}

export interface ViewOptions {
  /** The plane of the slice, or 3 for a 3D view. Only 3D views can be turned. */
  plane: Plane | 3;
  /** Half the visible width, in millimetres. */
  width: number;
  /** How far the camera sees, in millimetres. */
  far: number;
  viewport: Qiv_Viewport;
  rotateSpeed: number;
  zoomSpeed: number;
}

/** The members of a viewer that its scenes need. */
interface DrawingViewer {
  readonly internal: { layoutcontroller: ViewerLayoutElement | null };
  readonly links: { master: DrawingViewer | null; slave: DrawingViewer | null };
  readonly scenes: ViewerScenes;
  getmaxviewers(): number;
}

/**
 * The views of a viewer and the objects in them. They are drawn on the layout's canvas, at most once in
 * an animation frame. Call `requestDraw` after changing a scene.
 */
export class ViewerScenes<Shown extends SceneObject = SceneObject> {
  views: (Qiv_SubViewer | null)[] = [];
  /** The objects that show the image, one for each view. */
  imageObjects: (Shown | null)[] = [];
  /** The objects that show the overlay, one for each view. They only exist while there is an overlay. */
  overlayObjects: (Shown | null)[] = [];
  /** False while scenes are rebuilt. Nothing is drawn then. */
  isEnabled = false;
  private isRequested = false;
  private nextPicture: { scale: number; take: (address: string) => void } | null = null;

  constructor(private readonly viewer: DrawingViewer) {}

  /** Creates a view with a camera that is aimed at the subject. */
  createView(subject: ViewSubject, options: ViewOptions): Qiv_SubViewer {
    const { renderer } = this.viewer.internal.layoutcontroller!;
    const { plane, width, far } = options;
    const scene = new Scene();
    // Surfaces reflect light divided by π. This makes up for it, so that images keep their brightness.
    scene.add(new AmbientLight(0xffffff, Math.PI));
    // The camera's top and bottom are swapped on purpose: controls and slices rely on it.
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

  /** Draws once in the next animation frame, however often it is called until then. */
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

  /** Draws immediately, together with the other viewer in the layout. */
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

  /** Draws this viewer's views, without clearing the canvas. */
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

  /** Calls `take` with the next picture of both viewers, as the data address of a PNG file. */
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

  /** Sets whether mouse, touch and keyboard move the cameras. */
  takeInput(isConnected: boolean): void {
    for (const view of this.views) {
      if (isConnected) view?.controls.connect();
      else view?.controls.remove();
    }
  }

  // Removing images

  releaseOverlay(): void {
    this.release(this.overlayObjects);
  }

  /** Removes the objects that show the image. With `keepViews`, the views stay for the next image. */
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
