import type { Controller, GUI } from "lil-gui";
import type { ColormapControllerElement } from "../colors/qivweb_colormapcontrollerelement.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { ShownImages } from "./shownimages.js";
import type { SnapShotController } from "./viewerobservers.js";
import type { ViewerElementState } from "./viewerstate.js";

/** What a viewer's own controls edit. */
export interface ViewerControls {
  /** Frames a second. */
  rate?: number;
  playing?: boolean;
}

/**
 * How a viewer shows its images; the kinds of viewers add fields of their own. What it shows can be read
 * here, too, by the names that scripts use.
 * @public
 */
export class ViewerFields {
  name = "viewer";
  layoutcontroller: ViewerLayoutElement | null = null;
  cmapcontroller: ColormapControllerElement | null = null;
  /** Labels, outlines and cross-hairs are shown. */
  showdecorations = true;
  /** The mouse doesn't move the cursor. */
  lockcursor = false;
  /** The viewer's own controls: what they edit, their form, and its folder "Core". */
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
  /** The part of the width that the first of two viewers has. */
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
