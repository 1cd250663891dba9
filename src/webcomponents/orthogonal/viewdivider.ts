import * as util from "../../core/qiv_util.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { DraggableLine } from "../page/draggableline.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

const hint = "Drag the line to adjust the relative width of the two viewers";
const hintTime = 2000;

function showHint(): void {
  const banner = webutil.creatediv({ classname: "qivdividerhint", parent: document.body });
  banner.textContent = hint;
  setTimeout(() => banner.remove(), hintTime);
}

/** The first viewer's part of the width. Near the middle, both viewers get the same. */
export function divideAt(fraction: number): number {
  return fraction > 0.45 && fraction < 0.55 ? 0.5 : util.range(fraction, 0.1, 0.9);
}

/** Creates the line that divides a layout between two viewers. `viewer` is the second one. */
export function createDivider(viewer: BaseViewerElement): DraggableLine {
  const layout = viewer.internal.layoutcontroller!;
  return new DraggableLine(layout, {
    classname: "qivdivider",
    label: hint,
    limit: (x) => {
      const [left, width] = [layout.getviewerleft(), layout.getviewerwidth()];
      return util.range(x, left + 0.1 * width, left + 0.9 * width);
    },
    drop: (x) =>
      viewer.setDualViewerMode(divideAt((x - layout.getviewerleft()) / layout.getviewerwidth())),
    pressed: showHint,
    // After a smaller step away from the middle, the line would snap back to it.
    keyStep: () => 0.06 * layout.getviewerwidth(),
  });
}
