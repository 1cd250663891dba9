import type { GUI } from "lil-gui";
import type { Plane } from "../../core/types.js";
import { ViewerFields, type ViewerControls } from "../viewer/viewerfields.js";

/** What the viewer's controls edit, and what viewer states keep. */
export interface MosaicControls extends ViewerControls {
  /** The name of the plane. */
  displaymode: string;
  first: number;
  numrows: number;
  numcols: number;
  increment: number;
  /** The frame. */
  tcoord: number;
  decorations: boolean;
}

export class MosaicFields extends ViewerFields {
  override datgui: ViewerFields["datgui"] & { data: MosaicControls } = {
    data: {
      displaymode: "",
      first: 0,
      numrows: 1,
      numcols: 2,
      increment: 4,
      tcoord: 0,
      decorations: true,
      rate: 20,
      playing: false,
    },
    gui: null,
    coords: null,
  };
  override readonly ismosaic = true;
  plane: Plane = 2;
  numrows = 1;
  numcols = 2;
  /** That of the first view, and the step from one view to the next. */
  firstslice = 0;
  increment = 4;
  frame = 0;
  /** The frame that other viewers were told last. */
  toldFrame = 0;
  /** The names of planes 0, 1 and 2. */
  displaymodes: string[] = [];
  corefolder: GUI | null = null;
}
