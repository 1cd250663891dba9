import type { OverlayMode } from "../coreweb/colormappayload.js";
import type { CameraRecord } from "../coreweb/viewgeometry.js";
import type { ColormapSettings } from "./colormapsettings.js";

/** What a viewer shows, as state files and the clipboard keep it. */
export interface ViewerElementState {
  /** The image as a JSON document, or nothing when images aren't stored. */
  image: string;
  overlay: string;
  colortype: OverlayMode | "";
  colormap?: Partial<ColormapSettings>;
  /** The part of the width that the first of two viewers has. */
  viewerleft?: number;
  snapshotcontroller?: object;
  subviewers?: CameraRecord[];
  /** The values of the viewer's own controls. */
  data?: object;
}

/** The keys of a record from a file that make sense. */
export function readViewerState(_value: unknown): Partial<ViewerElementState> {
  throw new Error("not built yet");
}
