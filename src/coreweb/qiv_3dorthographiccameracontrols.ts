import type { Vector3} from "three";
import { EventDispatcher, type OrthographicCamera, type WebGLRenderer } from "three";
import type { Plane, Vec3 } from "../core/types.js";

/** Part of the drawing surface: fractions of its width from the left, of its height from below. */
export interface Qiv_Viewport {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

interface Point {
  x: number;
  y: number;
  z: number;
}

/** A camera as viewer states keep it. */
export interface CameraRecord {
  position: Point;
  up: Point;
  target: Point;
  /** Below 1 magnifies. */
  zoomFactor: number;
  bottom: number;
  top: number;
  left: number;
  right: number;
}

/** 0 pressed, 1 moved, 2 released. */
export type PickState = 0 | 1 | 2;

/** `coordinates` are in millimetres; whoever keeps them takes a copy. */
export type CoordinateChangeCallback = (coordinates: Vec3, plane: Plane, state: PickState) => void;

interface ControlEvents {
  /** The camera moved, or was reset or restored. */
  change: object;
  start: object;
  end: object;
  /** The picture is out of date: the next `update` will turn, zoom or move it. */
  redraw: object;
}

/**
 * Turns mouse, wheel, touch and keys into camera motion and picks in one view of a drawing surface
 * that several views share.
 */
export class qivOrthographicCameraControls extends EventDispatcher<ControlEvents> {
  enabled = true;
  normViewport: Qiv_Viewport = { x0: 0, y0: 0, x1: 1, y1: 1 };
  screen = { left: 0, top: 0, width: 0, height: 0 };
  rotateSpeed = 1;
  zoomSpeed = 1.2;
  panSpeed = 0.3;
  noRotate: boolean;
  noZoom = false;
  noPan = false;
  /** Key codes that turn, zoom and move while held. */
  keys = [65, 83, 68];
  coordinateChangeCallback: CoordinateChangeCallback | null = null;
  target: Vector3;

  /** `plane` is 3 for a 3D view, which alone can turn. */
  constructor(
    readonly camera: OrthographicCamera,
    readonly plane: Plane | 3,
    target: Vector3,
    readonly domElement: HTMLElement = document.documentElement,
  ) {
    super();
    this.noRotate = plane !== 3;
    this.target = target.clone();
  }

  /** Whether the next `update` moves the camera. */
  hasPendingMotion(): boolean {
    throw new Error("not built yet");
  }

  getZoomFactor(): number {
    throw new Error("not built yet");
  }

  serializeCamera(): CameraRecord {
    throw new Error("not built yet");
  }

  /** The record may come from a file. */
  parseCamera(_record: unknown, _debug: boolean | number = 0): void {
    throw new Error("not built yet");
  }

  handleResize(): void {
    throw new Error("not built yet");
  }

  rotateCamera(): void {
    throw new Error("not built yet");
  }

  zoomCamera(_factor = 0): void {
    throw new Error("not built yet");
  }

  panCamera(): void {
    throw new Error("not built yet");
  }

  /** Applies what input left, and gives false when the view has no area to draw in. */
  update(_renderer?: WebGLRenderer | null): boolean {
    throw new Error("not built yet");
  }

  reset(): void {
    throw new Error("not built yet");
  }

  remove(): void {
    throw new Error("not built yet");
  }
}
