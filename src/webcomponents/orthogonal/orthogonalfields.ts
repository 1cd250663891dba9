import type { Mesh } from "three";
import type { Qiv2DImageSlice } from "../../coreweb/qiv_3dorthogonalslice.js";
import type { Viewer3DElement } from "../../coreweb/viewer3delement.js";
import type { Cursor } from "./cursorreadout.js";
import { modeNumber, type ModeName } from "./displaymodes.js";
import { ViewerFields, type ViewerControls } from "../viewer/viewerfields.js";

/** The viewer's settings by the names that its controls and saved states have for them. */
export interface OrthogonalControls extends ViewerControls {
  displaymode: ModeName;
  /** Labels, outlines and cross-hairs are shown. */
  decorations: boolean;
  /** The image itself is shown in the 3D view. */
  show3dslices: boolean;
  /** The mouse doesn't move the cursor. */
  lockcursor: boolean;
  /** The cursor in voxel indices, and the frame. */
  xcoord: number;
  ycoord: number;
  zcoord: number;
  tcoord: number;
}

/** What shows an image or overlay: its slice in each plane, and what stands in the 3D view. */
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
  /** Marks the first voxel in the 3D view. */
  origin: Mesh | null = null;
  /** Name the patient's sides in the 3D view. */
  letters: Mesh[] = [];
  /** Unknown until the core controls are built. */
  show3dslices: boolean | undefined;
}

/** The objects, unless the image or overlay that they showed is gone. */
export function present(objects: readonly unknown[]): ShownObjects | null {
  return objects[0] ? (objects as unknown as ShownObjects) : null;
}
