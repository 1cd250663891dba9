import {
  EventDispatcher,
  Quaternion,
  Vector2,
  Vector3,
  type OrthographicCamera,
  type WebGLRenderer,
} from "three";
import {
  pixelsOfView,
  readCameraRecord,
  type CameraRecord,
  type Qiv_Viewport,
} from "./viewgeometry.js";

interface MotionEvents {
  /** The camera moved, or was reset or restored. */
  change: object;
  /** Start and end of a gesture. */
  start: object;
  end: object;
  /** The picture is out of date. Call `update` before drawing it again. */
  redraw: object;
}

/** A drag since the last `update`: where it began, and where it is now. */
interface Drag<Place> {
  start: Place;
  end: Place;
}

/**
 * Turns, zooms and moves the camera of one view. Input only notes the drags; `update` then moves
 * the camera, once a frame.
 *
 * The viewers' cameras have their frustum upside down, so that their `up` points down the screen.
 * Signs that look reversed here make the picture follow the pointer.
 */
export class CameraMotion extends EventDispatcher<MotionEvents> {
  normViewport: Qiv_Viewport = { x0: 0, y0: 0, x1: 1, y1: 1 };
  /** The drawing surface within the page, in pixels. */
  screen = { left: 0, top: 0, width: 0, height: 0 };
  rotateSpeed = 1;
  zoomSpeed = 1.2;
  noRotate = false;
  noZoom = false;
  noPan = false;
  /** The point at which the camera looks. */
  target: Vector3;

  /** The camera's settings at the start, which `reset` restores. */
  target0: Vector3;
  position0: Vector3;
  up0: Vector3;
  left0: number;
  right0: number;
  top0: number;
  bottom0: number;
  /** The point of the frustum that stays in place when the user zooms. */
  center0: Vector2;

  /** Points on a ball around the target. Dragging the ball turns the view. */
  protected readonly turnDrag: Drag<Vector3> = { start: new Vector3(), end: new Vector3() };
  /**
   * Places on the drawing surface, as fractions of its width and height from its top left corner.
   */
  protected readonly panDrag: Drag<Vector2> = { start: new Vector2(), end: new Vector2() };
  protected readonly zoomDrag: Drag<number> = { start: 0, end: 0 };
  /** Distances between two fingers, in pixels; never 0. */
  protected readonly pinchDrag: Drag<number> = { start: 1, end: 1 };

  private zoomFactor = 1;
  /** The vector from the target to the camera. */
  private readonly eye = new Vector3();
  private readonly lastPosition = new Vector3();

  constructor(
    readonly camera: OrthographicCamera,
    target: Vector3,
  ) {
    super();
    this.target = target.clone();
    this.target0 = target.clone();
    this.position0 = camera.position.clone();
    this.up0 = camera.up.clone();
    this.left0 = camera.left;
    this.right0 = camera.right;
    this.top0 = camera.top;
    this.bottom0 = camera.bottom;
    this.center0 = new Vector2(camera.left + camera.right, camera.top + camera.bottom);
    this.center0.multiplyScalar(0.5);
  }

  /**
   * The width of the view divided by its width at the start. Below 1 the picture is magnified.
   * @public
   */
  getZoomFactor(): number {
    return this.zoomFactor;
  }

  serializeCamera(): CameraRecord {
    const { position, up, bottom, top, left, right } = this.camera;
    const pointOf = ({ x, y, z }: Vector3) => ({ x, y, z });
    return {
      position: pointOf(position),
      up: pointOf(up),
      target: pointOf(this.target),
      zoomFactor: this.zoomFactor,
      bottom,
      top,
      left,
      right,
    };
  }

  /**
   * Restores a record of `serializeCamera`, perhaps from a file. An incomplete record changes
   * nothing.
   */
  parseCamera(value: unknown, debug: boolean | number = 0): void {
    const record = readCameraRecord(value);
    if (record) {
      this.target.copy(record.target);
      this.camera.position.copy(record.position);
      this.camera.up.copy(record.up);
      this.startOver(record);
      this.zoomCamera(record.zoomFactor);
    }
    if (debug) {
      console.log("Input=", JSON.stringify(value, null, 2));
      console.log("Output=", JSON.stringify(this.serializeCamera(), null, 2));
    }
  }

  reset(): void {
    this.target.copy(this.target0);
    this.camera.position.copy(this.position0);
    this.camera.up.copy(this.up0);
    this.startOver({
      left: this.left0,
      right: this.right0,
      top: this.top0,
      bottom: this.bottom0,
    });
  }

  /** Resets the zoom and forgets all drags. The camera and its target stay where they are. */
  private startOver(frustum: { left: number; right: number; top: number; bottom: number }): void {
    const { camera, target, turnDrag, panDrag, zoomDrag, pinchDrag } = this;
    camera.left = frustum.left;
    camera.right = frustum.right;
    camera.top = frustum.top;
    camera.bottom = frustum.bottom;
    camera.updateProjectionMatrix();
    camera.lookAt(target);
    this.zoomFactor = 1;
    turnDrag.start.copy(turnDrag.end);
    panDrag.start.copy(panDrag.end);
    zoomDrag.start = zoomDrag.end;
    pinchDrag.start = pinchDrag.end;
    this.lastPosition.copy(camera.position);
    this.dispatchEvent({ type: "change" });
    this.dispatchEvent({ type: "redraw" });
  }

  rotateCamera(): void {
    const { start, end } = this.turnDrag;
    if (start.equals(end)) return;
    const axis = start.clone().cross(end).normalize();
    const turn = new Quaternion().setFromAxisAngle(axis, -start.angleTo(end) * this.rotateSpeed);
    for (const vector of [this.eye, this.camera.up, end]) vector.applyQuaternion(turn);
    start.copy(end);
  }

  /**
   * The zoom factor for the drags since the last `update`. The mouse can magnify by 5 at most in
   * one frame, however far it went. Two fingers magnify by as much as they spread, at any zoom
   * speed.
   */
  private getPendingZoom(): number {
    const { zoomDrag, pinchDrag } = this;
    const way = zoomDrag.end - zoomDrag.start;
    return (Math.max(1 + way * this.zoomSpeed, 0.2) * pinchDrag.start) / pinchDrag.end;
  }

  /** Zooms by `factor`; values below 1 magnify. With 0, zooms as the user has dragged. */
  zoomCamera(factor = 0): void {
    const zoom = factor || this.getPendingZoom();
    if (!(zoom > 0) || zoom === 1) return;
    this.zoomFactor *= zoom;
    const { camera, zoomFactor, center0, zoomDrag, pinchDrag } = this;
    const scaled = (bound: number, center: number) => center + zoomFactor * (bound - center);
    camera.left = scaled(this.left0, center0.x);
    camera.right = scaled(this.right0, center0.x);
    camera.top = scaled(this.top0, center0.y);
    camera.bottom = scaled(this.bottom0, center0.y);
    zoomDrag.start = zoomDrag.end;
    pinchDrag.start = pinchDrag.end;
    if (factor) this.dispatchEvent({ type: "redraw" });
  }

  /** Moves the picture so that the place that was grabbed stays under the pointer. */
  panCamera(): void {
    const { eye, camera, target, panDrag, normViewport } = this;
    const { start, end } = panDrag;
    if (start.equals(end)) return;
    const { x0, y0, x1, y1 } = normViewport;
    const toRight = ((end.x - start.x) / (x1 - x0)) * (camera.right - camera.left);
    const upwards = ((start.y - end.y) / (y1 - y0)) * (camera.top - camera.bottom);
    const right = camera.up.clone().cross(eye).normalize();
    const up = eye.clone().cross(right).normalize();
    const pan = right.multiplyScalar(-toRight).addScaledVector(up, -upwards);
    camera.position.add(pan);
    target.add(pan);
    start.copy(end);
  }

  /** Whether the next `update` will move the camera. */
  hasPendingMotion(): boolean {
    const { turnDrag, panDrag } = this;
    return (
      (!this.noRotate && !turnDrag.start.equals(turnDrag.end)) ||
      (!this.noZoom && this.getPendingZoom() !== 1) ||
      (!this.noPan && !panDrag.start.equals(panDrag.end))
    );
  }

  /**
   * Moves the camera as the user has dragged, and sets the renderer's viewport if one is given.
   * Gives false if the view has no area to draw in.
   */
  update(renderer?: Pick<WebGLRenderer, "setViewport"> | null): boolean {
    const { camera, eye, target } = this;
    eye.subVectors(camera.position, target);
    if (!this.noRotate) this.rotateCamera();
    if (!this.noZoom) this.zoomCamera();
    if (!this.noPan) this.panCamera();
    camera.updateProjectionMatrix();
    camera.position.addVectors(target, eye);
    camera.lookAt(target);
    if (this.lastPosition.distanceToSquared(camera.position) > 0.000001) {
      this.lastPosition.copy(camera.position);
      this.dispatchEvent({ type: "change" });
    }
    if (!renderer) return true;
    const pixels = pixelsOfView(this.normViewport, this.screen);
    if (pixels) renderer.setViewport(...pixels);
    return pixels !== null;
  }
}
