import type { GUI } from "lil-gui";
import type { Plane } from "../../core/types.js";
import { ViewerFields, type ViewerControls } from "../viewer/viewerfields.js";

/** The viewer's settings, under the names that its controls and saved states use. */
export interface MosaicControls extends ViewerControls {
  /** The name of the plane. */
  displaymode: string;
  first: number;
  numrows: number;
  numcols: number;
  increment: number;
  /** The frame. */
  readonly tcoord: number;
  /** Whether labels and outlines are shown. */
  decorations: boolean;
}

export class MosaicFields extends ViewerFields {
  override readonly ismosaic = true;
  plane: Plane = 2;
  numrows = 1;
  numcols = 2;
  /** The slice in the first view. */
  firstslice = 0;
  /** The number of slices from one view to the next. */
  increment = 4;
  frame = 0;
  /** The frame that other viewers were last told to show. */
  toldFrame = 0;
  /** The names of planes 0, 1 and 2. */
  displaymodes: string[] = [];
  corefolder: GUI | null = null;
}
