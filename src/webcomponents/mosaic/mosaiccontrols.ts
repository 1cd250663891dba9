/*
 * Ties the lil-gui controls of a mosaic viewer to its fields. The object from connectControls
 * reads the fields through getters, and its setters call the viewer, so an edit takes effect at
 * once. The form edits the object in datgui.data, which must be there before buildMosaicControls
 * runs. Changes made elsewhere reach the form only through showMosaicControls.
 */
import type { GUI, NumberController, OptionController } from "lil-gui";
import type { Plane } from "../../core/types.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { MAXCOLS, MAXROWS } from "./mosaiclayout.js";
import type { MosaicControls, MosaicFields } from "./mosaicfields.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";
import { addViewButtons } from "../viewer/viewbuttons.js";

/** The members of a mosaic viewer that its controls need. */
interface ControlledMosaic extends BaseViewerElement {
  readonly internal: MosaicFields;
  setimageplane(plane: Plane): void;
  updateviewports(rows: number, columns: number): void;
  setslices(first: number, increment: number, frame: number): void;
  updatescene(): void;
}

/** The settings that the controls edit and that states store. Changing one changes the viewer. */
export function connectControls(viewer: ControlledMosaic): MosaicControls {
  const { internal } = viewer;
  return {
    get displaymode() {
      return internal.displaymodes[internal.plane] ?? "";
    },
    set displaymode(name) {
      // A plane's number is the position of its name in displaymodes, so the order of that list
      // matters.
      viewer.setimageplane(internal.displaymodes.indexOf(name) as Plane);
    },
    get first() {
      return internal.firstslice;
    },
    set first(first) {
      // setslices takes all three values together, so the two that stay are passed on as they are.
      // The setter itself stores nothing.
      viewer.setslices(first, internal.increment, internal.frame);
    },
    get numrows() {
      return internal.numrows;
    },
    set numrows(rows) {
      viewer.updateviewports(rows, internal.numcols);
    },
    get numcols() {
      return internal.numcols;
    },
    set numcols(columns) {
      viewer.updateviewports(internal.numrows, columns);
    },
    get increment() {
      return internal.increment;
    },
    set increment(increment) {
      viewer.setslices(internal.firstslice, increment, internal.frame);
    },
    // With no setter, the frame can be read for a state, but assigning to it throws in a module.
    get tcoord() {
      return internal.frame;
    },
    get decorations() {
      return internal.showdecorations;
    },
    set decorations(isShown) {
      // The field is set before the redraw, so that updatescene can already see the new value.
      internal.showdecorations = isShown;
      viewer.updatescene();
    },
    rate: 20,
    playing: false,
  };
}

function createCoreFolder({ internal }: ControlledMosaic, form: GUI): GUI {
  const data = internal.datgui.data as MosaicControls;
  const folder = form.addFolder("Core");
  folder.add(data, "displaymode", internal.displaymodes).name("Plane");
  folder.add(data, "numrows", 1, MAXROWS, 1).name("Rows");
  folder.add(data, "numcols", 1, MAXCOLS, 1).name("Columns");
  // The maximum of 1 only makes this a slider; showMosaicControls sets the real one once the
  // image's size is known.
  folder.add(data, "first", 0, 1, 1).name("First");
  folder.add(data, "increment").step(1).name("Increment");
  folder.add(data, "decorations").name("Labels");
  return folder;
}

/** Updates the controls to the viewer's present settings. */
export function showMosaicControls({ internal, shown }: ControlledMosaic): void {
  // Before the folder is built there is nothing to update, so an early call does no harm.
  for (const control of internal.corefolder?.controllers ?? []) {
    if (control.property === "first") {
      // Slices count from 0: with 181 slices the last one is 180.
      (control as NumberController).max(shown.dimensions[internal.plane] - 1);
    }
    control.updateDisplay();
  }
}

/** Builds the viewer's controls, or adapts them to another image. */
export function buildMosaicControls(viewer: ControlledMosaic): void {
  const { internal } = viewer;
  const { datgui } = internal;
  // This must be read before the form is created below, or it would always be false.
  const isFirst = datgui.gui === null;
  const parent = internal.layoutcontroller!.getcorecontrols(viewer.is_slave_viewer);
  datgui.gui ??= webutil.createForm(parent);
  internal.corefolder ??= datgui.coords = createCoreFolder(viewer, datgui.gui);
  const planes = internal.corefolder.controllers.find(({ property }) => property === "displaymode");
  // The folder is kept for later images, but its list of planes dates from when it was built, so
  // the names are replaced each time.
  (planes as OptionController).options(internal.displaymodes);
  showMosaicControls(viewer);
  internal.cmapcontroller!.creategui(isFirst ? datgui.gui : null);
  if (!isFirst) return;
  webutil.removedatclose(datgui.gui);
  addViewButtons(viewer, parent);
}
