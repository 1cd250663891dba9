import * as webutil from "../../coreweb/qiv_webutil.js";
import type { BaseViewerElement } from "./qivweb_baseviewerelement.js";

/** Adds the buttons that reset and zoom the views, and the one that describes the images. */
export function addViewButtons(viewer: BaseViewerElement, parent: HTMLElement): void {
  const row = webutil.creatediv({ parent, classname: "qivviewbuttons" });
  const { simplemode } = viewer.internal;
  const buttons = [
    {
      name: simplemode ? "Reset 2D/3D Views" : "Reset Slices",
      tooltip: "This resets the viewer to default camera positions and zoom level",
      callback: () => viewer.resetViewers(),
    },
    { name: "Z-", tooltip: "Zoom out", callback: () => viewer.zoomViewers(1.1) },
    { name: "Z+", tooltip: "Zoom in", callback: () => viewer.zoomViewers(0.9) },
    {
      name: "?",
      tooltip: "Info about displayed image(s)",
      callback: () => viewer.viewerInformation(),
    },
  ];
  for (const options of buttons) {
    // Tooltips below the buttons don't hide any of them.
    webutil.createbutton({ ...options, position: "bottom", parent: row });
  }
  webutil.tooltip(row);
}
