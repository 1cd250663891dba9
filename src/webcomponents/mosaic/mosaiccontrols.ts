import type { GUI, NumberController, OptionController } from "lil-gui";
import type { Plane } from "../../core/types.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { MAXCOLS, MAXROWS } from "./mosaiclayout.js";
import type { MosaicViewerElement } from "./qivweb_mosaicviewerelement.js";
import { addViewButtons } from "../viewer/viewbuttons.js";

function createCoreFolder(viewer: MosaicViewerElement, form: GUI): GUI {
  const { internal } = viewer;
  const { data } = internal.datgui;
  const folder = form.addFolder("Core");
  const setGrid = () => viewer.updateviewports(data.numrows, data.numcols);
  const setslices = () => viewer.setslices(data.first, data.increment, data.tcoord);
  folder
    .add(data, "displaymode", internal.displaymodes)
    .name("Plane")
    .onChange((name: string) =>
      viewer.setimageplane(internal.displaymodes.indexOf(name) as Plane, false),
    );
  folder.add(data, "numrows", 1, MAXROWS, 1).name("Rows").onChange(setGrid);
  folder.add(data, "numcols", 1, MAXCOLS, 1).name("Columns").onChange(setGrid);
  folder.add(data, "first", 0, 1, 1).name("First").onChange(setslices);
  folder.add(data, "increment").step(1).name("Increment").onChange(setslices);
  folder
    .add(data, "decorations")
    .name("Labels")
    .onChange((isShown: boolean) => {
      internal.showdecorations = isShown;
      viewer.updatescene();
    });
  return folder;
}

/** Has the controls tell what is shown. */
export function showMosaicControls(viewer: MosaicViewerElement): void {
  const { internal } = viewer;
  const { plane, corefolder } = internal;
  Object.assign(internal.datgui.data, {
    displaymode: internal.displaymodes[plane],
    first: internal.firstslice,
    increment: internal.increment,
    tcoord: internal.frame,
    numrows: internal.numrows,
    numcols: internal.numcols,
    decorations: internal.showdecorations,
  });
  for (const control of corefolder?.controllers ?? []) {
    if (control.property === "first") {
      (control as NumberController).max(viewer.shown.dimensions[plane] - 1);
    }
    control.updateDisplay();
  }
}

/** Builds the viewer's controls, or adapts them to another image. */
export function buildMosaicControls(viewer: MosaicViewerElement): void {
  const { internal } = viewer;
  const { datgui } = internal;
  const isFirst = datgui.gui === null;
  const parent = internal.layoutcontroller!.getcorecontrols(viewer.is_slave_viewer);
  datgui.gui ??= webutil.createForm(parent);
  internal.corefolder ??= datgui.coords = createCoreFolder(viewer, datgui.gui);
  const planes = internal.corefolder.controllers.find(({ property }) => property === "displaymode");
  (planes as OptionController).options(internal.displaymodes);
  showMosaicControls(viewer);
  internal.cmapcontroller!.creategui(isFirst ? datgui.gui : null);
  if (!isFirst) return;
  webutil.removedatclose(datgui.gui);
  addViewButtons(viewer, parent);
}
