import type { Controller, GUI } from "lil-gui";
import type { ColormapControllerElement } from "../colors/qivweb_colormapcontrollerelement.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { ShownImages } from "./shownimages.js";
import type { SnapShotController } from "./viewerobservers.js";
import type { ViewerElementState } from "./viewerstate.js";

/** The values that a viewer's own controls edit. */
export interface ViewerControls {
  /** Frames per second of the movie. */
  rate?: number;
  playing?: boolean;
}

/**
 * How a viewer shows its images. Each kind of viewer adds fields of its own. Through the getters,
 * scripts can read the images and colours by the names that they know.
 * @public
 */
export class ViewerFields {
  name = "viewer";
  layoutcontroller: ViewerLayoutElement | null = null;
  cmapcontroller: ColormapControllerElement | null = null;
  /** Whether labels, outlines and cross-hairs are shown. */
  showdecorations = true;
  /** Whether the cursor is locked, so that the mouse doesn't move it. */
  lockcursor = false;
  /** The viewer's own controls: the values that they edit, the form, and its folder "Core". */
  datgui: { data: ViewerControls; gui: GUI | null; coords: GUI | null } = {
    data: {},
    gui: null,
    coords: null,
  };
  framecontroller: Controller | null = null;
  readonly ismosaic: boolean = false;
  simplemode = false;
  snapshotcontroller: SnapShotController | null = null;
  saveState: ViewerElementState | null = null;
  /** The part of the layout's width that belongs to the first of two viewers, from 0 to 1. */
  viewerleft: number | null = null;

  constructor(private readonly shown: ShownImages) {}

  get volume() {
    return this.shown.image;
  }

  get imagedim() {
    return this.shown.dimensions;
  }

  get imagespa() {
    return this.shown.spacing;
  }

  get maxnumframes() {
    return this.shown.frames;
  }

  get objectmap() {
    return this.shown.overlay;
  }

  get objectmapnumframes() {
    return this.shown.overlayFrames;
  }

  get imagetransferfunction() {
    return this.shown.imageColors;
  }

  get objectmaptransferfunction() {
    return this.shown.overlayColors;
  }

  get objectmaptransferinfo() {
    return this.shown.overlayStyle;
  }

  get colormapControllerPayload() {
    return this.shown.payload;
  }
}
