import { Vector3, type OrthographicCamera } from "three";
import type { Plane, Vec3 } from "../core/types.js";
import { CameraMotion } from "./cameramotion.js";
import { pointOnBall, positionInView } from "./viewgeometry.js";

export type { CameraRecord, Qiv_Viewport } from "./viewgeometry.js";

/** What the pointer does: 0 is pressed, 1 moved, 2 released. */
export type PickState = 0 | 1 | 2;

/** Gets the place that was picked, in millimetres. To keep `coordinates`, make a copy. */
export type CoordinateChangeCallback = (coordinates: Vec3, plane: Plane, state: PickState) => void;

type Gesture = "pick" | "turn" | "zoom" | "pan" | "none";

const resetKey = 82;

/** Milliseconds after a tap in which mouse events are ignored, since the tap itself causes some. */
const tapEcho = 1000;

const inputsWithoutText = "button checkbox color file image radio range reset submit".split(" ");

/** Whether keys that are pressed in an element write text. */
function isTextField(element: EventTarget): boolean {
  return (
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && !inputsWithoutText.includes(element.type)) ||
    (element instanceof HTMLElement && element.isContentEditable)
  );
}

/**
 * How far the wheel was turned away from the user. A notch counts as 1, or as 3 in browsers that
 * measure the wheel finely.
 */
function wheelSteps(event: WheelEvent & { wheelDeltaY?: number }): number {
  if (event.wheelDeltaY) return event.wheelDeltaY / 40;
  return -event.deltaY / (event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? 40 : 3);
}

/**
 * Turns mouse, wheel, touch and keys into camera motion and, in views of slices, into picked
 * points. Several views share one drawing surface. Each follows the mouse and the fingers only if
 * they start inside its own `normViewport`, while keys and wheel reach all views.
 */
export class qivOrthographicCameraControls extends CameraMotion {
  /** While false, input is ignored. */
  enabled = true;
  /** Codes of the keys that turn, zoom and move while held. */
  keys = [65, 83, 68];
  coordinateChangeCallback: CoordinateChangeCallback | null = null;
  /** Where the pointer was last seen in the view: from −1 to 1, to the right and upwards. */
  lastNormalizedCoordinates: [number, number] = [0, 0];
  /** Where the pointer was last seen in the scene, on the camera's far plane. */
  lastCoordinates: Vec3 = [0, 0, 0];

  private isKeyHeld = false;
  private keyGesture: Gesture | null = null;
  private mouseGesture: Gesture | null = null;
  private touchGesture: Gesture | null = null;
  private lastTouchTime = -Infinity;

  private listeners = new AbortController();
  private dragListeners = new AbortController();

  /** `plane` is 3 for a 3D view, the only kind that can be turned. */
  constructor(
    camera: OrthographicCamera,
    readonly plane: Plane | 3,
    target: Vector3,
    readonly domElement: HTMLElement = document.documentElement,
  ) {
    super(camera, target);
    this.noRotate = plane !== 3;
    this.connect();
    this.handleResize();
    this.update();
  }

  /** Listens to input until `remove` is called. */
  connect(): void {
    const { domElement } = this;
    this.remove();
    this.listeners = new AbortController();
    this.enabled = true;
    const options = { signal: this.listeners.signal, passive: true };
    domElement.addEventListener("contextmenu", (event) => event.preventDefault(), {
      signal: options.signal,
    });
    domElement.addEventListener("mousedown", (event) => this.mousedown(event), options);
    domElement.addEventListener("wheel", (event) => this.mousewheel(event), options);
    domElement.addEventListener("touchstart", (event) => this.touchstart(event), options);
    domElement.addEventListener("touchmove", (event) => this.touchmove(event), options);
    domElement.addEventListener("touchend", (event) => this.touchend(event), options);
    domElement.addEventListener("touchcancel", (event) => this.touchend(event), options);
    window.addEventListener("keydown", (event) => this.keydown(event), options);
    window.addEventListener("keyup", () => this.keyup(), options);
    // If another window takes the focus, the release of a key isn't reported here.
    window.addEventListener("blur", () => this.keyup(), options);
    // Fingers on the surface work on the picture; they don't scroll the page.
    domElement.style.touchAction = "none";
  }

  remove(): void {
    this.listeners.abort();
    this.dragListeners.abort();
    this.enabled = false;
  }

  handleResize(): void {
    const { left, top, width, height } = this.domElement.getBoundingClientRect();
    this.screen = { left: left + window.scrollX, top: top + window.scrollY, width, height };
  }

  override reset(): void {
    super.reset();
    this.keyGesture = null;
    if (this.mouseGesture) this.mouseGesture = "none";
  }

  /** Whether the pointer is inside the view. If so, its place is kept. */
  private mouseinviewport(pointer: { clientX: number; clientY: number }): boolean {
    if (!this.enabled) return false;
    const { left, top } = this.domElement.getBoundingClientRect();
    const [x, y] = [pointer.clientX - left, pointer.clientY - top];
    const position = positionInView(this.normViewport, this.screen, x, y);
    if (!position) return false;
    this.lastNormalizedCoordinates = position;
    this.camera.updateMatrixWorld();
    new Vector3(...position, 1).unproject(this.camera).toArray(this.lastCoordinates);
    return true;
  }

  private getMouseOnScreen({ pageX, pageY }: MouseEvent): [x: number, y: number] {
    const { left, top, width, height } = this.screen;
    return [(pageX - left) / width, (pageY - top) / height];
  }

  private getMouseProjectionOnBall(): Vector3 {
    const eye = this.camera.position.clone().sub(this.target);
    return pointOnBall(this.lastNormalizedCoordinates, eye, this.camera.up);
  }

  private pick(state: PickState): void {
    if (this.plane !== 3) this.coordinateChangeCallback?.(this.lastCoordinates, this.plane, state);
  }

  private noteMotion(): void {
    if (this.hasPendingMotion()) this.dispatchEvent({ type: "redraw" });
  }

  private startTurn(): void {
    const { start, end } = this.turnDrag;
    start.copy(end.copy(this.getMouseProjectionOnBall()));
  }

  /** What the main button and a single finger do. */
  private getMainGesture(): Gesture {
    return this.noRotate ? "pick" : "turn";
  }

  // Mouse

  private mousedown(event: MouseEvent): void {
    const isEchoOfTap = event.timeStamp - this.lastTouchTime < tapEcho;
    if (this.mouseGesture || isEchoOfTap || !this.mouseinviewport(event)) return;
    const buttons: Gesture[] = [this.getMainGesture(), "zoom", "pan"];
    this.mouseGesture = this.keyGesture ?? buttons[event.button] ?? "none";
    const [x, y] = this.getMouseOnScreen(event);
    if (this.mouseGesture === "turn") this.startTurn();
    if (this.mouseGesture === "zoom") this.zoomDrag.start = this.zoomDrag.end = y;
    if (this.mouseGesture === "pan") this.panDrag.start.copy(this.panDrag.end.set(x, y));

    this.dragListeners = new AbortController();
    const { signal } = this.dragListeners;
    document.addEventListener("mousemove", (moved) => this.mousemove(moved), { signal });
    document.addEventListener("mouseup", (released) => this.mouseup(released), { signal });
    this.dispatchEvent({ type: "start" });
    if (this.mouseGesture === "pick") this.pick(0);
  }

  private mousemove(event: MouseEvent): void {
    // The button may have been released in another window.
    if (event.buttons === 0 || !this.mouseinviewport(event)) {
      this.mouseup(event);
      return;
    }
    event.preventDefault();
    event.stopPropagation();
    const [x, y] = this.getMouseOnScreen(event);
    if (this.mouseGesture === "turn") this.turnDrag.end.copy(this.getMouseProjectionOnBall());
    if (this.mouseGesture === "zoom") this.zoomDrag.end = y;
    if (this.mouseGesture === "pan") this.panDrag.end.set(x, y);
    if (this.mouseGesture === "pick") this.pick(1);
    this.noteMotion();
  }

  private mouseup(event: MouseEvent): void {
    event.preventDefault();
    event.stopPropagation();
    this.dragListeners.abort();
    const gesture = this.mouseGesture;
    this.mouseGesture = null;
    if (gesture === "pick") this.pick(2);
    this.dispatchEvent({ type: "end" });
  }

  private mousewheel(event: WheelEvent): void {
    if (!this.enabled || this.noZoom) return;
    event.stopPropagation();
    this.zoomDrag.start += 0.01 * wheelSteps(event);
    this.dispatchEvent({ type: "start" });
    this.dispatchEvent({ type: "end" });
    this.noteMotion();
  }

  // Touch

  private touchstart(event: TouchEvent): void {
    this.lastTouchTime = event.timeStamp;
    const touches = [...event.targetTouches];
    if (!touches.slice(0, 2).every((touch) => this.mouseinviewport(touch))) return;
    this.endTouchPick();
    this.touchGesture = [this.getMainGesture(), "zoom" as const][touches.length - 1] ?? "none";
    if (this.touchGesture === "pick") {
      this.pick(0);
      return;
    }
    if (this.touchGesture === "turn") this.startTurn();
    if (this.touchGesture === "zoom") {
      this.pinchDrag.start = this.pinchDrag.end = distanceBetween(touches);
    }
    this.dispatchEvent({ type: "start" });
  }

  private touchmove(event: TouchEvent): void {
    const touches = [...event.targetTouches];
    const last = touches[this.touchGesture === "zoom" ? 1 : 0];
    if (!this.touchGesture || !this.mouseinviewport(last)) return;
    if (this.touchGesture === "pick") this.pick(1);
    if (this.touchGesture === "turn") this.turnDrag.end.copy(this.getMouseProjectionOnBall());
    if (this.touchGesture === "zoom") this.pinchDrag.end = distanceBetween(touches);
    this.noteMotion();
  }

  private touchend(event: TouchEvent): void {
    this.lastTouchTime = event.timeStamp;
    if (!this.touchGesture) return;
    this.endTouchPick();
    this.touchGesture = null;
    // The finger that stays on a 3D view goes on turning it from where it is.
    const [first, ...others] = event.targetTouches;
    if (first && others.length === 0 && !this.noRotate && this.mouseinviewport(first)) {
      this.touchGesture = "turn";
      this.startTurn();
    }
    this.dispatchEvent({ type: "end" });
  }

  private endTouchPick(): void {
    if (this.touchGesture === "pick") this.pick(2);
  }

  // Keys

  private keydown(event: KeyboardEvent): void {
    if (!this.enabled || this.isKeyHeld || isTextField(event.composedPath()[0])) return;
    this.isKeyHeld = true;
    if (this.mouseGesture) return;
    const [turn, zoom, pan] = this.keys;
    if (event.keyCode === turn && !this.noRotate) this.keyGesture = "turn";
    else if (event.keyCode === zoom && !this.noZoom) this.keyGesture = "zoom";
    else if (event.keyCode === pan && !this.noPan) this.keyGesture = "pan";
    else if (event.keyCode === resetKey) this.reset();
  }

  private keyup(): void {
    // A drag that began with the key does nothing more until the button is released.
    if (this.keyGesture && this.mouseGesture) this.mouseGesture = "none";
    this.isKeyHeld = false;
    this.keyGesture = null;
  }
}

/** The distance between two fingers in pixels, but at least 1. */
function distanceBetween([first, second]: Touch[]): number {
  return Math.max(Math.hypot(first.pageX - second.pageX, first.pageY - second.pageY), 1);
}
