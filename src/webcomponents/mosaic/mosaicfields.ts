import type { GUI } from "lil-gui";
import type { Plane } from "../../core/types.js";
import {
  createViewerFields,
  type ViewerControls,
  type ViewerFields,
} from "../viewer/viewerfields.js";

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

export interface MosaicFields extends ViewerFields {
  datgui: ViewerFields["datgui"] & { data: MosaicControls };
  plane: Plane;
  numrows: number;
  numcols: number;
  /** That of the first view, and the step from one view to the next. */
  firstslice: number;
  increment: number;
  frame: number;
  /** The frame that other viewers were told last. */
  toldFrame: number;
  /** Half the width that new views show, and how far their cameras see, in millimetres. */
  s_width: number;
  s_depth: number;
  /** For the views that are about to be made. */
  lastzoom: number | null;
  /** The names of planes 0, 1 and 2. */
  displaymodes: string[];
  corefolder: GUI | null;
}

export function createMosaicFields(): MosaicFields {
  const data: MosaicControls = {
    displaymode: "",
    first: 0,
    numrows: 1,
    numcols: 2,
    increment: 4,
    tcoord: 0,
    decorations: true,
    rate: 20,
    playing: false,
  };
  return {
    ...createViewerFields(),
    datgui: { data, gui: null, coords: null },
    ismosaic: true,
    plane: 2,
    numrows: 1,
    numcols: 2,
    firstslice: 0,
    increment: 4,
    frame: 0,
    toldFrame: 0,
    s_width: 2,
    s_depth: 2,
    lastzoom: null,
    displaymodes: [],
    corefolder: null,
  };
}
