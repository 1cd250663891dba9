/*
 * Links a settings object to a live viewer, so that the form, saved states and the viewer share
 * the same names. Its getters read `internal` when asked and most of its setters go through the
 * viewer, so apart from `rate` and `playing` it holds no values of its own. `buildCoreControls`
 * connects it on the first call, keeps the form and its folder after that, and refills the folder
 * when the size may have changed. `mergeControls` reads the object into a separate record in which
 * stored values take precedence.
 */
import type { GUI } from "lil-gui";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { displayModeNames, modeNumber, offeredModes } from "./displaymodes.js";
import type { OrthogonalControls } from "./orthogonalfields.js";
import type { OrthogonalViewer } from "./orthogonalviewer.js";
import { addViewButtons } from "../viewer/viewbuttons.js";

/** Replaces the values of `current` by those of a stored record, if these have the right type. */
export function mergeControls(current: OrthogonalControls, stored: unknown): OrthogonalControls {
  const record = (stored ?? {}) as Record<string, unknown>;
  // Reading the entries runs the getters, so the result is a plain copy and changing it doesn't
  // touch the viewer. Keys that only the record has are dropped.
  const merged = Object.entries(current).map(([key, value]) => {
    const other = record[key];
    // A stored "5" for a number or null for a boolean is passed over. NaN has the right type, so
    // it needs its own check.
    const isUsable = typeof other === typeof value && !Number.isNaN(other);
    return [key, isUsable ? other : value];
  });
  return Object.fromEntries(merged) as OrthogonalControls;
}

/** The settings that the controls edit and that states store. Changing one changes the viewer. */
function connectControls(viewer: OrthogonalViewer): OrthogonalControls {
  const { internal } = viewer;
  // `with` gives a changed copy, so the cursor itself changes only in the viewer, which limits the
  // frame first.
  const moveCursor = (axis: number, index: number) =>
    viewer.setcoordinates(internal.slicecoord.with(axis, index));
  return {
    get displaymode() {
      return displayModeNames[internal.rendermode];
    },
    set displaymode(name) {
      viewer.setrendermodeinternal(modeNumber(name));
    },
    get decorations() {
      return internal.showdecorations;
    },
    // `setcoordinates` without a place shows the cursor where it is, which hands the new setting
    // to the slices and the 3D view.
    set decorations(isShown) {
      internal.showdecorations = isShown;
      viewer.drawlabels();
      viewer.setcoordinates();
    },
    get show3dslices() {
      return internal.show3dslices ?? false;
    },
    set show3dslices(isShown) {
      viewer.setShow3DImage(isShown);
    },
    get lockcursor() {
      return internal.lockcursor;
    },
    set lockcursor(isLocked) {
      internal.lockcursor = isLocked;
    },
    get xcoord() {
      return internal.slicecoord[0];
    },
    set xcoord(index) {
      moveCursor(0, index);
    },
    get ycoord() {
      return internal.slicecoord[1];
    },
    set ycoord(index) {
      moveCursor(1, index);
    },
    get zcoord() {
      return internal.slicecoord[2];
    },
    set zcoord(index) {
      moveCursor(2, index);
    },
    get tcoord() {
      return internal.slicecoord[3];
    },
    set tcoord(frame) {
      moveCursor(3, frame);
    },
  };
}

function fillCoreFolder(viewer: OrthogonalViewer, folder: GUI): void {
  const { internal, shown } = viewer;
  const data = internal.datgui.data as OrthogonalControls;
  const [columns, rows, slices] = shown.dimensions;
  // `destroy` takes a controller out of `folder.controllers`, so the loop runs over a copy.
  // Otherwise it would skip some.
  for (const controller of [...folder.controllers]) controller.destroy();
  folder.add(data, "displaymode", offeredModes).name("Mode");
  folder.add(data, "xcoord", 0, columns - 1, 1).name("I-Coord");
  folder.add(data, "ycoord", 0, rows - 1, 1).name("J-Coord");
  if (slices > 1) folder.add(data, "zcoord", 0, slices - 1, 1).name("K-Coord");
  // Null also makes the viewer's `setframe` do nothing.
  internal.framecontroller =
    shown.frames > 1 ? folder.add(data, "tcoord", 0, shown.frames - 1, 1).name("Frame/Comp") : null;
  folder.add(data, "decorations").name("Labels");
  folder.add(data, "show3dslices").name("Show 3D Image");
  folder.add(data, "lockcursor").name("Disable Mouse");
  folder.open();
}

/**
 * Builds the viewer's controls in its layout, together with those of its colormap controller. With
 * `sameSize`, only adapts those for colours.
 */
export function buildCoreControls(viewer: OrthogonalViewer, sameSize: boolean): void {
  const { internal } = viewer;
  const { simplemode, datgui, cmapcontroller, layoutcontroller } = internal;
  const isFirst = datgui.gui === null;
  internal.show3dslices ??= !viewer.volumeRendering;
  // Has to precede the next step, which adds to this object. Later images can keep it, since its
  // getters read `internal` anew.
  if (isFirst) datgui.data = connectControls(viewer);
  if (!sameSize) Object.assign(datgui.data, { rate: 25, playing: false });
  const parent = layoutcontroller!.getcorecontrols(viewer.is_slave_viewer);
  datgui.gui ??= webutil.createForm(parent);
  if (!sameSize && !simplemode) {
    datgui.coords ??= datgui.gui.addFolder("Core");
    fillCoreFolder(viewer, datgui.coords);
  }
  const colors = cmapcontroller!.creategui(isFirst ? datgui.gui : null, viewer.volumeRendering);
  if (simplemode) colors.open();
  if (!isFirst) return;
  webutil.removedatclose(datgui.gui);
  addViewButtons(viewer, parent);
}
