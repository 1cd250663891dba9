import type { OverlayMode } from "../../coreweb/colormappayload.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";
import type {
  ColormapControllerElement,
  ObjectmapState,
} from "../colors/qivweb_colormapcontrollerelement.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type {
  ColormapObserver,
  CursorInMm,
  FrameChangedObserver,
  ImageChange,
  MouseObserver,
  ViewerResizeObserver,
} from "./viewerobservers.js";

/**
 * The members of a viewer that tools, observers and other viewers may use. All other members of the
 * elements may change at any time, above all `internal`. If a tool needs one of them, add it here.
 *
 * In its `connectedCallback` a tool adds itself to the viewer as an observer, with a signal. It aborts
 * the signal in `disconnectedCallback`.
 */
export interface Viewer extends HTMLElement {
  /** The viewer's name: "viewer1" or "viewer2" in an application. */
  getName(): string;
  setName(name: string): void;

  /** The image on show. Call `setimage` again after changing its voxels. */
  getimage(): QivWebImage | null;
  setimage(image: QivWebImage): unknown;
  /**
   * The images that `setimage` would remove if it got this one: the present image, and perhaps the
   * overlay. Empty for null.
   */
  getImagesReplacedBy(image: QivWebImage | null): (QivWebImage | null)[];
  getobjectmap(): QivWebImage | null;
  /**
   * Shows an overlay. `plainmode` tells whether it holds labels; null lets `colortype` decide. If the
   * viewer refuses the overlay, it tells the user why and keeps the previous one.
   */
  setobjectmap(
    overlay: QivWebImage,
    plainmode?: boolean | null,
    colortype?: OverlayMode | "Auto",
  ): unknown;
  /** Shows an overlay again, with the settings that `getObjectmapState` of the controller returned. */
  restoreOverlay(state: ObjectmapState): void;
  /** The reason why the viewer would refuse this overlay; null if it can show it. */
  objectionToOverlay(overlay: QivWebImage): string | null;
  clearobjectmap(): void;
  /** The mapping from the image's voxels to those of the overlay; null without an overlay. */
  getOverlayMapping(): VoxelMapping | null;
  /** The mode in which the overlay is coloured. */
  getcolortype(): OverlayMode;

  /** The cursor as voxel indices and frame, for reading only. Null if the viewer has no cursor. */
  getViewerCrossHairs(): readonly number[] | null;
  getframe(): number;
  /** Shows a frame. The first one follows the last one. */
  setframe(frame: number): void;

  /** The controller of colours, thresholds and cluster size. Null before the first image. */
  getColormapController(): ColormapControllerElement | null;
  /** The page's layout, in which tools dock their panels. */
  getLayoutController(): ViewerLayoutElement | null;
  /** The size of the layout's whole viewer area, in pixels. */
  getViewerDimensions(): [width: number, height: number];

  /** Call it after changing a scene. The viewer then draws in the next animation frame. */
  requestDraw(): void;

  /** The observer is told when the cursor moves, and gets each new image with its views. */
  addMouseObserver(observer: MouseObserver, signal?: AbortSignal): void;
  /** The observer is told of each new image, and when an overlay is added or removed. */
  addImageChangedObserver(observer: ImageChangedObserver, signal?: AbortSignal): void;
  addFrameChangedObserver(observer: FrameChangedObserver, signal?: AbortSignal): void;
  addColormapObserver(observer: ColormapObserver, signal?: AbortSignal): void;
  /** The observer is told when the viewer has changed its size. */
  addResizeObserver(observer: ViewerResizeObserver, signal?: AbortSignal): void;
}

export interface ImageChangedObserver {
  handleViewerImageChanged(viewer: Viewer, source: ImageChange, colortype: OverlayMode): void;
}

/** A viewer with a cursor, for tools that paint, mark or look up places. */
export interface CursorViewer extends Viewer {
  getViewerCrossHairs(): readonly number[];
  /** The cursor in millimetres from the centre of the first voxel, along the voxel axes. */
  getmmcoordinates(): CursorInMm;
  /**
   * Moves the cursor to voxel indices, and to a frame if there is a fourth number. This also works
   * while the cursor is locked for the mouse. Without an argument, the present place is drawn again.
   */
  setcoordinates(voxel?: readonly number[] | null): void;

  /**
   * Set by a tool that owns the overlay: it gets all overlays of `setobjectmap`. Null while the viewer
   * itself owns the overlay.
   */
  setObjectMapFunction:
    | ((
        image: QivWebImage,
        plainmode?: boolean | null,
        colormapmode?: OverlayMode | "Auto",
      ) => unknown)
    | null;
  /** Shows an overlay; only for the tool that owns it. Returns whether it could be shown. */
  setobjectmap_internal(
    overlay: QivWebImage,
    plainmode?: boolean | null,
    colormapmode?: OverlayMode | "Auto",
  ): boolean;
  /** Call it after painting in the overlay. */
  updateobjectmapdisplay(): void;

  /** Applies a display mode. Returns the places of its four views, and of the area left free. */
  setRenderMode(mode?: number): { x0: number; y0: number; x1: number; y1: number }[];
  /**
   * Shows the patient from the left (0), from behind (1) or from above (2) in the 3D view. With `back`,
   * from the opposite side.
   */
  set3dview(plane: number, back?: boolean): void;
}
