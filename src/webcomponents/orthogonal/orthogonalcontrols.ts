import type { GUI } from "lil-gui";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { displayModeNames, offeredModes } from "./displaymodes.js";
import type { OrthogonalControls } from "./orthogonalfields.js";
import type { OrthogonalViewerElement } from "./qivweb_orthogonalviewerelement.js";
import { addViewButtons } from "../viewer/viewbuttons.js";

/** The values of `current`, in place of which come those of a record that makes sense for them. */
export function mergeControls(current: OrthogonalControls, stored: unknown): OrthogonalControls {
  const record = (stored ?? {}) as Record<string, unknown>;
  const merged = Object.entries(current).map(([key, value]) => {
    const other = record[key];
    const isUsable = typeof other === typeof value && !Number.isNaN(other);
    return [key, isUsable ? other : value];
  });
  return Object.fromEntries(merged) as OrthogonalControls;
}

function fillRecord(viewer: OrthogonalViewerElement): void {
  const { internal } = viewer;
  internal.show3dslices ??= !viewer.volumeRendering;
  const [xcoord, ycoord, zcoord, tcoord] = internal.slicecoord;
  const record: Required<OrthogonalControls> = {
    displaymode: displayModeNames[internal.rendermode],
    decorations: internal.showdecorations,
    show3dslices: internal.show3dslices,
    lockcursor: internal.lockcursor,
    xcoord,
    ycoord,
    zcoord,
    tcoord,
    rate: 25,
    playing: false,
  };
  Object.assign(internal.datgui.data, record);
}

function fillCoreFolder(viewer: OrthogonalViewerElement, folder: GUI): void {
  const { internal } = viewer;
  const { datgui } = internal;
  const { dimensions, frames } = viewer.shown;
  const data = datgui.data as Required<OrthogonalControls>;
  for (const controller of [...folder.controllers]) controller.destroy();

  folder
    .add(data, "displaymode", offeredModes)
    .name("Mode")
    .onChange((name: string) => viewer.setrendermodeinternal(displayModeNames.indexOf(name)));
  const moveCursor = () =>
    viewer.setcoordinates([data.xcoord, data.ycoord, data.zcoord, data.tcoord]);
  const addSlider = (key: "xcoord" | "ycoord" | "zcoord" | "tcoord", name: string, count: number) =>
    folder
      .add(data, key, 0, count - 1, 1)
      .name(name)
      .onChange(moveCursor);
  addSlider("xcoord", "I-Coord", dimensions[0]);
  addSlider("ycoord", "J-Coord", dimensions[1]);
  if (dimensions[2] > 1) addSlider("zcoord", "K-Coord", dimensions[2]);
  internal.framecontroller = frames > 1 ? addSlider("tcoord", "Frame/Comp", frames) : null;

  folder
    .add(data, "decorations")
    .name("Labels")
    .onChange((isShown: boolean) => {
      internal.showdecorations = isShown;
      viewer.drawlabels();
      viewer.setcoordinates();
    });
  folder
    .add(data, "show3dslices")
    .name("Show 3D Image")
    .onChange((isShown: boolean) => viewer.setShow3DImage(isShown));
  folder
    .add(data, "lockcursor")
    .name("Disable Mouse")
    .onChange((isLocked: boolean) => (internal.lockcursor = isLocked));
  folder.open();
}

/**
 * Builds the viewer's controls in its layout, and those of its colormap controller with them. For an
 * image of the same size only the colours' controls change.
 */
export function buildCoreControls(viewer: OrthogonalViewerElement, sameSize: boolean): void {
  const { simplemode, datgui, cmapcontroller, layoutcontroller } = viewer.internal;
  const isFirst = datgui.gui === null;
  if (!sameSize) fillRecord(viewer);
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
