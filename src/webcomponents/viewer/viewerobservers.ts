import type { ColorMapControllerPayload } from "../../coreweb/colormappayload.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ColormapControllerElement } from "../colors/qivweb_colormapcontrollerelement.js";

/** Millimetres from the centre of the image's first voxel along its axes, and the frame. */
export type CursorInMm = [x: number, y: number, z: number, frame: number];

/** The plane of the view, or −1 or 3 when the cursor wasn't moved in a slice view. */
export type CursorPlane = -1 | 0 | 1 | 2 | 3;

/** 0 pressed, 1 moved, 2 released, −1 set by the program. */
export type CursorState = -1 | 0 | 1 | 2;

export interface MouseObserver {
  /** `picked` is where the mouse is, which may be beside the image: the cursor stays inside. */
  updatemousecoordinates(
    mm: CursorInMm,
    plane: CursorPlane,
    mousestate: CursorState,
    picked?: readonly number[],
  ): void;
  /**
   * Tells of a new image. Who places things in the scenes keeps the viewer's own list of views; with
   * `sameSize` they are still the views of the image before.
   */
  initialize?(
    subviewers: (Qiv_SubViewer | null)[] | null,
    image: QivWebImage | null,
    sameSize: boolean,
  ): void;
}

export type ImageChange = "image" | "overlay";

export interface FrameChangedObserver {
  handleFrameChanged(frame: number): void;
}

export interface ViewerResizeObserver {
  /** Takes the size of the layout's viewer area in pixels. */
  handleresize(dimensions: [width: number, height: number]): void;
}

export interface ColormapObserver {
  updatecmap(
    controller: ColormapControllerElement | null,
    payload: ColorMapControllerPayload,
  ): void;
}

export interface SnapShotController {
  /** How many times as large as the viewer area its pictures shall be. */
  readonly pictureScale: number;
  /** Takes the viewer's next picture as the data address of a PNG file. */
  update(dataURL: string, hasColorbar: boolean): void;
  getElementState(): object;
  setElementState(state: unknown): void;
}
