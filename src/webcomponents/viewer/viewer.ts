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
 * What tools, observers and other viewers may use of a viewer. The other members of the elements,
 * `internal` above all, may change at any time: a tool that needs more adds it here.
 *
 * A tool connects to its viewer in `connectedCallback` by adding itself as an observer, with a signal
 * that ends this in `disconnectedCallback`.
 */
export interface Viewer extends HTMLElement {
  /** "viewer1" or "viewer2" for the viewers of an application. */
  getName(): string;
  setName(name: string): void;

  /** The image that is shown. Who changes its voxels shows it again with `setimage`. */
  getimage(): QivWebImage | null;
  setimage(image: QivWebImage): unknown;
  /** What would go if `setimage` got this image: perhaps also the overlay. None without an image. */
  getImagesReplacedBy(image: QivWebImage | null): (QivWebImage | null)[];
  getobjectmap(): QivWebImage | null;
  /**
   * Shows an overlay. `plainmode` says that it holds labels, and null that the colour mode decides
   * that. A viewer that refuses tells the user why and keeps the overlay that it had.
   */
  setobjectmap(
    overlay: QivWebImage,
    plainmode?: boolean | null,
    colortype?: OverlayMode | "Auto",
  ): unknown;
  /** Shows an overlay as its colormap controller's `getObjectmapState` has told. */
  restoreOverlay(state: ObjectmapState): void;
  /** Why a viewer would refuse this overlay, unless it can show it. */
  objectionToOverlay(overlay: QivWebImage): string | null;
  clearobjectmap(): void;
  /** From the image's voxels to those of the overlay, and back with `inverse`; null without one. */
  getOverlayMapping(): VoxelMapping | null;
  /** How the overlay is coloured. */
  getcolortype(): OverlayMode;

  /** The cursor as voxel indices and frame; null in a viewer that has none. Not to be written into. */
  getViewerCrossHairs(): readonly number[] | null;
  getframe(): number;
  /** Goes round at both ends. */
  setframe(frame: number): void;

  /** Its settings are thresholds, colours and cluster size. Known once there was an image. */
  getColormapController(): ColormapControllerElement | null;
  /** Where panels are docked. */
  getLayoutController(): ViewerLayoutElement | null;
  /** The layout's whole viewer area in pixels. */
  getViewerDimensions(): [width: number, height: number];

  /** To be called after a change in a scene; it shows in the next animation frame. */
  requestDraw(): void;

  /** Tells of the cursor, and of new images with the scenes that show them. */
  addMouseObserver(observer: MouseObserver, signal?: AbortSignal): void;
  /** Tells of a new image, and of an overlay that is new or gone. */
  addImageChangedObserver(observer: ImageChangedObserver, signal?: AbortSignal): void;
  addFrameChangedObserver(observer: FrameChangedObserver, signal?: AbortSignal): void;
  addColormapObserver(observer: ColormapObserver, signal?: AbortSignal): void;
  /** Tells when the viewer has laid itself out for another size. */
  addResizeObserver(observer: ViewerResizeObserver, signal?: AbortSignal): void;
}

export interface ImageChangedObserver {
  handleViewerImageChanged(viewer: Viewer, source: ImageChange, colortype: OverlayMode): void;
}

/** A viewer with a cursor, as tools that paint, mark or look up places need it. */
export interface CursorViewer extends Viewer {
  getViewerCrossHairs(): readonly number[];
  /** The cursor in millimetres from the centre of the first voxel, along the voxel axes. */
  getmmcoordinates(): CursorInMm;
  /**
   * Moves the cursor to voxel indices and perhaps a frame, also when the mouse may not. Without
   * arguments shows the present place anew.
   */
  setcoordinates(voxel?: readonly number[] | null): void;

  /** Takes the overlays of `setobjectmap` while a tool owns the overlay; null gives it back. */
  setObjectMapFunction:
    | ((
        image: QivWebImage,
        plainmode?: boolean | null,
        colormapmode?: OverlayMode | "Auto",
      ) => unknown)
    | null;
  /** For the owner of the overlay: shows one, and gives whether it could. */
  setobjectmap_internal(
    overlay: QivWebImage,
    plainmode?: boolean | null,
    colormapmode?: OverlayMode | "Auto",
  ): boolean;
  /** To be called after painting in the overlay. */
  updateobjectmapdisplay(): void;

  /** Applies a display mode, and gives the places of its four views and of the area left free. */
  setRenderMode(mode?: number): { x0: number; y0: number; x1: number; y1: number }[];
  /** Draws in the next animation frame, for tools that change what stands in the scenes. */
  requestDraw(): void;
  /**
   * Turns the 3D view to the patient's left side (0), back (1) or top (2), or with `back` to the side
   * opposite.
   */
  set3dview(plane: number, back?: boolean): void;
}
