import type { ColorMapControllerPayload } from "../../coreweb/colormappayload.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ColormapControllerElement } from "../colors/qivweb_colormapcontrollerelement.js";

/** The cursor in millimetres from the centre of the first voxel, along the voxel axes, and its frame. */
export type CursorInMm = [x: number, y: number, z: number, frame: number];

/** The plane in which the cursor was moved. −1 or 3 if it wasn't moved in a slice view. */
export type CursorPlane = -1 | 0 | 1 | 2 | 3;

/** 0 if the mouse was pressed, 1 if moved, 2 if released, −1 if the program moved the cursor. */
export type CursorState = -1 | 0 | 1 | 2;

export interface MouseObserver {
  /**
   * Called when the cursor has moved. `picked` is the place of the mouse. Unlike the cursor, it can be
   * outside the image.
   */
  updatemousecoordinates(
    mm: CursorInMm,
    plane: CursorPlane,
    mousestate: CursorState,
    picked?: readonly number[],
  ): void;
  /**
   * Called with each new image. Observers that add objects to the scenes keep this list of views, not
   * a copy, as the viewer may change it. With `sameSize` the views of the previous image stay, together
   * with these objects.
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
  /** Called with the size of the layout's viewer area in pixels. */
  handleresize(dimensions: [width: number, height: number]): void;
}

export interface ColormapObserver {
  updatecmap(
    controller: ColormapControllerElement | null,
    payload: ColorMapControllerPayload,
  ): void;
}

export interface SnapShotController {
  /** The wanted size of pictures, as a multiple of the viewer area's size. */
  readonly pictureScale: number;
  /** Called with the viewer's next picture, as the data address of a PNG file. */
  update(dataURL: string, hasColorbar: boolean): void;
  getElementState(): object;
  setElementState(state: unknown): void;
}
