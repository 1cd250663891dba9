import type { Mesh } from "three";
import type { Qiv2DImageSlice } from "../../coreweb/qiv_3dorthogonalslice.js";
import type { Viewer3DElement } from "../../coreweb/viewer3delement.js";
import type { Cursor } from "./cursorreadout.js";
import { modeNumber, type ModeName } from "./displaymodes.js";
import { ViewerFields, type ViewerControls } from "../viewer/viewerfields.js";

/** The viewer's settings, under the names that its controls and saved states use. */
export interface OrthogonalControls extends ViewerControls {
  displaymode: ModeName;
  /** Whether labels, outlines and cross-hairs are shown. */
  decorations: boolean;
  /** Whether the 3D view shows the image itself. */
  show3dslices: boolean;
  /** Whether the cursor is locked, so that the mouse doesn't move it. */
  lockcursor: boolean;
  /** The cursor in voxel indices, and the frame. */
  xcoord: number;
  ycoord: number;
  zcoord: number;
  tcoord: number;
}

/** The objects that show an image or overlay: a slice for each plane, and one for the 3D view. */
export type ShownObjects = [Qiv2DImageSlice, Qiv2DImageSlice, Qiv2DImageSlice, Viewer3DElement];

export class OrthogonalFields extends ViewerFields {
  override datgui: ViewerFields["datgui"] & { data: Partial<OrthogonalControls> } = {
    data: {},
    gui: null,
    coords: null,
  };
  /** The number of the display mode. */
  rendermode = modeNumber("Conn 3");
  slicecoord: Cursor = [0, 0, 0, 0];
  /** The cross that marks the first voxel in the 3D view. */
  origin: Mesh | null = null;
  /** The letters that name the patient's sides in the 3D view. */
  letters: Mesh[] = [];
  /** Whether the 3D view shows the image itself. Undefined until the core controls are built. */
  show3dslices: boolean | undefined;
}

/** The objects that show an image or overlay; null if there is none. */
export function present(objects: readonly unknown[]): ShownObjects | null {
  return objects[0] ? (objects as unknown as ShownObjects) : null;
}
